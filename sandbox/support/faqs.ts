import type { SupportFaq } from '../../src/services/agent/supportRecords.ts'

export const FAQS: SupportFaq[] = [
  {
    id: 1,
    question: '任务失败会扣积分吗？',
    answer: '不会。任务失败后，积分会自动退回，可以在“我的账号”的“权益明细”里看到。',
    questionEn: 'Am I charged when a task fails?',
    answerEn:
      'No. The credits of a failed task are returned, and the refund shows in your account, under Entitlements.',
  },
  {
    id: 2,
    question: '提交后没有反应，怎么办？',
    answer: '回到工作台，点“继续未完成任务”查询原任务。同一个任务只会扣一次积分。',
    questionEn: 'Nothing happened after I submitted.',
    answerEn: 'Go to the Workbench and resume the task there. A task is never charged twice.',
  },
  {
    id: 3,
    question: '支持哪些视频格式？',
    answer: '支持 MP4、MOV 和 M4V，单个文件最大 1 GB。',
    questionEn: 'Which video formats can I use?',
    answerEn: 'MP4, MOV and M4V, up to 1 GB a file.',
  },
  {
    id: 4,
    question: '怎样克隆自己的声音？',
    answer: '打开“声音克隆”，在安静的地方录一段清晰的朗读，很快就能使用。',
    questionEn: 'How do I clone my voice?',
    answerEn: 'Open Voice clone and read a short passage somewhere quiet. The voice is ready soon after.',
  },
  { id: 5, question: '怎样开发票？', answer: '在“我的账号”里打开发票，选择已支付的订单并填写抬头即可。' },
]
