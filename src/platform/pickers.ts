import { awaitTap, awaitWork, toast } from './dialogs'
import { audioDuration, imageSize, inspectPickedVideo } from './inspectMedia'
import { holdMedia, keepMedia } from './mediaFiles'
import { fileFormat, kindOfFormat } from './mediaFormats'
import { phoneText } from './phoneTexts'
import { PHONE_CANCELLED, platformError } from './request'
import type { MediaKind, PickedFile, PickedMedia, PickKind, PlatformAdapter, ReadingProgress } from './types'

const ALBUM_LIMIT = 9
/** The second half of a double tap finds the chooser not yet open. */
const DOUBLE_TAP_MS = 1000
/** Until a chooser has answered, a browser silently opens no other one. */
let choosing = false

export const chooseFiles: PlatformAdapter['chooseFiles'] = (kind, count, onRead) =>
  chooseToKeep(kind, count, ({ name }) => name, onRead)

export const chooseAlbum: PlatformAdapter['chooseAlbum'] = (kind, count, onRead) =>
  chooseToKeep(
    kind,
    Math.min(count, ALBUM_LIMIT),
    (file, index) => `album-${index + 1}.${fileFormat(file)}`,
    onRead,
  )

export const chooseVideo = () => chooseForNow('video', 'video')

export const chooseImage = () => chooseForNow('image', 'portrait')

type NameOf = (file: File, index: number) => string

/** Files whose upload may go on after a reload. */
async function chooseToKeep(kind: PickKind, count: number, nameOf: NameOf, onRead?: ReadingProgress) {
  const files = await openFileChooser(kind, count)
  const named = files.map((file, index) => ({ name: nameOf(file, index), kind: kindOf(file, kind) }))
  const picked: PickedFile[] = []
  for (const [index, file] of files.entries()) {
    onRead?.(named, index)
    picked.push(await pickedFile(file, kind, named[index]!.name, keepMedia))
  }
  return picked
}

/** One file that is uploaded at once or picked again: a copy of it would only fill the device. */
async function chooseForNow(kind: PickKind, name: string): Promise<PickedMedia> {
  const [file] = await openFileChooser(kind, 1)
  const { kind: _, ...media } = await pickedFile(file!, kind, `${name}.${fileFormat(file!)}`, holdMedia)
  return media
}

/** At least one file; a chooser that the user leaves fails with "USER_CANCELLED". */
async function openFileChooser(kind: PickKind, count: number) {
  // Chrome before 113 never tells that its chooser was left, and opens another one.
  const neverTells = /Chrome\/11[12]\./.test(navigator.userAgent)
  if (choosing && !neverTells) throw new Error(phoneText('stillAwaited'))
  // A browser opens its chooser only shortly after a tap.
  if (navigator.userActivation && !navigator.userActivation.isActive) {
    const tapped = await awaitTap({ title: phoneText('tapTitle'), button: phoneText('tapButton') })
    if (!tapped) throw platformError(PHONE_CANCELLED, '')
  }
  const answer = filesOf(kind, count).finally(() => (choosing = false))
  choosing = true
  const files = await Promise.race([answer, givenUp(answer)])
  if (!files.length) throw platformError(PHONE_CANCELLED, '')
  if (files.length > count) toast(phoneText('firstKept', count))
  return files.slice(0, count)
}

function filesOf(kind: PickKind, count: number) {
  const input = document.createElement('input')
  input.type = 'file'
  input.accept = kind === 'all' ? '' : `${kind}/*`
  input.multiple = count > 1
  input.hidden = true
  // Some browsers forget a chooser whose input isn't on the page.
  document.body.append(input)
  // Once a request was waited for, an iPhone ignores a click made by code.
  input.showPicker()
  return new Promise<File[]>((resolve) => {
    const answer = () => {
      input.remove()
      resolve([...(input.files ?? [])])
    }
    input.addEventListener('change', answer)
    input.addEventListener('cancel', answer)
  })
}

/**
 * Gives no files when the user waits no longer. An iPhone still converts a video after its chooser has closed, and a browser
 * inside another app may never answer. Until then a tap on the page only asks.
 */
function givenUp(answer: Promise<File[]>) {
  const opened = performance.now()
  const answered = new AbortController()
  return new Promise<File[]>((resolve) => {
    const tapped = (tap: Event) => {
      tap.preventDefault()
      tap.stopImmediatePropagation()
      if (performance.now() - opened < DOUBLE_TAP_MS) return
      answered.abort()
      void awaitWork(phoneText('awaited'), answer).then(() => resolve([]))
    }
    addEventListener('click', tapped, { signal: answered.signal, capture: true })
    void answer.finally(() => answered.abort())
  })
}

async function pickedFile(
  file: File,
  asked: PickKind,
  name: string,
  store: typeof holdMedia | typeof keepMedia,
): Promise<PickedFile> {
  const format = fileFormat(file)
  if (!file.size || !format) throw new Error('INVALID_MEDIA')
  const kind = kindOf(file, asked)
  const { cover, ...facts } = await mediaFacts(file, kind, format)
  // Whoever takes any kind of file also takes a video for its sound alone.
  if (asked === 'video' && !facts.width) throw new Error(phoneText('noPicture'))
  const path = await store(file, format)
  const previewPath = kind === 'image' ? path : cover && (await store(cover, 'jpg'))
  return { path, name, format, size: file.size, ...facts, kind, previewPath }
}

const kindOf = (file: File, asked: PickKind) => (asked === 'all' ? kindOfFormat(fileFormat(file)) : asked)

interface MediaFacts {
  duration: number
  width?: number
  height?: number
  cover?: Blob
}

async function mediaFacts(file: File, kind: MediaKind, format: string): Promise<MediaFacts> {
  if (kind === 'video') return await inspectPickedVideo(file)
  if (kind === 'audio') return { duration: await audioDuration(file) }
  if (kind !== 'image') return { duration: 0 }
  const size = await imageSize(file).catch(() => undefined)
  // Every browser draws the usual formats; a picture in another one may still be one that the service reads.
  if (!size && kindOfFormat(format) === 'image') throw new Error(phoneText('noPicture'))
  return { duration: 0, ...size }
}
