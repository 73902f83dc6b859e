import { ServiceError } from '@/platform/ServiceError'
import type { HttpMethod, PlatformAdapter, RequestBody } from '@/platform/types'
import { whileSignedIn } from './Latest'
import { noteWrite } from './readList'
import type { SessionCredential, UserRecord } from './records'

/** Many of the service's reads are sent as POST, and some changes as GET. */
const POSTED_READ = /(describe|list|page|query|quote|recommended|semantic|status|urls)$/
const WRITING_GET = /\/(collect|delete|unCollect)\?/

const isWrite = (path: string, method: HttpMethod) =>
  method === 'GET' ? WRITING_GET.test(path) : !POSTED_READ.test(path)

/** Wraps the platform's request so that no reply reaches a user it was not meant for. */
export class SessionGuard {
  checking: Promise<void> | undefined

  constructor(
    readonly platform: PlatformAdapter,
    readonly session: () => SessionCredential,
    readonly expired: () => void,
  ) {}

  request = async <T = unknown>(
    path: string,
    method: HttpMethod,
    body: RequestBody,
    token: string,
    form: boolean,
  ) => {
    const signedIn = whileSignedIn(this.session)
    const reply = await this.platform.request<T>(path, method, body, token, form).finally(() => {
      // What gets no answer may have arrived.
      if (token && signedIn() && isWrite(path, method)) noteWrite(this)
    })
    if (!signedIn()) throw new Error('SESSION_CHANGED')
    if (reply.code === 201 && token && token === this.session().token) {
      this.expired()
      throw new ServiceError(201, reply.message)
    }
    return reply
  }

  /** Asks the service whether the signed-in user still is; callers at the same time share one check. */
  async validate() {
    if (this.checking) return this.checking
    const { owner, token } = this.session()
    if (!owner || !token) return
    this.checking = this.#check(owner, token)
    try {
      await this.checking
    } finally {
      this.checking = undefined
    }
  }

  async #check(owner: number, token: string) {
    const signedIn = whileSignedIn(this.session)
    const ask = this.request<UserRecord | null>('/user/getUserInfo', 'GET', undefined, token, false)
    const reply = await ask.catch((error: unknown) => {
      // A rejection with a status such as 401 comes as a failure, and may be meant for an earlier token.
      if (signedIn() && error instanceof ServiceError && error.code === 201) this.expired()
      throw error
    })
    if (reply.code !== 0) throw new ServiceError(reply.code, reply.message)
    if (reply.result?.id !== owner) {
      this.expired()
      throw new ServiceError(201, 'SESSION_CHANGED')
    }
  }
}
