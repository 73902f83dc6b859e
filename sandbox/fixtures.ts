import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const FOLDER = join(fileURLToPath(import.meta.url), '..', 'fixtures')

/** Width and height of the clips. */
const CLIP_SIZES = {
  interview: [640, 360],
  street: [640, 360],
  dunes: [640, 360],
  product: [360, 640],
  host: [360, 640],
} as const

export type ClipName = keyof typeof CLIP_SIZES

/** Short clips and pictures made for this project. Each clip has its first frame beside it, as a picture. */
export type FixtureName = `${ClipName}.${'mp4' | 'jpg'}` | 'citrus.jpg' | 'ceramics.jpg' | 'portrait.jpg'

export const fixture = (name: FixtureName) => readFileSync(join(FOLDER, name))
export const FIXTURE_SECONDS = 6

export function clipFacts(clip: ClipName) {
  const [width, height] = CLIP_SIZES[clip]
  return { codec: 'h264', width, height, sampleRate: 44_100 }
}
