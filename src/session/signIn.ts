import { messageOf } from './messageOf'
import type { UserRecord } from './records'
import type { SessionFlow } from './SessionFlow'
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
  return flow.exclusively(async () => {
    const ended = flow.sessionEnded()
    try {
      const saved = await vault.load()
      if (ended()) return false
      if (!saved) {
        flow.restored = true
        return false
      }
      flow.token = saved.token
      flow.owner = saved.owner
      const user = await flow.api<UserRecord | null>('/user/getUserInfo')
      if (ended()) return false
      if (user?.id !== saved.owner) {
        await flow.clearSession()
        throw new Error('SESSION_CHANGED')
      }
      await loadRecords(flow)
      if (ended()) return false
      flow.restored = true
      return true
    } catch (error) {
      if (!ended()) forgetCredential(flow)
      throw error
    }
  })
}

export async function signIn(flow: SessionFlow, phone: string, secret: string, mode: 'sms' | 'password') {
  if (flow.busy || flow.owner) throw new Error('BUSY')
  await flow.exclusively(async () => {
    const ended = flow.sessionEnded()
    try {
      const [path, field] =
        mode === 'sms'
          ? ['/login/loginByPhoneAndMsg', 'code']
          : ['/login/loginByPhoneAndPassword', 'password']
      const body = { phone, [field]: secret, endpoint: 'APP' }
      await adopt(flow, await flow.api<SignInReply>(path, 'POST', body, true))
      flow.restored = true
      await flow.persistSession()
      await loadRecords(flow)
      if (ended()) throw new Error('SESSION_CHANGED')
    } catch (error) {
      if (!ended()) forgetCredential(flow)
      throw error
    }
  })
  const { recovery } = flow
  if (recovery?.taskId || recovery?.submitStarted)
    await resolveRecovery(flow, () => !flow.owner || !flow.token)
}

export async function signInByWechat(flow: SessionFlow) {
  if (flow.busy || flow.owner) throw new Error('BUSY')
  await flow.exclusively(async () => {
    const ended = flow.sessionEnded()
    try {
      const { token } = await runWechatAuthorization(
        'login',
        (path, method, body) => flow.api(path, method, body),
        flow.platform.wechatAuthorize,
        () => flow.token,
      )
      const reply = token as SignInReply | undefined
      if (!reply?.tokenValue) throw new Error('SESSION_TOKEN_MISSING')
      await adopt(flow, reply)
      await loadRecords(flow)
      if (ended()) throw new Error('SESSION_CHANGED')
      flow.restored = true
      await flow.persistSession()
    } catch (error) {
      if (!ended()) await flow.clearSession()
      throw error
    }
  })
  if (flow.recovery?.submitStarted) await resolveRecovery(flow, () => !flow.owner)
}

async function adopt(flow: SessionFlow, { tokenValue, firstLogin }: SignInReply) {
  flow.token = tokenValue
  flow.firstLogin = firstLogin === 0
  const user = await flow.api<UserRecord | null>('/user/getUserInfo')
  if (!isId(user?.id)) throw new Error('INVALID_USER')
  flow.owner = user.id
}

async function loadRecords(flow: SessionFlow) {
  flow.takeRecovery(flow.platform.load(flow.owner))
  await flow.loadPendingSpeech()
}

async function resolveRecovery(flow: SessionFlow, signedOut: () => boolean) {
  try {
    await flow.refresh()
  } catch (error) {
    if (signedOut()) throw error
    flow.recoveryError = messageOf(error)
  }
}

function forgetCredential(flow: SessionFlow) {
  flow.token = ''
  flow.owner = 0
  flow.takeRecovery(undefined)
}
