import { ServiceError } from '@/platform/ServiceError'
import { messageOf } from './messageOf'
import type { UserRecord } from './records'
import type { SessionFlow } from './SessionFlow'
import { RECORDED_TASKS } from './taskTypes'
import { isId } from './valueChecks'
import { runWechatAuthorization } from './wechatAuthorization'

interface SignInReply {
  tokenValue: string
  firstLogin?: number
}

/** Takes up the saved credential, once in a run of the app. */
export async function restoreSession(flow: SessionFlow) {
  const { vault } = flow
  if (flow.restored || flow.busy || flow.owner || !vault) return false
  return flow.exclusively(async (ended) => {
    try {
      const saved = await vault.load()
      if (ended()) return false
      if (saved) {
        flow.token = saved.token
        // Only the first check shows the user before its answer; each later one would change the screens back and forth.
        if (!flow.savedOwner) flow.owner = flow.savedOwner = saved.owner
        if ((await userId(flow)) !== saved.owner) {
          await flow.clearSession()
          throw new Error('SESSION_CHANGED')
        }
        // What was opened for the first one, which could not be checked, is still here.
        flow.owner = saved.owner
        await loadRecords(flow)
        if (ended()) return false
      }
      flow.restored = true
      return saved !== undefined
    } catch (error) {
      // A session that the service rejects is ended by whoever tells of it.
      const rejected = error instanceof ServiceError && error.code === 201
      if (!ended() && !rejected) flow.forgetCredential()
      throw error
    }
  })
}

export function signIn(flow: SessionFlow, phone: string, secret: string, mode: 'sms' | 'password') {
  const [path, field] =
    mode === 'sms' ? ['/login/loginByPhoneAndMsg', 'code'] : ['/login/loginByPhoneAndPassword', 'password']
  const ask = () => flow.api<SignInReply>(path, 'POST', { phone, [field]: secret, endpoint: 'APP' }, true)
  return begin(flow, ask, () => flow.forgetCredential())
}

export function signInByWechat(flow: SessionFlow) {
  const ask = async () => {
    const { token } = await runWechatAuthorization(
      'login',
      (path, method, body) => flow.api(path, method, body),
      flow.platform.wechatAuthorize,
      () => flow.token,
    )
    const reply = token as SignInReply | undefined
    if (!reply?.tokenValue) throw new Error('SESSION_TOKEN_MISSING')
    return reply
  }
  return begin(flow, ask, () => flow.clearSession())
}

/** Begins the session that the service grants, and takes up what an earlier one has left open. */
async function begin(flow: SessionFlow, ask: () => Promise<SignInReply>, undo: () => unknown) {
  if (flow.busy || flow.owner) throw new Error('BUSY')
  await flow.exclusively(async (ended) => {
    try {
      const { tokenValue, firstLogin } = await ask()
      flow.token = tokenValue
      flow.firstLogin = firstLogin === 0
      const id = await userId(flow)
      if (!isId(id)) throw new Error('INVALID_USER')
      flow.owner = id
      flow.restored = true
      await flow.persistSession()
      await loadRecords(flow)
      if (ended()) throw new Error('SESSION_CHANGED')
    } catch (error) {
      if (!ended()) await undo()
      throw error
    }
  })
  if (!flow.recovery?.submitStarted) return
  try {
    await flow.refresh()
  } catch (error) {
    if (!flow.owner) throw error
    flow.recoveryError = messageOf(error)
  }
}

const userId = async (flow: SessionFlow) => (await flow.api<UserRecord | null>('/user/getUserInfo'))?.id

async function loadRecords(flow: SessionFlow) {
  flow.takeRecovery(flow.platform.load(flow.owner, RECORDED_TASKS))
  await flow.loadPendingSpeech()
}
