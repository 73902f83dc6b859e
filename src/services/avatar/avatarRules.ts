import type { PickedMedia } from '@/platform/types'
import { MEGABYTE } from '@/session/format'
import { parseJsonObject } from '@/session/jsonValues'
import { plainFormat } from '@/session/mediaConstraints'
import type { AssetRecord } from '@/session/records'

export const IMAGE_LIMIT = { formats: ['jpg', 'jpeg', 'png', 'webp'], megabytes: 10 }

/** Raises when a picture can't be the character. */
export function checkImage({ format, size }: { format: string; size: number }) {
  const fits = IMAGE_LIMIT.formats.includes(plainFormat(format)) && size <= IMAGE_LIMIT.megabytes * MEGABYTE
  if (!fits) throw new Error('INVALID_IMAGE')
}

/** Width by height of a ratio "W:H". */
export function aspectRatioValue(ratio: string) {
  const [width, height] = ratio.split(':')
  return Number(width) / Number(height)
}

/** Width by height of a picture; nothing when the service hasn't told its size. */
export function imageShape(image: AssetRecord | undefined) {
  const { width = 0, height = 0 } = parseJsonObject<Record<string, number>>(image?.mediaInnerParam)
  return width > 0 && height > 0 ? width / height : undefined
}

/** An image with the size at which it is shown: a phone may store it on its side, and the service tells the stored size. */
export function withShownSize(image: AssetRecord, { width, height }: Pick<PickedMedia, 'width' | 'height'>) {
  return width && height ? { ...image, mediaInnerParam: JSON.stringify({ width, height }) } : image
}

/** The ratio that is nearest to a shape; of two equally near ones the earlier. */
export function nearestRatio(ratios: string[], shape: number) {
  const distance = (ratio: string) => Math.abs(aspectRatioValue(ratio) - shape)
  return ratios.toSorted((a, b) => distance(a) - distance(b))[0]
}
