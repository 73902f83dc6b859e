import type { HttpMethod, RequestBody } from '@/platform/types'

type Purpose = 'login' | 'bind' | 'reauth'

export interface WechatFinishResult {
  purpose: string
  /** For a sign-in: the new credential. */
  token?: unknown
  newAccount?: boolean
}

const EXPECTED: Record<Purpose, string> = {
  login: 'LOGIN',
  bind: 'BIND_CURRENT_ACCOUNT',
  reauth: 'ACCOUNT_CANCEL_REAUTH',
}

/** The start, authorise and finish exchange with WeChat. */
export async function runWechatAuthorization(
  purpose: Purpose,
  api: (path: string, method: HttpMethod, body?: RequestBody) => Promise<unknown>,
  authorize: (() => Promise<string>) | undefined,
  currentToken: () => string,
) {
  if (!authorize) throw new Error('WECHAT_UNAVAILABLE')
  const token = currentToken()
  const start = (await api(`/wechat/app/${purpose}/start`, 'POST')) as object
  const code = await authorize()
  if (currentToken() !== token) throw new Error('SESSION_CHANGED')
  const result = (await api('/wechat/app/finish', 'POST', { ...start, code })) as WechatFinishResult
  if (result.purpose !== EXPECTED[purpose] || currentToken() !== token) throw new Error('SESSION_CHANGED')
  return result
}
