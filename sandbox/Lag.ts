/** What tells of many records at once, or counts them. A single record is always up to date. */
const LISTS: Record<string, RegExp | undefined> = {
  GET: /^\/canvas$|(checkin\/status|conversations|counts|getApiKeys|getUserInfo|history|invoicable|list|messages|my|quota|right|roles|runs|stats|titles)$/,
  POST: /(list|page|query)$/,
}
const OTHER_READS = /(describe|quote|recommended|semantic|status|urls)$/
const WRITING_GETS = /(collect|delete)$/i

interface Write {
  time: number
  /** How each list was that had been asked for by then. */
  before: Map<string, Response>
}

interface User {
  asked: Map<string, Request>
  writes: Write[]
}

/** Lets a user's lists and counts tell of each write a while later, as those of a large service may. */
export class Lag {
  ms = 0
  readonly #users = new Map<string, User>()

  async answer(request: Request, path: string, serve: (request: Request) => Response | Promise<Response>) {
    const token = request.headers.get('wembix-token')
    if (!this.ms || !token) return serve(request)
    const user: User = this.#users.get(token) ?? { asked: new Map(), writes: [] }
    this.#users.set(token, user)
    const [plain = ''] = path.split('?')
    const isRead = request.method === 'GET' ? !WRITING_GETS.test(plain) : OTHER_READS.test(plain)

    if (LISTS[request.method]?.test(plain)) {
      const key = `${path} ${await request.clone().text()}`
      user.asked.set(key, request.clone())
      const response = await serve(request)
      user.writes = user.writes.filter(({ time }) => Date.now() < time + this.ms)
      const earlier = user.writes.find(({ before }) => before.has(key))?.before.get(key)
      return earlier && (await isGood(response)) ? earlier.clone() : response
    }
    if (isRead) return serve(request)
    const before = new Map<string, Response>()
    for (const [key, list] of user.asked) before.set(key, await serve(list.clone()))
    const response = await serve(request)
    user.writes.push({ time: Date.now(), before })
    return response
  }
}

/** An expired session is told of at once. */
const isGood = async (response: Response) => ((await response.clone().json()) as { code?: number }).code === 0
