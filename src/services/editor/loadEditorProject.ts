import { deepCopy } from '@/session/jsonValues'
import { EDITOR_TASK_TYPES } from '@/session/taskTypes'
import { projectRelations } from './audio/projectRelations'
import { takeOverMix } from './audioBlocks'
import type { ManifestV2 } from './manifest'
import { assertManifestCompatibilityProjection } from './manifestChecks'
import {
  alignUneditedManifestSubtitleRanges,
  hydrateManifestTextParts,
  projectManifestRunsToTrackInfos,
} from './manifestProjection'
import { withoutMutedOriginal } from './originalBackground'
import type {
  AudioBlocks,
  EditorProject,
  EditorTask,
  MediaProbe,
  RecognitionSegment,
  SubtitleRow,
  TextOverlay,
  VideoClip,
  WavInfo,
} from './project'
import {
  isSubtitleOnlyTask,
  parseJsonField,
  rowsById,
  taskWideVoice,
  trackFileId,
  videoFileId,
} from './projectValues'
import { loadStyle, loadSubtitleConfig } from './subtitleConfig'
import { DEFAULT_OVERLAY_STYLE } from './textStyles'

const FINISHED = 1
const SHORTEST_SUBTITLE_MS = 500

/** The editable copy of a finished task, for a video of this size in pixels. */
export function loadEditorProject(task: EditorTask, width: number, height: number): EditorProject {
  if (!EDITOR_TASK_TYPES.includes(Number(task.taskType)) || Number(task.status) !== FINISHED) {
    throw new Error('EDITOR_TASK_UNAVAILABLE')
  }
  if (!(width > 0 && height > 0 && videoFileId(task))) throw new Error('videoEditor.loadErrors.fileMissing')
  const sourceDuration = Number(task.sourceDurationMs) || 1000 * Number(task.timeSpan)
  if (!(sourceDuration > 0)) throw new Error('EDITOR_DURATION_INVALID')

  const manifest = parseJsonField<ManifestV2 | null>(task.editorManifestV2, null)
  const saved = { rows: savedRows(task), tracks: parseJsonField<AudioBlocks>(task.destTrackInfo, {}) }
  const { rows, tracks } = manifest ? projected(manifest, Number(task.id), saved) : withIds(saved)
  const clips = parseJsonField<VideoClip[]>(task.videoClipInfo, [])
  const wholeVideo = { id: 'video-0', sourceStart: 0, sourceEnd: sourceDuration, timelineStart: 0 }
  return {
    task: deepCopy(task),
    width,
    height,
    sourceDuration,
    duration: Math.max(sourceDuration, Number(task.outputDurationMs) || 0),
    rows: inVoice(rows, taskWideVoice(task)).map(withDuration),
    tracks,
    bgm: withoutMutedOriginal(parseJsonField(task.bgmMapInfo, {}), parseJsonField(task.wavInfo, {})),
    clips: clips.length > 0 ? clips : [wholeVideo],
    overlays: savedOverlays(task),
    config: loadSubtitleConfig(task.srtJsonInfo, width, height),
    composite: parseJsonField(task.compositeProgressInfo, {
      isExpand: true,
      volumeState: { background: { isMute: false }, voice: { isMute: false } },
    }),
    manifest,
    staleAudio: Boolean(task.editorManifestStaleAudio),
  }
}

/** The size of the task's video as the service measured it; not a number when it did not. */
export function reportedVideoSize(task: EditorTask) {
  const { videoWidth, videoHeight } = parseJsonField<WavInfo>(task.wavInfo, {})
  const { streams } = parseJsonField<MediaProbe>(task.mediaInnerParam, {})
  const picture = streams?.find((stream) => stream.codec_type === 'video')
  return { width: Number(videoWidth || picture?.width), height: Number(videoHeight || picture?.height) }
}

function savedRows(task: EditorTask): SubtitleRow[] {
  const rows = parseJsonField<SubtitleRow[]>(task.subtitleInfo, []).map((row) => ({
    ...row,
    originalText: row.originalText ?? '',
    targetText: row.targetText ?? '',
  }))
  if (rows.length > 0 || !isSubtitleOnlyTask(task)) return rows
  const translated = parseJsonField<RecognitionSegment[]>(task.destRtasrInfo, [])
  return parseJsonField<RecognitionSegment[]>(task.originalRtasrInfo, []).map(
    ({ bg, eg, result }, index) => ({
      bg,
      eg,
      originalText: result ?? '',
      targetText: translated[index]?.result ?? '',
    }),
  )
}

function savedOverlays({ textOverlayInfo }: EditorTask): TextOverlay[] {
  return parseJsonField<TextOverlay[]>(textOverlayInfo, []).map((overlay) => ({
    ...overlay,
    text: overlay.text ?? '',
    style: { ...overlay.style, ...loadStyle(overlay.style ?? {}, DEFAULT_OVERLAY_STYLE) },
  }))
}

function projected(manifest: ManifestV2, taskId: number, saved: Pick<EditorProject, 'rows' | 'tracks'>) {
  const rows = alignUneditedManifestSubtitleRanges(manifest, hydrateManifestTextParts(manifest, saved.rows))
  assertManifestCompatibilityProjection({ manifest, taskId, subtitles: rows, tracks: saved.tracks })
  const tracks = projectManifestRunsToTrackInfos(manifest)
  takeOverMix(tracks, saved.tracks)
  return { rows, tracks }
}

/** Rows of older projects may be told by their place, and tied to their voices by time alone. The first edit would undo both. */
function withIds({ rows, tracks }: Pick<EditorProject, 'rows' | 'tracks'>) {
  const named = [...rowsById(rows).values()]
  const graph = projectRelations({ rows: named, tracks })
  const linked = named.map((row) => {
    const files = graph.subtitleToAudioRefIds.get(row.cueId!)!.map((key) => trackFileId(tracks[key]!))
    // One voice may say several rows, and only one of them names it.
    if (files.length === 0 && row.ttsText && !row.relatedDestTrackS3Ids?.length) {
      const around = Object.values(tracks).find(({ bg, eg }) => bg <= row.bg && row.eg <= eg)
      if (around) files.push(trackFileId(around))
    }
    return files.length > 0 ? { ...row, relatedDestTrackS3Ids: files } : row
  })
  return { rows: linked, tracks }
}

/** A row without any duration would stop the preview, the export and its dubbing. */
function withDuration(row: SubtitleRow): SubtitleRow {
  return row.eg > row.bg ? row : { ...row, eg: row.bg + SHORTEST_SUBTITLE_MS }
}

/** A row that was dubbed in another voice than the task's needs dubbing again. */
function inVoice(rows: SubtitleRow[], timbre: string): SubtitleRow[] {
  if (!timbre) return rows
  return rows.map((row) =>
    row.timbre && String(row.timbre) !== timbre ? { ...row, ttsText: '', timbre } : { ...row, timbre },
  )
}
