/** A refusal's code and its message in Chinese and English. */
export type Reason = [code: number, zh: string, en: string]

/** The refusals that features share; a feature keeps its own in its folder. */
const REFUSALS = {
  sessionExpired: [201, '登录已过期，请重新登录', 'Your session has expired. Sign in again.'],
  invalid: [1001, '参数「{field}」不符合要求', 'The value of “{field}” isn’t valid.'],
  notFound: [1004, '内容不存在或已被删除', 'This no longer exists.'],
  unknownPath: [1005, '接口不存在', 'There is no such endpoint.'],
  broken: [1500, '服务出错了，请稍后重试', 'Something went wrong on our side. Try again later.'],
  noPassword: [
    11001,
    '该账号还没有设置密码，请用验证码登录',
    'This account has no password yet. Sign in with a code.',
  ],
  wrongPassword: [11002, '手机号或密码不正确', 'Wrong phone number or password.'],
  wrongCode: [11003, '验证码不正确或已过期', 'The code is wrong or has expired.'],
  codeTooSoon: [
    11004,
    '发送太频繁，请 {seconds} 秒后再试',
    'Wait {seconds} s before asking for another code.',
  ],
  tooManyTries: [11005, '尝试次数过多，请稍后再试', 'Too many attempts. Try again later.'],
  noAccount: [11006, '该账号不存在', 'There is no such account.'],
  weakPassword: [11007, '密码强度不够，请换一个', 'This password is too weak. Choose a stronger one.'],
  checkedIn: [12001, '今天已经签到过了', 'You already checked in today.'],
  creditsShort: [12002, '积分不足，需要 {cost} 积分', 'Not enough credits. This needs {cost}.'],
  priceRaised: [
    12003,
    '费用已变为 {cost} 积分，请重新确认',
    'The price is now {cost} credits. Confirm it again.',
  ],
  noFreeUses: [12004, '今天的擦除次数已用完', 'No erase uses are left today.'],
  format: [13001, '不支持这种文件格式', 'This file format isn’t supported.'],
  fileTooLarge: [13002, '文件太大，最多 {size} MB', 'The file is too large. The limit is {size} MB.'],
  storageFull: [13003, '素材空间不足，请先清理', 'Your storage is full. Delete some files first.'],
  fileMissing: [13004, '文件还没有上传完成', 'The file hasn’t arrived yet.'],
  resultNotReady: [14001, '作品还没有生成好', 'The result isn’t ready yet.'],
  taskRunning: [14002, '任务正在处理，暂时不能删除', 'The task is still running and can’t be deleted yet.'],
  taskNotFailed: [14003, '只有失败的任务可以重试', 'Only a failed task can be run again.'],
  rolesNotOpen: [14006, '任务状态已变化，请刷新后再试', 'This task has moved on. Refresh and try again.'],
  sameLanguage: [14004, '原始语言和目标语言不能相同', 'The two languages must differ.'],
  videoTooLong: [14005, '视频时长不符合要求', 'The video’s length is outside the allowed range.'],
  defaultGroup: [15001, '默认分组不能删除', 'The default group can’t be deleted.'],
} satisfies Record<string, Reason>

/**
 * Taken from the table itself, so a misspelt name doesn't compile and a new entry can be used at
 * once. This needs the table's "satisfies": a plain Record annotation would widen the names to any
 * string.
 */
type RefusalName = keyof typeof REFUSALS
export type ServiceLanguage = 'zh' | 'en'

/** The service says no: the reply carries the code and a readable message. */
export class Refusal extends Error {
  /**
   * The whole reason is kept, since the language is chosen only when the message is asked for.
   */
  readonly #reason: Reason

  /**
   * A shared refusal is given by its name, a feature's own as a complete reason. The params fill
   * the placeholders in its texts, as { field: 'body' } does for "invalid".
   */
  constructor(
    reason: RefusalName | Reason,
    readonly params: Record<string, string | number> = {},
  ) {
    // The error's own message is the bare name, or the reason's parts joined by commas; the text
    // for people comes from messageIn.
    super(String(reason))
    this.#reason = typeof reason === 'string' ? REFUSALS[reason] : reason
  }

  get code() {
    return this.#reason[0]
  }

  messageIn(language: ServiceLanguage) {
    // The order in Reason matters here: 1 is the Chinese text, 2 the English.
    const text = this.#reason[language === 'en' ? 2 : 1]
    // "creditsShort" with { cost: 30 } reads "Not enough credits. This needs 30." A placeholder
    // without a param becomes empty, while a 0 is still shown. Because a function supplies the
    // value, a "$" in it has no special meaning.
    return text.replace(/\{(\w+)\}/g, (_, name: string) => String(this.params[name] ?? ''))
  }
}
