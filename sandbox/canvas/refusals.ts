import type { Reason } from '../refusals.ts'

export const CANVAS_REFUSALS = {
  version: [
    18001,
    '画布已在别处更新，请重新打开后再保存',
    'This canvas was changed elsewhere. Open it again before saving.',
  ],
  quote: [
    18002,
    '没有查到这次运行，需要重新确认费用',
    'This run was not found. Its price has to be confirmed again.',
  ],
  unset: [
    18003,
    '有节点还没填写必填项（标有 * 的设置），填好后再运行',
    'A node is missing a required setting (marked *). Fill it in, then run.',
  ],
  upstream: [
    18004,
    '前面的节点还没有可用的结果，请先运行它们或选好图片',
    'The earlier nodes have no results to use yet. Run them or pick an image first.',
  ],
  noStep: [18007, '这一步已不在画布上', 'This step is no longer on the canvas.'],
  movedOn: [18005, '节点状态已变化，请刷新后再试', 'This node has moved on. Refresh and try again.'],
  noReference: [
    18006,
    '视频生成需要参考素材，请连接或选择一个，或改用文字生成',
    'Video Generation needs a reference. Connect or choose one, or generate from text.',
  ],
} satisfies Record<string, Reason>
