import type { ManifestV2 } from './manifest'
import type { TextStyle } from './textStyle'

/** A box in fractions of the video's width and height, from its top-left corner. */
export interface FrameRect {
  x: number
  y: number
  w: number
  h: number
}

/** The service writes some numbers as decimal text. */
type Numeric = number | string
/** Text as a rule, but older records hold a number; compared as text. */
type VoiceId = string | number

export type TextSide = 'original' | 'target'
/** Start and end on the timeline, in ms. */
export type TimeRange = [startMs: number, endMs: number]

/** A slice of a source or translation unit. An edit changes `text` and keeps the offsets (UTF-16 code units). */
export interface TextPart {
  id: string
  start: number
  end: number
  text: string
}

/** One timed piece of a subtitle on screen, in ms. */
export interface DisplayCue {
  bg: number
  eg: number
  lines: string[]
}

/** Who a row is, and what voices it. */
export interface CueMeta {
  cueId?: string | null
  subtitleEventId?: string | null
  /** The older id, which stands in for a missing `cueId`. */
  segmentId?: string | null
  sourceUnitIds?: string[] | null
  translationUnitIds?: string[] | null
  audioRunIds?: string[] | null
  audioBindingIds?: string[] | null
  /** Legacy: file ids of the blocks that voice the row. */
  relatedDestTrackS3Ids?: number[] | null
  relatedTrackS3Ids?: number[] | null
  /** Legacy: keys of the blocks that voice the row. */
  relatedTrackIds?: string[] | null
  /** The user set the times, so they no longer follow the voice. */
  timingUserEdited?: boolean | null
  manualCreated?: boolean | null
  timingGroupId?: string | null
  timingGroupIndex?: number | null
  timingGroupSize?: number | null
}

/** One subtitle with its two texts. Fields that the editor does not know go back to the service as they came. */
export interface SubtitleRow extends CueMeta {
  /** Start and end in whole ms. */
  bg: number
  eg: number
  originalText: string
  targetText: string
  /** The text that the row's voice was made from. */
  ttsText?: string | null
  originalParts?: TextPart[] | null
  targetParts?: TextPart[] | null
  /** The speaker's number. */
  role?: number | null
  /** The voice's id; empty for the task's voice. */
  timbre?: VoiceId | null
  timbreName?: string | null
  timbreNameEn?: string | null
  /** Legacy: file id of the row's own voice. */
  destTrackS3Id?: number | null
  /** The row came out of a split or a merge. */
  structureEdited?: boolean | null
  /** Line breaks of the target text; they count only while they spell that text. */
  displayLines?: string[] | null
  /** The older form of `displayLines`. */
  displayCues?: DisplayCue[] | null
  targetDisplayCues?: DisplayCue[] | null
  /** An empty list hides the original subtitle. */
  originalDisplayCues?: DisplayCue[] | null
}

export interface AudioRunMeta {
  audioRunId?: string | null
  bindingIds?: string[] | null
  assetSha256?: string | null
  dubUnitId?: string | null
  relatedSubtitleEventIds?: string[] | null
  translationUnitIds?: string[] | null
  /** The `cueId`s of the rows that the block voices. */
  relatedSegmentIds?: string[] | null
}

/** One audio file on the timeline. Times are ms and may carry fractions. */
export interface AudioBlock extends AudioRunMeta {
  /** The nominal span. */
  bg: number
  eg: number
  /** The audio's file id; older blocks name it in `segments`. */
  destTrackS3Id?: number | null
  segments?: { segmentS3Id?: Numeric }[] | null
  /** Where it starts on the timeline; `bg` when absent. */
  startPlayingTime?: number | null
  /** How long it occupies the timeline. */
  playingDuration?: number | null
  /** The natural length of the file. */
  ttsDuration?: number | null
  /** The part of the file that plays; all of it when absent. */
  sourceStart?: number | null
  sourceEnd?: number | null
  /** Natural length over played length. */
  renderSpeed?: number | null
  /** The rate that the voice was synthesised at. */
  ttsSpeed?: number | null
  ttsText?: string | null
  /** Gain from 0 to 2; 1 when absent. */
  volume?: number | null
  fadeInDuration?: number | null
  fadeOutDuration?: number | null
  /** The source speech that it dubs; edits never move it. */
  sourceBg?: number | null
  sourceEg?: number | null
  actualPlacementMode?: string | null
  placementPolicyVersion?: string | null
  /** The user moved it or changed its speed. */
  placementUserEdited?: boolean | null
  /** Legacy: the synthesis run that made it. */
  groupId?: string | null
  children?: unknown[] | null
}

/** Blocks by a key that stays the same for a block's life. */
export type AudioBlocks = Record<string, AudioBlock>

/** A range of the source video, shown from `timelineStart` on. All in ms. */
export interface VideoClip {
  id: string
  sourceStart: number
  sourceEnd: number
  timelineStart: number
}

export interface TextOverlay {
  id: string
  text: string
  timeRange: TimeRange
  frame: FrameRect
  /** The rotation, as the engine takes it. */
  angle: number
  /** Higher ones are drawn later. */
  z: number
  style: TextStyle
}

export interface SubtitleConfig {
  /** The translated subtitles are shown. */
  open: boolean
  /** The original subtitles are shown; only on subtitle-only tasks. */
  originalOpen: boolean
  frame: FrameRect
  originalFrame: FrameRect
  style: TextStyle
}

export type AudioKind = 'voice' | 'background'

export interface VolumePanelState {
  isExpand: boolean
  volumeState: Record<AudioKind, { isMute: boolean }>
}

/** JSON text, or the value itself. */
export type JsonField = string | object | null

/** The editor's fields of a task record. */
export interface EditorTask {
  id: Numeric
  taskType: Numeric
  /** 1 is finished. */
  status: Numeric
  /** 1 when the output is the lip-synced video. */
  needLipSync?: Numeric | null
  lipSyncVisualS3Id?: Numeric | null
  /** The processed video. */
  anFileS3Id?: Numeric | null
  originalFileS3Id?: Numeric | null
  sourceDurationMs?: Numeric | null
  /** Seconds; stands in for a missing `sourceDurationMs`. */
  timeSpan?: Numeric | null
  outputDurationMs?: Numeric | null
  subtitleInfo?: JsonField
  /** The recognised and the translated lines of a subtitle-only task, paired by position. */
  originalRtasrInfo?: JsonField
  destRtasrInfo?: JsonField
  editorManifestV2?: JsonField
  editorManifestStaleAudio?: boolean | null
  destTrackInfo?: JsonField
  bgmMapInfo?: JsonField
  videoClipInfo?: JsonField
  srtJsonInfo?: JsonField
  textOverlayInfo?: JsonField
  compositeProgressInfo?: JsonField
  /** A `WavInfo`. */
  wavInfo?: JsonField
  /** A `MediaProbe`. */
  mediaInnerParam?: JsonField
  /** The voice's id; "VOICE_CLONE" or empty when no single voice applies. */
  timbre?: VoiceId | null
  timbreName?: string | null
  timbreNameEn?: string | null
  singleSliceType?: unknown
  originalLang?: string | null
  translateOriginLang?: string | null
  destLang?: string | null
  detectedLang?: string | null
  /** The output is longer than the source, and `tailVisualMode` says what fills the rest. */
  tailExtended?: boolean | null
  tailVisualMode?: string | null
  /** Source time of the frozen frame, in ms. */
  tailFreezeFramePts?: Numeric | null
  /** The source range that a held tail repeats, in ms. */
  tailVisualSourceBgMs?: Numeric | null
  tailVisualSourceEgMs?: Numeric | null
  tailTransitionMs?: Numeric | null
  /** The service's placement revision of a legacy timeline. */
  renderTimelineRevision?: unknown
  renderTimelinePlanSha256?: unknown
  assetName?: string | null
}

export interface RecognitionSegment {
  bg: number
  eg: number
  result?: string | null
}

/** What the processing found out about the media. */
export interface WavInfo {
  videoWidth?: number | null
  videoHeight?: number | null
  /** Below -50 the original background counts as muted. */
  backgroundMp3Volume?: number | null
  backgroundMp3S3Id?: number | null
  originBackgroundWavS3Id?: number | null
}

export interface MediaStream {
  codec_type?: string | null
  codec_name?: string | null
  width?: number | null
  height?: number | null
  /** Frames a second, as "n/d". */
  avg_frame_rate?: string | null
  r_frame_rate?: string | null
  /** Bits a second. */
  bit_rate?: number | string | null
}

export interface MediaProbe {
  streams?: MediaStream[] | null
}

/** The editable copy of a task: plain data that survives a round trip through JSON. */
export interface EditorProject {
  task: EditorTask
  /** The video's size in pixels. */
  width: number
  height: number
  /** The lengths of the source video and of the output, in ms. */
  sourceDuration: number
  duration: number
  rows: SubtitleRow[]
  /** The dub. */
  tracks: AudioBlocks
  /** The background audio. */
  bgm: AudioBlocks
  clips: VideoClip[]
  overlays: TextOverlay[]
  config: SubtitleConfig
  composite: VolumePanelState
  /** The service's dubbing plan; a legacy project has none. */
  manifest: ManifestV2 | null
  /** The dub as a whole is out of date. */
  staleAudio: boolean
}

export type TimelineKind = 'subtitle' | 'video' | 'overlay' | AudioKind

/** One item of the timeline. */
export interface EditorSelectionItem {
  kind: TimelineKind
  /** A row's id, a clip's or an overlay's id, or a block's key. */
  key: string
  index?: number
}
