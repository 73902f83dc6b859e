import type { MediaKind } from './types'

const KIND_FORMATS: Partial<Record<MediaKind, string[]>> = {
  video: ['mp4', 'mov', 'm4v', 'webm'],
  audio: ['wav', 'mp3', 'flac', 'aac', 'm4a', 'ogg'],
  image: ['png', 'jpg', 'jpeg', 'webp', 'gif', 'bmp'],
}

/** Types whose second half isn't the name that the service uses for the format. */
const TYPE_FORMATS: Record<string, string> = {
  'video/quicktime': 'mov',
  'video/x-m4v': 'm4v',
  'audio/mpeg': 'mp3',
  'audio/mp4': 'm4a',
  'audio/x-m4a': 'm4a',
  'audio/x-wav': 'wav',
  'audio/vnd.wave': 'wav',
  'audio/x-flac': 'flac',
}

/** What kind of file a format belongs to. */
export function kindOfFormat(format: string): MediaKind {
  const kinds = Object.keys(KIND_FORMATS) as MediaKind[]
  return kinds.find((kind) => KIND_FORMATS[kind]!.includes(format)) ?? 'file'
}

/** The format of a picked file: a known one by its extension or its type, else what its name says. */
export function fileFormat({ name, type }: Pick<File, 'name' | 'type'>) {
  const extension = name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : ''
  const told = TYPE_FORMATS[type] ?? type.replace(/^(video|audio|image)\//, '')
  const known = [extension, told].find((format) => kindOfFormat(format) !== 'file')
  return known ?? (extension || told || name.toLowerCase())
}
