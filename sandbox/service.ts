import { Hono } from 'hono'
import { serviceTime } from './clock.ts'
import { controlRoutes, ownOriginOnly } from './controls.ts'
import { describeAsset, describeTask } from './describe.ts'
import { addProject, type SampleProject } from './editor/sampleProjects.ts'
import { signedDownloadRoutes } from './editor/SignedDownloads.ts'
import { cutAfter } from './eventStream.ts'
import { Faults, type Fault, ConnectionCut } from './Faults.ts'
import { FEATURES } from './features.ts'
import { FILES_PATH } from './Files.ts'
import { exampleRoutes } from './generation/exampleRoutes.ts'
import { Input } from './Input.ts'
import { Lag } from './Lag.ts'
import { Refusal } from './refusals.ts'
import { languageOf, type ServiceEnv } from './replies.ts'
import { Sandbox, type SandboxOptions } from './Sandbox.ts'
import { siteRoutes, SITE_PATH } from './site/routes.ts'
import { addTestAsset, fillLibrary, type NewAsset } from './testMedia.ts'
import { storageRoutes } from './uploads/storageRoutes.ts'

const PREFIX = '/wembix'
const SECRETS = /password|secret|^code$/i

interface LogEntry {
  time: string
  method: string
  path: string
  body: unknown
  status: number
  code: number | null
}

export type LocalService = ReturnType<typeof createService>

/** The local stand-in of the cloud service, with its controls. It answers requests without any server around it. */
export function createService(options: SandboxOptions = {}) {
  const sandbox = new Sandbox(options, FEATURES)
  const faults = new Faults()
  const lag = new Lag()
  const log: LogEntry[] = []
  const held: Request[] = []

  async function fetch(input: Request | string | URL, init?: RequestInit): Promise<Response> {
    const request = input instanceof Request ? input : new Request(new URL(input, 'http://localhost'), init)
    const { method, url } = request
    const { pathname, search } = new URL(url)
    const isService = pathname.startsWith(`${PREFIX}/`)
    if (!isService && !pathname.startsWith(`${FILES_PATH}/`)) return app.fetch(request)

    const path = isService ? pathname.slice(PREFIX.length) + search : pathname
    const fault = faults.meet(method, path)
    if (fault?.effect === 'never-arrives') throw new ConnectionCut()
    if (fault?.effect === 'hold') {
      held.push(
        new Request(url, { method, headers: request.headers, body: request.body && (await request.blob()) }),
      )
      throw new ConnectionCut()
    }
    if (fault?.effect === 'delay') await new Promise((resolve) => setTimeout(resolve, fault.ms ?? 1000))

    const body = isService ? await readBody(request) : null
    const response = (fault && standIn(fault)) ?? (await lag.answer(request, path, app.fetch))
    if (isService) {
      const code = await codeOf(response)
      log.push({ time: serviceTime(Date.now()), method, path, body, status: response.status, code })
    }
    if (fault?.effect === 'lose-reply') throw new ConnectionCut()
    return fault?.effect === 'cut' ? cutAfter(response, fault.events ?? 0) : response
  }

  const service = {
    fetch,
    sandbox,
    /** Codes sent to an address, newest first; all of them without one. */
    inbox: (to = '') => sandbox.accounts.inbox.filter((message) => !to || message.to === to),
    fault: (fault: Fault) => faults.add(fault),
    clearFaults: () => faults.clear(),
    /** Lets the requests arrive that were held back; their answers reach nobody. */
    async deliver() {
      for (const request of held.splice(0)) await (await fetch(request)).body?.cancel()
    },
    log: () => [...log],
    state(phone: string) {
      sandbox.settle()
      const user = sandbox.accounts.byPhone(phone)
      if (!user) return { tasks: [], ledger: [], assets: [], files: [], balance: 0 }
      return {
        tasks: sandbox.tasks.of(user).map((task) => ({
          ...describeTask(sandbox, user, task),
          requestId: task.requestId,
          cost: task.plan.cost,
        })),
        ledger: sandbox.credits.of(user),
        assets: sandbox.library.assetsOf(user),
        files: sandbox.files.of(user),
        balance: sandbox.credits.balance(user).total,
      }
    },
    /** A signed-in user without the way through a code: the account is made when it is missing. */
    signIn(phone: string) {
      const { user } = sandbox.welcome(phone)
      return { token: sandbox.accounts.signIn(user), owner: user.id }
    },
    /** An asset of the user, at once: a real clip, recording or picture under a name and length of your choice. */
    addAsset(phone: string, asset: NewAsset = {}) {
      const { user } = sandbox.welcome(phone)
      return describeAsset(sandbox, user, addTestAsset(sandbox, user, asset))
    },
    /** A finished translation that opens in the editor; gives its task's id. */
    addProject: (phone: string, sample?: SampleProject) =>
      addProject(sandbox, sandbox.welcome(phone).user, sample),
    expire(phone: string) {
      const user = sandbox.accounts.byPhone(phone)
      if (user) sandbox.accounts.expire(user)
    },
    /** Fills the user's library, for trying long lists. */
    fill(phone: string, counts: { assets?: number; works?: number; rows?: number }) {
      fillLibrary(sandbox, sandbox.welcome(phone).user, counts)
      if (counts.rows) service.addProject(phone, { rows: counts.rows })
    },
    clock: (speed: number) => sandbox.clock.run(speed),
    lag: (ms: number) => void (lag.ms = ms),
    reset() {
      faults.clear()
      log.length = 0
      held.length = 0
      sandbox.reset()
    },
    close: () => sandbox.bytes.close(),
  }

  const api = new Hono<ServiceEnv>()
  api.use(async (context, next) => {
    sandbox.settle()
    const token = context.req.header('wembix-token') ?? ''
    const user = sandbox.accounts.byToken(token)
    if (token && !user && !context.req.path.startsWith(`${PREFIX}/login/`))
      throw new Refusal('sessionExpired')
    context.set('token', token)
    context.set('user', user)
    await next()
  })
  for (const routes of FEATURES.flatMap((feature) => feature.routes ?? [])) api.route('/', routes(sandbox))
  api.all('*', () => {
    throw new Refusal('unknownPath')
  })
  api.onError((error, context) => {
    const isRefusal = error instanceof Refusal
    if (!isRefusal) console.error(error)
    const refusal = isRefusal ? error : new Refusal('broken')
    return context.json({ code: refusal.code, message: refusal.messageIn(languageOf(context)), result: null })
  })

  const app = new Hono<ServiceEnv>()
  app.route(PREFIX, api)
  app.route(FILES_PATH, storageRoutes(sandbox))
  app.route(FILES_PATH, signedDownloadRoutes(sandbox))
  app.route(SITE_PATH, siteRoutes())
  app.route(SITE_PATH, exampleRoutes())
  app.use('/sandbox/*', ownOriginOnly)
  app.route('/sandbox', controlRoutes(service))
  for (const { controls } of FEATURES) if (controls) app.route('/sandbox', controls(sandbox))
  return service
}

/** What a fault answers in place of the service. */
function standIn({ effect, code, message, status }: Fault) {
  const envelope = { code: code ?? 1500, message: message ?? 'Refused for a test', result: null }
  if (effect === 'refuse') return Response.json(envelope)
  if (effect !== 'status') return undefined
  return code === undefined
    ? new Response(message ?? '', { status: status ?? 503 })
    : Response.json(envelope, { status: status ?? 503 })
}

/** What a request says, for the log; files pass through unread. */
async function readBody(request: Request) {
  const type = request.headers.get('content-type') ?? ''
  const isForm = type.startsWith('application/x-www-form-urlencoded')
  if (!request.body || (!isForm && !type.startsWith('application/json'))) return null
  return withoutSecrets(await request.clone().text(), isForm)
}

function withoutSecrets(text: string, isForm: boolean) {
  try {
    const { fields } = new Input(isForm ? Object.fromEntries(new URLSearchParams(text)) : JSON.parse(text))
    return Object.fromEntries(
      Object.entries(fields).map(([key, value]) => [key, SECRETS.test(key) ? '•••' : value]),
    )
  } catch {
    return text
  }
}

async function codeOf(response: Response) {
  if (!response.headers.get('content-type')?.includes('json')) return null
  const body = (await response.clone().json()) as { code?: number }
  return body.code ?? null
}
