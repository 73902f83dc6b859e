/** The languages that videos can be translated from and into: code, Chinese and English name. */
export const LANGUAGES = [
  ['zh', '中文', 'Chinese'],
  ['en', '英语', 'English'],
  ['ja', '日语', 'Japanese'],
  ['ko', '韩语', 'Korean'],
  ['es', '西班牙语', 'Spanish'],
  ['pt', '葡萄牙语', 'Portuguese'],
  ['th', '泰语', 'Thai'],
  ['vi', '越南语', 'Vietnamese'],
  ['id', '印尼语', 'Indonesian'],
  ['ar', '阿拉伯语', 'Arabic'],
  ['fr', '法语', 'French'],
  ['de', '德语', 'German'],
  ['ru', '俄语', 'Russian'],
] as const
