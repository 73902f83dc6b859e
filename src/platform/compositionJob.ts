/** Everything the media engine needs to play and render a project. It crosses the bridge as JSON text. */
export interface CompositionJob {
  schemaVersion: 1
  /** Pixels of the picture. */
  width: number
  height: number
  durationMs: number
  fps: number
  /** Later ones lie above earlier ones; where none covers a time the picture is black. */
  videos: CompositionVideo[]
  /** The whole sound. Only when there are none do the clips keep their own. */
  audios: CompositionAudio[]
  /** Later ones lie above earlier ones, all above the video. */
  overlays: CompositionText[]
  frozenTail?: CompositionTail
  /** Where an audition puts the preview. */
  previewStartMs?: number
  /** Bits a second; only with export settings. */
  bitrate?: number
  /** Only with export settings. */
  profile?: EncoderProfile
}

export type EncoderProfile = 'baseline' | 'main' | 'high'

/** A stretch of a local file, placed in the output. It plays for (sourceEndMs - sourceStartMs) / speed. */
export interface CompositionPiece {
  path: string
  /** Times in the file. */
  sourceStartMs: number
  sourceEndMs: number
  /** Time in the output. */
  startMs: number
  speed: number
}

export interface CompositionVideo extends CompositionPiece {
  fit: 'contain'
  /** The piece appears over what lies below it in this time. */
  fadeInMs?: number
}

export interface CompositionAudio extends CompositionPiece {
  kind: 'voice' | 'background'
  /** Linear gain, 0 to 2. */
  volume: number
  /** In output time. */
  fadeInMs: number
  fadeOutMs: number
}

/** From `startMs` to the end, the one frame of the file at `sourceMs`. */
export interface CompositionTail {
  path: string
  startMs: number
  sourceMs: number
}

/** One timed text. Lengths are pixels of the job's picture, colours "#rrggbbaa". */
export interface CompositionText {
  /** "\n" breaks lines. */
  text: string
  /** The packaged file of the stack's first packaged family. */
  fontPath: string | null
  /** Shown from `startMs` until just before `endMs`. */
  startMs: number
  endMs: number
  /** Fractions of the picture. The box anchors and wraps the text, and never cuts it. */
  frame: { x: number; y: number; width: number; height: number }
  fontSize: number
  /** A CSS list of families. */
  fontName: string
  /** "bold" or "normal". */
  fontWeight: string
  italic: boolean
  underline: boolean
  color: string
  /** "left", "center" or "right". */
  alignment: string
  /** "top", "center" or "bottom". */
  verticalAlign: string
  /** Factor of the font size. */
  lineHeight: number
  strokeColor: string
  strokeWidth: number
  backgroundColor: string
  backgroundRadius: number
  shadowColor: string
  shadowBlur: number
  shadowX: number
  shadowY: number
  paddingX: number
  paddingY: number
  /** Degrees clockwise about the box's centre. */
  rotation: number
}

/** What the preview tells of itself, as JSON text; every event carries every field. */
export interface PreviewEvent {
  /** "PREVIEW_FAILED" once a medium broke, or a code that says more; else empty. */
  error: string
  ready: boolean
  playing: boolean
  waiting: boolean
  ended: boolean
  currentMs: number
}
