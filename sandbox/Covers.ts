import type { Files } from './Files.ts'
import { drawnCover, frameOf } from './media/cover.ts'
import type { Asset, StoredFile, User } from './records.ts'

/** The pictures that stand for media in lists. */
export class Covers {
  /** By the bytes of the video: the same clip is looked into once. */
  #pictures = new Map<number, { format: string; data: number }>()
  #covers = new Map<number, number>()

  constructor(private readonly files: Files) {}

  /** Names the picture of a clip that needs no looking into. */
  know(clip: StoredFile, picture: StoredFile) {
    if (clip.data && picture.data)
      this.#pictures.set(clip.data, { format: picture.format, data: picture.data })
  }

  /** The file that shows an asset; a sound has none. */
  of(user: User, asset: Asset) {
    if (asset.kind !== 'video') return asset.kind === 'image' ? asset.fileId : undefined
    const existing = this.#covers.get(asset.fileId)
    if (existing) return existing
    const { format, data } = this.#pictureOf(asset, this.files.get(user, asset.fileId).data ?? 0)
    const cover = this.files.share(user, `cover.${format}`, format, data).id
    this.#covers.set(asset.fileId, cover)
    return cover
  }

  #pictureOf({ name, format, media }: Asset, clip: number) {
    const existing = this.#pictures.get(clip)
    if (existing) return existing
    const { bytes } = this.files
    const path = bytes.path(clip)
    const frame = path && frameOf(path, format)
    const isPortrait = (media.height ?? 0) > (media.width ?? 0)
    const picture = frame
      ? { format: 'jpg', data: bytes.put(frame) }
      : { format: 'png', data: bytes.put(drawnCover(name, isPortrait)) }
    this.#pictures.set(clip, picture)
    return picture
  }
}
