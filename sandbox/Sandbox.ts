import { Accounts } from './Accounts.ts'
import { ByteStore } from './ByteStore.ts'
import { TaskClock } from './clock.ts'
import { Covers } from './Covers.ts'
import { Credits } from './Credits.ts'
import { Files } from './Files.ts'
import { fixture, type FixtureName } from './fixtures.ts'
import { Library } from './Library.ts'
import type { StoredFile } from './records.ts'
import { finishTask } from './results.ts'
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
  #lastId = 10_000

  constructor(readonly options: SandboxOptions) {
    this.bytes = new ByteStore(options.filesDir)
    this.reset()
  }

  /** Ids go on after a reset, so that nothing old is taken for something new. */
  readonly nextId = () => ++this.#lastId

  reset() {
    const { nextId } = this
    this.bytes.clear()
    this.clock = new TaskClock()
    this.accounts = new Accounts(this.clock, nextId, this.options.print ?? (() => {}))
    this.credits = new Credits(nextId)
    this.files = new Files(this.bytes, nextId)
    this.covers = new Covers(this.files)
    this.library = new Library(this.files, nextId)
    this.tasks = new Tasks(
      this.clock,
      this.credits,
      (id) => this.accounts.users.get(id),
      nextId,
      (task, user) => finishTask(this, task, user),
    )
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
    if (file.kind === 'video')
      this.covers.know(file, this.fixture(name.replace('.mp4', '.jpg') as FixtureName))
    return file
  }
}
