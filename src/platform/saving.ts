import { localizedMessage, lookupText, storedLocale } from '@/i18n/texts'
import { awaitTap, chooseAction, toast, toastText } from './dialogs'
import { download } from './downloads'
import { isLocalMedia, readMedia } from './mediaFiles'
import { fileFormat, kindOfFormat } from './mediaFormats'
import { phoneText } from './phoneTexts'
import type { ExportDocument } from './types'

const AUDIO_EXTENSION_PATTERN = /\.(mp3|wav|m4a|aac|flac|ogg|opus)$/i
const NAME_LIMIT = 120

/** A save dialog that closes sooner than anyone could was never shown. */
const UNSEEN_MS = 150

/** A screen reader tells each step. */
const PERCENT_STEP = 5

/** Of downloads that begin in the same breath, WebKit keeps only the last. */
const BETWEEN_DOWNLOADS_MS = 200

/** Saves a video to the album or to a file, as the user chooses. An export took minutes: only "cancel" gives it up. */
export async function saveVideo(address: string, name: string) {
  const locale = storedLocale()
  const places = [lookupText('saveToAlbum', locale), lookupText('saveToFiles', locale)]
  const exported = isLocalMedia(address)
  const place = await chooseAction(places, name, exported)
  if (place === undefined) throw new Error('USER_CANCELLED')
  const file = await fileAt(address)
  const saved = await (place === 0 ? shareFile : saveFile)(file, fileNameFor(name, 'mp4'))
  if (!saved && exported) return await saveVideo(address, name)
  if (!saved) throw new Error('USER_CANCELLED')
}

/** The pictures that are being fetched, by address: whoever asks for one again waits for the same save. */
const awaitedImages = new Map<string, Promise<void>>()

export async function saveImage(address: string, name: string) {
  const save = async () => {
    const file = await fileAt(address).finally(() => awaitedImages.delete(address))
    const format = /^image\/(\w+)/.exec(file.type)?.[1] ?? 'png'
    await saveToAlbum(file, fileNameFor(name, format))
  }
  const saving = awaitedImages.get(address) ?? save()
  awaitedImages.set(address, saving)
  await saving
}

/** Saves an audio file; false when the user left the save dialog. */
export async function exportAudio(address: string, name: string) {
  const path = address.replace(/[?#].*$/s, '')
  const extension = (AUDIO_EXTENSION_PATTERN.exec(path) ?? AUDIO_EXTENSION_PATTERN.exec(name))?.[1]
  if (!extension) throw new Error('AUDIO_EXPORT_FORMAT_UNKNOWN')
  const file = await fileAt(address)
  return await saveFile(file, audioFileName(name, extension))
}

/** Saves what the editor made; false when the user cancelled. The sheet brings the tap that a browser wants first. */
export async function saveDocuments(documents: ExportDocument[]): Promise<boolean> {
  const names = documents.map(({ name }) => name.replaceAll(UNSAFE_IN_NAMES, '_'))
  const files = await Promise.all(
    documents.map(async (document) =>
      'path' in document
        ? readMedia(document.path)
        : new Blob([document.text], { type: 'application/x-subrip' }),
    ),
  )
  const button = lookupText('saveToFiles', storedLocale())
  if (!(await awaitTap({ title: names.join(' · '), button, firm: true }))) return false
  if (files.length === 1) return (await saveFile(files[0]!, names[0]!)) || (await saveDocuments(documents))
  // A save dialog takes one file, and a tap opens only one dialog.
  for (const [index, file] of files.entries()) {
    if (index) await new Promise((resolve) => setTimeout(resolve, BETWEEN_DOWNLOADS_MS))
    downloadFile(file, names[index]!)
  }
  return true
}

function audioFileName(name: string, extension: string) {
  const bare = safeFileName(name.replace(AUDIO_EXTENSION_PATTERN, '')) || 'audio'
  return `${bare}.${extension.toLowerCase()}`
}

/** Opens a document of the service in the browser's own viewer. */
export async function openDocument(address: string) {
  const file = await download(address)
  // Whatever the address served, it is read as a document and never run as a page of ours.
  const document = new Blob([file], { type: 'application/pdf' })
  const viewer = navigator.pdfViewerEnabled && window.open(URL.createObjectURL(document))
  if (!viewer) downloadFile(document, 'document.pdf')
}

/** Tells how far a download is, as a large one takes minutes. Other messages keep their time. */
async function fileAt(address: string) {
  if (isLocalMedia(address)) return await readMedia(address)
  const loading = phoneText('downloading')
  let told = loading
  toast(told)
  return await download(address, undefined, (percent) => {
    if (toastText.value && toastText.value !== told) return
    told = `${loading} ${percent - (percent % PERCENT_STEP)}%`
    toast(told)
  }).catch((error: unknown) => {
    const shown = toastText.value
    // Whoever is on another page by now hears of it from nobody else, and would take it for saved.
    setTimeout(() => {
      if (toastText.value === shown)
        toast(localizedMessage('myProjects.detail.taskRecord.downloadFailed', storedLocale()))
    })
    throw error
  })
}

type Snapshot = () => Promise<Blob>
const snapshots = new Map<string, Snapshot>()

/** Lets a view be saved as a picture: `draw` makes its PNG. The answer ends it. */
export function registerSnapshot(elementId: string, draw: Snapshot) {
  snapshots.set(elementId, draw)
  return () => {
    if (snapshots.get(elementId) === draw) snapshots.delete(elementId)
  }
}

export async function saveView(elementId: string) {
  const draw = snapshots.get(elementId)
  if (!draw) throw new Error('SNAPSHOT_UNAVAILABLE')
  await saveToAlbum(await draw(), 'wembix.png')
}

async function saveToAlbum(file: Blob, name: string) {
  if (!(await shareFile(file, name))) throw new Error('USER_CANCELLED')
}

/** The way to a phone's album is its share sheet; elsewhere the file is downloaded. */
async function shareFile(file: Blob, name: string) {
  // A storage host often tells no type, and no album takes a file without one.
  const format = fileFormat({ name, type: '' }).replace(/^jpg$/, 'jpeg')
  const type = /^(image|video)\//.test(file.type) ? file.type : `${kindOfFormat(format)}/${format}`
  const files = [new File([file], name, { type })]
  if (!navigator.canShare?.({ files })) return downloadFile(file, name)
  // The sheet opens only shortly after a tap, and a large file takes longer to arrive.
  const button = lookupText('saveToAlbum', storedLocale())
  if (!navigator.userActivation?.isActive && !(await awaitTap({ title: name, button }))) return false
  try {
    await navigator.share({ files })
    return true
  } catch (error) {
    return isAbort(error) ? false : downloadFile(file, name)
  }
}

/** Asks where to save while the browser still allows it, which it does only shortly after a tap. */
async function saveFile(file: Blob, name: string) {
  if (!navigator.userActivation?.isActive || !window.showSaveFilePicker) return downloadFile(file, name)
  const opened = performance.now()
  let target: FileSystemFileHandle
  try {
    target = await window.showSaveFilePicker({ suggestedName: name })
  } catch (error) {
    const seen = performance.now() - opened > UNSEEN_MS
    return isAbort(error) && seen ? false : downloadFile(file, name)
  }
  try {
    await file.stream().pipeTo(await target.createWritable())
    return true
  } catch {
    // Another place may have room.
    toast(lookupText('fileSaveFailed', storedLocale()))
    return false
  }
}

function downloadFile(file: Blob, name: string) {
  const link = document.createElement('a')
  link.href = URL.createObjectURL(file)
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000)
  return true
}

const isAbort = (error: unknown) => error instanceof DOMException && error.name === 'AbortError'

/** A name that a phone knows how to open: it ends in a media format. */
function fileNameFor(name: string, format: string) {
  const safe = safeFileName(name) || 'wembix'
  return kindOfFormat(fileFormat({ name: safe, type: '' })) === 'file' ? `${safe}.${format}` : safe
}

// oxlint-disable-next-line no-control-regex -- file systems refuse control characters too
const UNSAFE_IN_NAMES = /[\\/:*?"<>|\u0000-\u001f]/g

function safeFileName(name: string) {
  return name.replaceAll(UNSAFE_IN_NAMES, '_').trim().slice(0, NAME_LIMIT)
}
