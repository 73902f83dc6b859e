import fontFiles from './fontFiles.json'

/** The service's words for the state of a font. */
export const FontStatus = {
  None: '无',
  Loading: '加载中',
  Converting: '转换中',
  Fail: '失败',
  Rendering: '渲染中',
  Success: '完成',
  Generating: '生成中',
} as const

export interface FontEntry {
  /** Ends the message key of its name. */
  nameKey: string
  family: string
  /** The stack that draws it; empty for a family that adapts to the language. */
  fallbackFamily: string
  scripts: string[]
  category: string
  system?: boolean
  source: string
  status: string
  paths: string[]
}

/** A family's regular file stands before its bold one. */
export const EDITOR_FONT_FILES: { family: string; weight: number; path: string }[] = fontFiles

export const DEFAULT_FONT_STACK =
  '"Noto Sans", Inter, Roboto, "Helvetica Neue", Arial, -apple-system, BlinkMacSystemFont, "Segoe UI", sans-serif'
export const EMOJI_FONT_STACK = '"Apple Color Emoji", "Segoe UI Emoji", "Noto Color Emoji"'

const STACKS = {
  zh: '"Noto Sans SC", "Noto Sans CJK SC", "Source Han Sans SC", "PingFang SC", "Microsoft YaHei", "Heiti SC", sans-serif',
  zhSerif: '"Noto Serif SC", "Noto Serif CJK SC", "Source Han Serif SC", "Songti SC", SimSun, serif',
  ja: '"Noto Sans JP", "Noto Sans SC", "Hiragino Sans", "Yu Gothic", Meiryo, sans-serif',
  ko: '"Noto Sans KR", "Noto Sans SC", "Apple SD Gothic Neo", "Malgun Gothic", sans-serif',
  th: '"Noto Sans Thai", "Leelawadee UI", Tahoma, sans-serif',
  arabic: '"Noto Sans Arabic", "Geeza Pro", "Arial Arabic", Tahoma, sans-serif',
  devanagari: '"Noto Sans Devanagari", "Kohinoor Devanagari", Mangal, sans-serif',
  bn: '"Noto Sans Bengali", "Bangla MN", Vrinda, "Nirmala UI", sans-serif',
}
const chineseStack = (first: string) => `${first}, "Noto Sans SC", "Microsoft YaHei", sans-serif`
const posterStack = (first: string) => `${first}, "Noto Sans", Impact, "Arial Black", sans-serif`

function font(
  category: string,
  nameKey: string,
  family: string,
  fallbackFamily: string,
  ...scripts: string[]
): FontEntry {
  return {
    nameKey,
    family,
    fallbackFamily,
    scripts,
    category,
    source: 'app',
    status: FontStatus.Success,
    paths: [],
  }
}

/** A family that stands for another font in each language. */
const adaptiveFont = (category: string, nameKey: string, family: string): FontEntry => ({
  ...font(category, nameKey, family, '', 'auto'),
  system: true,
})

/** The fonts on offer. Saved projects carry these family names. */
export const EDITOR_FONTS = [
  adaptiveFont('core', 'auto', 'WabelAutoSubtitle'),
  adaptiveFont('style', 'autoSerif', 'WabelAutoSerif'),
  adaptiveFont('style', 'autoRound', 'WabelAutoRound'),
  adaptiveFont('style', 'autoHandwrite', 'WabelAutoHandwrite'),
  adaptiveFont('style', 'autoDisplay', 'WabelAutoDisplay'),
  font('core', 'chineseSans', 'WabelAppNotoSansSC', STACKS.zh, 'zh', 'cjk'),
  font('core', 'chineseSerif', 'WabelAppNotoSerifSC', STACKS.zhSerif, 'zh', 'cjk'),
  font('core', 'japaneseGothic', 'WabelAppJapanese', STACKS.ja, 'ja'),
  font('core', 'koreanGothic', 'WabelAppKorean', STACKS.ko, 'ko'),
  font('core', 'arabic', 'WabelAppArabic', STACKS.arabic, 'ar', 'fa', 'ur'),
  font('core', 'thai', 'WabelAppThai', STACKS.th, 'th'),
  font('core', 'devanagari', 'WabelAppDevanagari', STACKS.devanagari, 'hi', 'mr', 'ne'),
  font('core', 'bengali', 'WabelAppBengali', STACKS.bn, 'bn'),
  font('core', 'latinSans', 'WabelAppNotoSans', DEFAULT_FONT_STACK, 'latin', 'vi'),
  font(
    'style',
    'chineseDisplay',
    'WabelAppQingKeTitle',
    chineseStack('"ZCOOL QingKe HuangYou"'),
    'zh',
    'cjk',
  ),
  font('style', 'chinesePlayful', 'WabelAppKuaiLe', chineseStack('"ZCOOL KuaiLe"'), 'zh', 'cjk'),
  font('style', 'chineseHandwritten', 'WabelAppHandwrittenCJK', chineseStack('"Ma Shan Zheng"'), 'zh', 'cjk'),
  font('style', 'englishImpact', 'WabelAppBangers', posterStack('Bangers'), 'latin'),
  font('style', 'englishCondensed', 'WabelAppBebasNeue', posterStack('"Bebas Neue"'), 'latin'),
]

/** Matches a language with any region or script: "zh", "zh-Hant", "ZH_tw". */
const language = (...codes: string[]) => new RegExp(`^(${codes.join('|')})([-_]|$)`, 'i')
const CHINESE = language('zh', 'cmn', 'yue', 'lzh')
const JAPANESE = language('ja', 'jpn')
const KOREAN = language('ko', 'kor')
const THAI = language('th', 'tha')
const ARABIC_CODES = ['ar', 'ara', 'fa', 'fas', 'ur', 'urd']

export const LANGUAGE_FONT_FALLBACKS = [
  { pattern: CHINESE, stack: STACKS.zh },
  { pattern: JAPANESE, stack: STACKS.ja },
  { pattern: KOREAN, stack: STACKS.ko },
  { pattern: THAI, stack: STACKS.th },
  { pattern: language(...ARABIC_CODES, 'he', 'heb'), stack: STACKS.arabic },
  { pattern: language('hi', 'hin', 'mr', 'mar', 'ne', 'nep'), stack: STACKS.devanagari },
  { pattern: language('bn', 'ben'), stack: STACKS.bn },
  { pattern: language('vi', 'vie'), stack: DEFAULT_FONT_STACK },
]

const AUTO_FONT_LANGUAGES = [CHINESE, JAPANESE, KOREAN, THAI, language(...ARABIC_CODES)]

/** `families` follow the order of `AUTO_FONT_LANGUAGES`. */
const autoFont = (latin: string, families: string[]) => ({
  latin: `"${latin}"`,
  rules: families.map((family, index) => ({ pattern: AUTO_FONT_LANGUAGES[index]!, font: `"${family}"` })),
})

export const AUTO_FONT_RULES: Record<string, ReturnType<typeof autoFont>> = {
  WabelAutoSerif: autoFont('Lora', [
    'Noto Serif SC',
    'Noto Serif JP',
    'Noto Serif KR',
    'Noto Serif Thai',
    'Noto Naskh Arabic',
  ]),
  WabelAutoRound: autoFont('Baloo 2', ['ZCOOL KuaiLe', 'Zen Maru Gothic', 'Jua', 'Itim']),
  WabelAutoHandwrite: autoFont('Patrick Hand', ['Ma Shan Zheng', 'Yomogi', 'Nanum Pen Script', 'Charmonman']),
  WabelAutoDisplay: autoFont('Anton', [
    'ZCOOL QingKe HuangYou',
    'Dela Gothic One',
    'Black Han Sans',
    'Chonburi',
    'Lalezar',
  ]),
}

/** The font-family list that draws a style's family in a language. */
export function fontStack(family: string, languageCode?: string | null) {
  const code = (languageCode ?? '').trim()
  const fallback =
    LANGUAGE_FONT_FALLBACKS.find(({ pattern }) => pattern.test(code))?.stack ?? DEFAULT_FONT_STACK
  return [ownStack(family, code, fallback), fallback, EMOJI_FONT_STACK].filter(Boolean).join(', ')
}

function ownStack(family: string, code: string, fallback: string) {
  if (!Object.hasOwn(AUTO_FONT_RULES, family)) {
    return EDITOR_FONTS.find((entry) => entry.family === family)?.fallbackFamily
  }
  const { rules, latin } = AUTO_FONT_RULES[family]!
  const rule = rules.find(({ pattern }) => pattern.test(code))
  return rule?.font ?? (fallback === DEFAULT_FONT_STACK ? latin : '')
}

/** The packaged file of the first family of a stack that has one. */
export function fontPath(stack: string, fontWeight: string) {
  const weight = fontWeight === 'bold' ? 700 : 400
  for (const name of stack.split(',')) {
    const family = name.trim().replaceAll(/["']/g, '')
    const files = EDITOR_FONT_FILES.filter((file) => file.family === family)
    if (files.length) return (files.find((file) => file.weight === weight) ?? files[0]!).path
  }
  return null
}
