import type {
  CompositionAudio,
  CompositionJob,
  CompositionText,
  CompositionVideo,
} from '../../src/platform/compositionJob'
import fontFiles from '../../src/services/editor/fontFiles.json' with { type: 'json' }

export const CAPTION_BOX = { x: 0.1, y: 0.7, width: 0.8, height: 0.2 }

export function clip(path: string, sourceStartMs = 0, sourceEndMs = 4000, startMs = 0): CompositionVideo {
  return { path, sourceStartMs, sourceEndMs, startMs, speed: 1, fit: 'contain' }
}

export function job(videos: CompositionVideo[], rest: Partial<CompositionJob> = {}): CompositionJob {
  const picture = { width: 640, height: 360, fps: 30 }
  return { schemaVersion: 1, ...picture, durationMs: 4000, videos, audios: [], overlays: [], ...rest }
}

export function voice(path: string, startMs: number, rest: Partial<CompositionAudio> = {}): CompositionAudio {
  const level = { volume: 1, fadeInMs: 0, fadeOutMs: 0 }
  return { kind: 'voice', path, sourceStartMs: 0, sourceEndMs: 1000, startMs, speed: 1, ...level, ...rest }
}

/** The fields that choose the first of some packaged families. */
export function font(...families: string[]) {
  const fontPath = fontFiles.find(({ family }) => family === families[0])!.path
  return { fontPath, fontName: `${families.map((family) => `"${family}"`).join(', ')}, sans-serif` }
}

export function caption(text: string, rest: Partial<CompositionText> = {}): CompositionText {
  return {
    text,
    ...font('Noto Sans'),
    startMs: 1000,
    endMs: 2000,
    frame: CAPTION_BOX,
    fontSize: 30,
    fontWeight: 'normal',
    italic: false,
    underline: false,
    color: '#ffffffff',
    alignment: 'center',
    verticalAlign: 'center',
    lineHeight: 1.3,
    strokeColor: '#000000ff',
    strokeWidth: 7,
    backgroundColor: '#00000000',
    backgroundRadius: 0,
    shadowColor: '#00000000',
    shadowBlur: 0,
    shadowX: 0,
    shadowY: 3,
    paddingX: 20,
    paddingY: 10,
    rotation: 0,
    ...rest,
  }
}
