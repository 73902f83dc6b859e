import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const FOLDER = join(fileURLToPath(import.meta.url), '..', 'fixtures')

/** Short clips and pictures made for this project. Each clip has its first frame beside it, as a picture. */
export type FixtureName =
  | `${'interview' | 'street' | 'dunes' | 'product' | 'host'}.${'mp4' | 'jpg'}`
  | 'citrus.jpg'
  | 'ceramics.jpg'
  | 'portrait.jpg'

export const fixture = (name: FixtureName) => readFileSync(join(FOLDER, name))
export const FIXTURE_SECONDS = 6
