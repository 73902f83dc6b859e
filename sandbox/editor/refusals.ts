import type { Reason } from '../refusals.ts'

export const NO_PROJECT: Reason = [21101, '这个作品不能编辑', 'This work can’t be edited.']
export const STALE_PLAN: Reason = [
  21102,
  '作品已在别处修改，请重新打开',
  'This work was changed elsewhere. Open it again.',
]
export const VOICE_UNUSABLE: Reason = [
  21103,
  '这个音色不能用于该语言的配音，请换一个',
  'This voice can’t dub that language. Choose another.',
]
export const DUBBING_FAILED: Reason = [
  21104,
  '配音生成失败，未扣除积分',
  'The dubbing couldn’t be made. No credits were used.',
]
export const TOO_SHORT_TO_CUT: Reason = [
  21105,
  '这条字幕太短，无法拆分',
  'This subtitle is too short to split.',
]
export const AWAITS_PLACEMENT: Reason = [
  211407,
  '配音已生成，还需要重新对齐',
  'The dubbing is made, but still has to be aligned.',
]
