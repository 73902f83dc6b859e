import type { AudioRunMeta, CueMeta, TimeRange } from '../project'

/** A row, as far as its links to the voices go. */
export interface RelationSubtitle extends CueMeta {
  id: string
  timeRange: TimeRange
  /** What the dubbing said of the row; asked when the row itself says nothing. */
  ttsResult?: CueMeta & { s3Id?: number | null }
}

/** A voice block under its key, where it plays now. */
export interface RelationAudio {
  id: string
  timeRange: TimeRange
  /** `s3Id` is its file id, `duration` its natural length in ms. */
  audioInfo: AudioRunMeta & { s3Id: number; duration?: number }
}

/** The service may send a list, a single value or nothing. */
const listOf = (field: unknown) => [field].flat().filter((value) => value != null)

function idList(field: unknown) {
  return [...new Set(listOf(field).map((id) => `${id as string | number}`.trim()))].filter(Boolean)
}

function fileIdList(field: unknown) {
  return [...new Set(listOf(field).map(Number))].filter((id) => Number.isFinite(id) && id > 0)
}

const firstFilled = <Id>(...lists: Id[][]) => lists.find((list) => list.length > 0) ?? []

function idsOf(field: 'translationUnitIds' | 'audioRunIds' | 'audioBindingIds') {
  return (subtitle: RelationSubtitle) =>
    firstFilled(idList(subtitle[field]), idList(subtitle.ttsResult?.[field]))
}

export const getSubtitleTranslationUnitIds = idsOf('translationUnitIds')
export const getSubtitleAudioRunIds = idsOf('audioRunIds')
export const getSubtitleAudioBindingIds = idsOf('audioBindingIds')

export function getSubtitleRelationAudioS3Ids(subtitle: RelationSubtitle) {
  const { relatedDestTrackS3Ids, relatedTrackS3Ids, ttsResult } = subtitle
  return firstFilled(...[relatedDestTrackS3Ids, relatedTrackS3Ids, ttsResult?.s3Id].map(fileIdList))
}

export function getSubtitleEventId({ segmentId, ttsResult, timeRange }: RelationSubtitle, position?: number) {
  const [given] = idList([segmentId, ttsResult?.subtitleEventId])
  return given ?? ['subtitle-event', ...timeRange, ...(position === undefined ? [] : [position])].join('-')
}

export function getAudioRelationSubtitleEventIds({ audioInfo }: RelationAudio) {
  return firstFilled(idList(audioInfo.relatedSegmentIds), idList(audioInfo.relatedSubtitleEventIds))
}

export const getAudioTranslationUnitIds = (audio: RelationAudio) => idList(audio.audioInfo.translationUnitIds)
export const getAudioBindingIds = (audio: RelationAudio) => idList(audio.audioInfo.bindingIds)

/** It knows no run and no binding, so only its file or its time can tie it to a row. */
export const isLegacyAudio = (audio: RelationAudio) =>
  !audio.audioInfo.audioRunId && getAudioBindingIds(audio).length === 0
