import { phoneText } from './phoneTexts'
import { uuid4 } from './uuid4'

/**
 * The app's own local files. A path names one file of one pick, recording or download; its bytes are read with
 * `readMedia` and shown through `mediaSource`. Files that were kept can still be read after a reload.
 */
const SCHEME = 'phone-file:'

/** Long enough for nearly every file to be kept before the pick is answered, and no wait that a user notices. */
const KEEP_WAIT_MS = 1000

const FOLDER = 'media'
/** A worker that was ended keeps its hold on a file for a moment. */
const DISCARD = { tries: 50, pauseMs: 100 }

/** Where a file lies in the device's private file system. */
export interface MediaPlace {
  folder: string
  name: string
}

/** Files that only this run of the page holds. */
const held = new Map<string, Blob>()
/** The addresses under which files are shown, made on demand. */
const shown = new Map<string, Promise<string>>()

export function isLocalMedia(path: string) {
  return path.startsWith(SCHEME)
}

/** The name that a local file goes by outside the app. */
export function fileName(path: string) {
  return path.slice(SCHEME.length)
}

const newPath = (format: string) => `${SCHEME}${uuid4()}.${format.replaceAll(/[^a-z\d]/g, '') || 'file'}`

/** A path for a file that a reload may forget. */
export function holdMedia(file: Blob, format: string) {
  const path = newPath(format)
  held.set(path, file)
  return path
}

/** A path for a file that is kept on the device until it is released. */
export async function keepMedia(file: Blob, format: string) {
  const path = holdMedia(file, format)
  // Without a private file system, or without room in it, the file stays readable until the page is left.
  const kept = copyToDevice(path, file).catch(() => {})
  await Promise.race([kept, new Promise((resolve) => setTimeout(resolve, KEEP_WAIT_MS))])
  return path
}

/** An empty file on the device for a worker to write; nothing where the page may keep no files. */
export async function reserveMedia(format: string) {
  const path = newPath(format)
  const place: MediaPlace = { folder: FOLDER, name: fileName(path) }
  try {
    await (await mediaFolder()).getFileHandle(place.name, { create: true })
    return { path, place }
  } catch {
    return undefined
  }
}

/** Removes a reserved file whose worker was ended. */
export async function discardMedia(path: string) {
  for (let tries = 0; tries < DISCARD.tries; tries++) {
    try {
      return await (await mediaFolder()).removeEntry(fileName(path))
    } catch {
      await new Promise((resolve) => setTimeout(resolve, DISCARD.pauseMs))
    }
  }
}

/** Removes the files that an earlier run of the page left behind, such as half an export. */
export function tidyMedia() {
  if (hasPrivateFiles()) mediaFolder().catch(() => {})
}

export async function readMedia(path: string): Promise<Blob> {
  const file = held.get(path) ?? (await keptFile(path))
  if (!file) throw new Error(phoneText('fileMissing'))
  return file
}

/** The address to show a file under; any address that isn't a local path is given back. */
export function mediaSource(path: string): Promise<string> {
  if (!isLocalMedia(path)) return Promise.resolve(path)
  let source = shown.get(path)
  if (!source) {
    source = readMedia(path).then((file) => URL.createObjectURL(file))
    source.catch(() => shown.delete(path))
    shown.set(path, source)
  }
  return source
}

/** Drops a file that nobody needs any more, together with its address. */
export async function releaseMedia(path: string) {
  const source = shown.get(path)
  held.delete(path)
  shown.delete(path)
  await source?.then(
    (address) => URL.revokeObjectURL(address),
    () => {},
  )
  if (!isLocalMedia(path) || !hasPrivateFiles()) return
  await mediaFolder()
    .then((kept) => kept.removeEntry(fileName(path)))
    .catch(() => {})
}

const hasPrivateFiles = () => 'getDirectory' in (globalThis.navigator?.storage ?? {})

async function copyToDevice(path: string, file: Blob) {
  if (!hasPrivateFiles()) return
  const folder = await mediaFolder()
  const entry = await folder.getFileHandle(fileName(path), { create: true })
  try {
    const writer = await entry.createWritable()
    await writer.write(file)
    await writer.close()
  } catch (error) {
    await folder.removeEntry(fileName(path))
    throw error
  }
  // A file released while it was being copied must not come back.
  if (!held.delete(path)) await folder.removeEntry(fileName(path))
}

async function keptFile(path: string) {
  if (!isLocalMedia(path) || !hasPrivateFiles()) return undefined
  try {
    const entry = await (await mediaFolder()).getFileHandle(fileName(path))
    const file = await entry.getFile()
    // A copy that the end of the page cut off is an empty file.
    return file.size ? file : undefined
  } catch {
    return undefined
  }
}

let folder: Promise<FileSystemDirectoryHandle> | undefined

/** The folder of kept files, tidied once before its first use. */
function mediaFolder() {
  return (folder ??= openFolder())
}

async function openFolder() {
  const root = await navigator.storage.getDirectory()
  const opened = await root.getDirectoryHandle(FOLDER, { create: true })
  await navigator.locks.request('wembix-media', { ifAvailable: true }, async (alone) => {
    if (alone) await dropForgottenFiles(opened)
  })
  // Held for as long as the page lives, so that another window never tidies away what this one has just picked.
  await new Promise<void>((resolve) => {
    void navigator.locks.request('wembix-media', { mode: 'shared' }, () => {
      resolve()
      return new Promise(() => {})
    })
  })
  return opened
}

/** Only files that a stored draft names are still needed when the app starts. */
async function dropForgottenFiles(opened: FileSystemDirectoryHandle) {
  const drafts = Object.values(localStorage).join('\n')
  for await (const name of opened.keys()) {
    if (!drafts.includes(name)) await opened.removeEntry(name)
  }
}
