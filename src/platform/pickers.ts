import { awaitTap, toast } from './dialogs'
import { audioDuration, imageSize, inspectPickedVideo } from './inspectMedia'
import { keepMedia } from './mediaFiles'
import { fileFormat, kindOfFormat } from './mediaFormats'
import { phoneText } from './phoneTexts'
import { PHONE_CANCELLED, platformError } from './request'
import type { MediaKind, PickedFile, PickedMedia } from './types'

const ALBUM_LIMIT = 9

/** Lets the user pick files. Of a pick of any kind each file tells its kind by its format. */
export async function chooseFiles(kind: MediaKind, count: number): Promise<PickedFile[]> {
  const picked = await openFileChooser(kind, count)
  return await inOrder(picked, (file) => {
    const format = fileFormat(file)
    return pickedFile(file, { name: file.name, format, kind: kind === 'file' ? kindOfFormat(format) : kind })
  })
}

export async function chooseAlbum(kind: MediaKind, count: number): Promise<PickedFile[]> {
  const picked = await openFileChooser(kind, Math.min(count, ALBUM_LIMIT))
  return await inOrder(picked, (file, index) => {
    const format = fileFormat(file)
    return pickedFile(file, { name: `album-${index + 1}.${format}`, format, kind })
  })
}

export async function chooseVideo(): Promise<PickedMedia> {
  const [file] = await openFileChooser('video', 1)
  const format = fileFormat(file!)
  const { kind: _, ...video } = await pickedFile(file!, { name: `video.${format}`, format, kind: 'video' })
  return video
}

export async function chooseImage(): Promise<PickedMedia> {
  const [file] = await openFileChooser('image', 1)
  const format = fileFormat(file!)
  const { kind: _, ...image } = await pickedFile(file!, { name: `portrait.${format}`, format, kind: 'image' })
  return image
}

/** At least one file; a chooser that the user leaves fails with "USER_CANCELLED". */
async function openFileChooser(kind: MediaKind, count: number) {
  // A browser opens its chooser only shortly after a tap, and raises nothing when it doesn't.
  if (navigator.userActivation && !navigator.userActivation.isActive) {
    const tapped = await awaitTap({ title: phoneText('tapTitle'), button: phoneText('tapButton') })
    if (!tapped) throw platformError(PHONE_CANCELLED, '')
  }
  const files = await filesOf(kind, count)
  if (!files.length) throw platformError(PHONE_CANCELLED, '')
  if (files.length > count) toast(phoneText('firstKept', count))
  return files.slice(0, count)
}

function filesOf(kind: MediaKind, count: number) {
  const input = document.createElement('input')
  input.type = 'file'
  input.accept = kind === 'file' ? '' : `${kind}/*`
  input.multiple = count > 1
  input.hidden = true
  // Some browsers forget a chooser whose input isn't on the page.
  document.body.append(input)
  return new Promise<File[]>((resolve) => {
    const answer = () => {
      input.remove()
      resolve([...(input.files ?? [])])
    }
    input.addEventListener('change', answer)
    input.addEventListener('cancel', answer)
    input.click()
  })
}

async function inOrder<T>(files: File[], read: (file: File, index: number) => Promise<T>) {
  const results: T[] = []
  for (const [index, file] of files.entries()) results.push(await read(file, index))
  return results
}

type PickedName = Pick<PickedFile, 'name' | 'format' | 'kind'>

async function pickedFile(file: File, named: PickedName): Promise<PickedFile> {
  if (!file.size || !named.format) throw new Error('INVALID_MEDIA')
  const facts = await mediaFacts(file, named.kind)
  const path = await keepMedia(file, named.format)
  const cover = 'cover' in facts ? facts.cover : undefined
  const previewPath = named.kind === 'image' ? path : cover && (await keepMedia(cover, 'jpg'))
  const { duration, width, height } = facts
  return { path, ...named, size: file.size, duration, width, height, previewPath }
}

interface MediaFacts {
  duration: number
  width?: number
  height?: number
  cover?: Blob
}

async function mediaFacts(file: File, kind: MediaKind): Promise<MediaFacts> {
  if (kind === 'video') return await inspectPickedVideo(file)
  if (kind === 'audio') return { duration: await audioDuration(file) }
  // A picture that this browser can't draw may still be one that the service reads.
  if (kind === 'image') return { duration: 0, ...(await imageSize(file).catch(() => ({}))) }
  return { duration: 0 }
}
