import { spawnSync } from 'node:child_process'
import { drawPicture } from './picture.ts'

const READERS: Record<string, string> = { mp4: 'mov', m4v: 'mov', mov: 'mov', webm: 'matroska' }

/** An early frame of a video, where ffmpeg is installed. */
export function frameOf(path: string, format: string) {
  const reader = READERS[format]
  if (!reader) return undefined
  // The reader is named, so that a playlist in disguise can't make it open other files.
  const input = ['-v', 'error', '-f', reader, '-ss', '0.1', '-i', path]
  const output = [
    '-frames:v',
    '1',
    '-vf',
    'scale=480:480:force_original_aspect_ratio=decrease',
    '-f',
    'mjpeg',
    '-',
  ]
  const { status, stdout } = spawnSync('ffmpeg', [...input, ...output], {
    timeout: 5000,
    maxBuffer: 4_000_000,
  })
  return status === 0 && stdout.length > 0 ? stdout : undefined
}

/** Stands for a video that no frame can be had of. */
export function drawnCover(name: string, isPortrait: boolean) {
  return isPortrait ? drawPicture(name, 180, 320) : drawPicture(name, 320, 180)
}
