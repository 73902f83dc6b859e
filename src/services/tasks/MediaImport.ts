import { releaseMedia } from '@/platform/mediaFiles'
import type {
  PickedFile,
  PickKind,
  PlatformAdapter,
  ReadingProgress,
  TransferHandle,
  UploadTicket,
} from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { inOneTab } from '@/session/inOneTab'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import { fillSlot } from '@/session/uploadFile'
import { isFilledText } from '@/session/valueChecks'

/** A local file on its way into the library. */
export interface ImportFile extends PickedFile {
  state: 'ready' | 'uploading' | 'done' | 'failed'
  /** Percent. */
  progress: number
  /** The service's upload slot; 0 until there is one, then kept for good. */
  fileId: number
  /** 0 until done. */
  assetId: number
  error: string
  /** The asset group that the new asset joins. */
  projectId?: number | null
}

/** A picked file that the phone still reads, or has read while others wait. */
export interface ReadingFile extends Pick<ImportFile, 'name' | 'kind'> {
  state: 'reading' | 'ready'
}

type FileCheck = (file: PickedFile) => void

const DRAFT_KEY = 'media-import'
const MAX_STORED = 99
const MAX_NAME = 255
const MAX_BYTES = 1_073_741_824
const KINDS = ['video', 'audio', 'image']

/**
 * Uploads local files into the asset library, one after another. The queue of an owner is kept on the device, so that an
 * interrupted import goes on after a restart.
 */
export class MediaImport extends Model {
  files: ImportFile[] = []
  /** Picked files on their way into the queue. */
  reading: ReadingFile[] = []
  busy = false
  /** What keeps it busy are files of the queue, not one beside it. */
  sendsQueue = false
  cancelled = false
  transfer: TransferHandle | undefined = undefined
  /** Whose stored queue was last read or written here. */
  draftOwner = 0
  readonly #latest = new Latest()
  /** The files of this queue that are stored, by path. */
  #stored = new Set<string>()

  constructor(
    readonly platform: PlatformAdapter,
    readonly library: AccountLibrary,
    readonly owner: () => number = () => 0,
  ) {
    super()
  }

  /** Takes the unfinished files of an earlier run back, once for each sign-in. */
  restore() {
    const owner = this.owner()
    if (owner <= 0 || this.busy || this.files.length || this.draftOwner === owner) return
    this.draftOwner = owner
    this.files = this.#storedFiles(owner).map((file) => ({ ...file, ...WAITING }))
    this.#stored = new Set(this.files.map(({ path }) => path))
  }

  /** Stores what is unfinished, beside the files of other tabs. */
  remember() {
    const owner = this.owner()
    if (owner <= 0) return
    this.draftOwner = owner
    this.files = this.files.filter((file) => !this.#finishedElsewhere(file))
    const stored = this.#storedFiles(owner)
    // An upload that another tab has begun goes on in its slot.
    for (const file of this.files) file.fileId ||= stored.find(({ path }) => path === file.path)?.fileId ?? 0
    const others = stored.filter(({ path }) => !this.#stored.has(path))
    const own = this.files.filter(isStorable).slice(0, MAX_STORED - others.length)
    const files = [...others, ...own]
    try {
      if (files.length) this.platform.storeDraft?.(owner, DRAFT_KEY, { owner, files })
      else this.platform.removeDraft?.(owner, DRAFT_KEY)
      this.#stored = new Set(own.map(({ path }) => path))
    } catch {
      // Without room on the phone the import still works; it only can't go on after a restart.
    }
  }

  remove(path: string) {
    if (!this.busy) this.#takeOut((file) => file.path === path)
  }

  /** Takes out what has reached the library, also while another file is on its way. */
  removeDone() {
    this.#takeOut(({ state }) => state === 'done')
  }

  #takeOut(isOut: (file: ImportFile) => boolean) {
    this.files.filter(isOut).forEach(release)
    this.files = this.files.filter((file) => !isOut(file))
    this.remember()
  }

  clear() {
    this.cancel()
    this.#latest.drop()
    this.transfer = undefined
    this.busy = this.sendsQueue = false
    this.reading = []
    this.files.forEach(release)
    this.files = []
    if (this.draftOwner) this.platform.removeDraft?.(this.draftOwner, DRAFT_KEY)
    this.draftOwner = 0
    this.#stored.clear()
  }

  /** Nothing can be added, removed or sent now. */
  get locked() {
    return this.busy || this.reading.length > 0
  }

  /** Stops the upload; its files can be uploaded again. */
  cancel() {
    this.cancelled = true
    this.transfer?.cancel()
  }

  /** Adds files that the user picks; one that fails the check refuses them all. */
  async choose(kind: PickKind, max = MAX_STORED, album = false, check?: FileCheck) {
    const picked = await this.#pick(kind, max, album, check)
    if (!picked.length) return
    this.files.push(...picked)
    this.remember()
  }

  /** Uploads every file that is not done. What becomes of each stands in its state. */
  async upload() {
    if (!this.busy) await this.#run(this.files.filter(isUnfinished))
  }

  /** Uploads every file and gives their assets. Fails when one of them did not get there. */
  async uploadAll() {
    await this.upload()
    const ids = this.files.map((file) => this.#uploadedId(file))
    return Promise.all(ids.map((id) => this.library.asset(id)))
  }

  /** Lets the user pick one file. What it gives imports the file beside the queue, into no group, and tells its asset's id. */
  async pickOne(kind: PickKind, check?: FileCheck) {
    const [file] = await this.#pick(kind, 1, false, check)
    if (!file) throw new Error('SESSION_CHANGED')
    if (this.busy) throw new Error('BUSY')
    return async () => {
      file.projectId = undefined
      await this.#run([file])
      release(file)
      return this.#uploadedId(file)
    }
  }

  #uploadedId({ assetId, error, state }: ImportFile) {
    // A file that arrives after that is in the library only.
    if (this.cancelled) throw new Error('UPLOAD_CANCELLED')
    if (state === 'done') return assetId
    throw new Error(error || 'UPLOAD_FAILED')
  }

  async #pick(kind: PickKind, max: number, album: boolean, check?: FileCheck): Promise<ImportFile[]> {
    if (this.locked) throw new Error('BUSY')
    const pick = album ? this.platform.chooseAlbum : this.platform.chooseFiles
    if (!pick) throw new Error('FILE_PICKER_UNAVAILABLE')
    const current = this.#latest.follow()
    const show: ReadingProgress = (files, read) => {
      if (!current()) return
      this.reading = files.map((file, index) => ({ ...file, state: index < read ? 'ready' : 'reading' }))
    }
    const picked = await pick(kind, max, show).finally(() => {
      if (current()) this.reading = []
    })
    if (!current()) {
      picked.forEach(release)
      return []
    }
    try {
      for (const file of picked) check?.(file)
    } catch (error) {
      picked.forEach(release)
      throw error
    }
    return picked.map((file) => ({
      ...file,
      ...WAITING,
      fileId: 0,
      projectId: this.library.assetProjectId,
    }))
  }

  async #run(files: ImportFile[]) {
    const current = this.#latest.follow()
    this.busy = true
    this.sendsQueue = files.some((file) => this.files.includes(file))
    this.cancelled = false
    const letGo = this.platform.holdUpload?.(() => this.cancel())
    for (const file of files) {
      if (!current() || this.cancelled) break
      // Two tabs may show the same stored file.
      await inOneTab(`wembix-import:${file.path}`, async () => {
        const finished = this.#finishedElsewhere(file)
        this.remember()
        if (!finished) await this.#import(file, current)
      })
    }
    letGo?.()
    if (current()) this.busy = this.sendsQueue = false
  }

  async #import(file: ImportFile, current: () => boolean) {
    const { name, format, size, kind, duration, projectId } = file
    const running = () => current() && !this.cancelled
    const check = () => {
      if (!running()) throw new Error('UPLOAD_CANCELLED')
    }
    Object.assign(file, { ...WAITING, state: 'uploading' })
    try {
      if (!file.fileId) {
        const body = { name, format, size, kind }
        const { fileId } = await this.library.api<UploadTicket>('/file/app-upload/media', 'POST', body)
        if (!current()) return
        file.fileId = fileId
        this.remember()
      }
      const slot = `/file/app-upload/${file.fileId}`
      const ticket = await this.library.api<UploadTicket>(slot)
      await fillSlot(this.library, ticket, file.path, {
        check,
        hold: (transfer) => (this.transfer = transfer),
        onProgress: (percent) => {
          if (running()) file.progress = percent
        },
      })
      check()
      const body = { name, duration, projectId }
      const asset = await this.library.api<{ id: number }>(`${slot}/media-asset`, 'POST', body)
      if (!current()) return
      this.library.noteUpload(asset.id)
      Object.assign(file, { state: 'done', progress: 100, assetId: asset.id })
      this.remember()
      if (file.path !== file.previewPath) void releaseMedia(file.path)
    } catch (error) {
      if (!current()) return
      Object.assign(file, this.cancelled ? WAITING : { state: 'failed', error: messageOf(error) })
    } finally {
      if (current()) this.transfer = undefined
    }
  }

  /** Another tab has uploaded or removed the file since it was stored. */
  #finishedElsewhere({ path, state }: ImportFile) {
    if (state === 'done' || !this.#stored.has(path)) return false
    return !this.#storedFiles(this.owner()).some((file) => file.path === path)
  }

  #storedFiles(owner: number) {
    const draft = Object(this.platform.loadDraft?.(owner, DRAFT_KEY)) as { owner?: number; files?: unknown }
    const { files } = draft
    if (draft.owner !== owner || !Array.isArray(files) || files.length > MAX_STORED) return []
    return files.filter(isStorable)
  }
}

const WAITING = { state: 'ready', progress: 0, assetId: 0, error: '' } as const

function isUnfinished({ state }: ImportFile) {
  return state !== 'done'
}

function release({ path, previewPath }: Pick<ImportFile, 'path' | 'previewPath'>) {
  void releaseMedia(path)
  if (previewPath && previewPath !== path) void releaseMedia(previewPath)
}

function isStorable(value: unknown): value is ImportFile {
  const file = Object(value) as ImportFile
  return (
    isFilledText(file.path) &&
    isFilledText(file.name) &&
    file.name.length <= MAX_NAME &&
    isWhole(file.size, 1) &&
    file.size <= MAX_BYTES &&
    Number.isFinite(file.duration) &&
    file.duration >= 0 &&
    KINDS.includes(file.kind) &&
    typeof file.format === 'string' &&
    isWhole(file.fileId, 0) &&
    (file.projectId == null || isWhole(file.projectId, 1)) &&
    isUnfinished(file)
  )
}

function isWhole(value: number, least: number) {
  return Number.isSafeInteger(value) && value >= least
}
