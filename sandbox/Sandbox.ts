import { Accounts } from './Accounts.ts'
import { ByteStore } from './ByteStore.ts'
import { TaskClock } from './clock.ts'
import { Credits } from './Credits.ts'
import { Files } from './Files.ts'
import { Library } from './Library.ts'
import { drawnCover, frameOf } from './media/cover.ts'
import type { Asset, User } from './records.ts'
import { finishTask } from './results.ts'
import { Tasks } from './Tasks.ts'

export interface SandboxOptions {
  /** Gives every new account a small library. */
  seed?: boolean
  /** The address that file links begin with; the request's own when absent. */
  origin?: string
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
  library!: Library
  tasks!: Tasks
  readonly bytes: ByteStore
  #covers = new Map<number, number>()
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
    this.#covers.clear()
    this.clock = new TaskClock()
    this.accounts = new Accounts(this.clock, nextId, this.options.print ?? (() => {}))
    this.credits = new Credits(nextId)
    this.files = new Files(this.bytes, nextId)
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

  /** Gives a video a cover that is already at hand. */
  setCover(asset: Asset, fileId: number) {
    this.#covers.set(asset.fileId, fileId)
  }

  /** The file that shows an asset in lists. */
  coverOf(user: User, asset: Asset) {
    if (asset.kind === 'audio') return undefined
    if (asset.kind === 'image') return asset.fileId
    const existing = this.#covers.get(asset.fileId)
    if (existing) return existing
    const path = this.bytes.path(this.files.get(user, asset.fileId).data ?? 0)
    const frame = path && frameOf(path, asset.format)
    const isPortrait = (asset.media.height ?? 0) > (asset.media.width ?? 0)
    const cover = frame
      ? this.files.add(user, 'cover.jpg', 'jpg', frame).id
      : this.files.add(user, 'cover.png', 'png', drawnCover(asset.name, isPortrait)).id
    this.#covers.set(asset.fileId, cover)
    return cover
  }
}
