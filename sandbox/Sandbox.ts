import { Accounts } from './Accounts.ts'
import { ByteStore } from './ByteStore.ts'
import { TaskClock } from './clock.ts'
import { Covers } from './Covers.ts'
import { Credits } from './Credits.ts'
import type { Feature } from './Feature.ts'
import { Files } from './Files.ts'
import { clipFacts, fixture, type ClipName, type FixtureName } from './fixtures.ts'
import { Library } from './Library.ts'
import type { StoredFile, Task, User } from './records.ts'
import type { ServiceLanguage } from './refusals.ts'
import { Seed } from './Seed.ts'
import { Tasks } from './Tasks.ts'

export interface SandboxOptions {
  /** Gives every new account a small library. */
  seed?: boolean
  print?: (line: string) => void
  /** Where files are kept; in memory when absent. */
  filesDir?: string
}

/** Everything the service knows. */
export class Sandbox {
  clock!: TaskClock
  accounts!: Accounts
  credits!: Credits
  files!: Files
  covers!: Covers
  library!: Library
  tasks!: Tasks
  readonly bytes: ByteStore
  readonly #parts = new Map<unknown, unknown>()
  #lastId = 10_000

  constructor(
    readonly options: SandboxOptions,
    readonly features: Feature[],
  ) {
    this.bytes = new ByteStore(options.filesDir)
    this.reset()
  }

  /** Ids go on after a reset, so that nothing old is taken for something new. */
  readonly nextId = () => ++this.#lastId

  reset() {
    const { nextId } = this
    this.bytes.clear()
    this.#parts.clear()
    this.clock = new TaskClock()
    this.accounts = new Accounts(this.clock, this.options.print ?? (() => {}))
    this.credits = new Credits(nextId)
    this.files = new Files(this.bytes, nextId)
    this.covers = new Covers(this.files)
    this.library = new Library(this.files, nextId)
    this.tasks = new Tasks(
      this.clock,
      this.credits,
      (id) => this.accounts.users.get(id),
      nextId,
      (task, user) => this.#finish(task, user),
    )
  }

  /** A feature's own state: made when it is first asked for, and anew after a reset. */
  part<T>(kind: new (sandbox: Sandbox) => T): T {
    if (!this.#parts.has(kind)) this.#parts.set(kind, new kind(this))
    return this.#parts.get(kind) as T
  }

  /** Ends whatever has run its time. Nothing runs in between: time is looked at when somebody asks. */
  settle() {
    this.tasks.settle()
    for (const { settle } of this.features) settle?.(this)
  }

  /** Gives a new account a past, and an address to reset its password by. */
  seed(user: User, language: ServiceLanguage) {
    if (user.phone) user.email = `${user.phone.replace('+', '')}@example.com`
    const seed = new Seed(this, user, language)
    for (const feature of this.features) feature.seed?.(seed)
  }

  /** The user of a phone number, who gets an account with starting credits at the first sign-in. */
  welcome(phone: string, since = Date.now()) {
    const existing = this.accounts.byPhone(phone)
    if (existing) return { user: existing, isNew: false }
    const user = this.accounts.create(phone)
    this.credits.welcome(user, since)
    return { user, isNew: true }
  }

  /** One of the project's own clips or pictures, as a file that others can share. */
  fixture(name: FixtureName): StoredFile {
    const file = this.files.common(name, () => fixture(name))
    if (file.kind !== 'video') return file
    const clip = name.replace('.mp4', '') as ClipName
    this.covers.know(file, this.fixture(`${clip}.jpg`))
    this.files.facts.set(file.data!, clipFacts(clip))
    return file
  }

  #finish(task: Task, user: User) {
    for (const { results } of this.features) results?.[task.plan.taskType]?.(this, task, user)
  }
}
