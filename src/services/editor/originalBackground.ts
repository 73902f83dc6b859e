import { SUBTITLE_TRANSLATION } from '@/session/taskTypes'
import type { AudioBlock, AudioBlocks, WavInfo } from './project'
import { trackFileId } from './projectValues'

const MUTED_BELOW = -50

function isMuted({ backgroundMp3Volume }: WavInfo) {
  return typeof backgroundMp3Volume === 'number' && backgroundMp3Volume < MUTED_BELOW
}

const originalFileIds = (wavInfo: WavInfo) => [wavInfo.originBackgroundWavS3Id, wavInfo.backgroundMp3S3Id]

/** The blocks without the video's own background, when the task was ordered with it muted. */
export function withoutMutedOriginal(bgm: AudioBlocks, wavInfo: WavInfo): AudioBlocks {
  if (!isMuted(wavInfo)) return bgm
  const muted = originalFileIds(wavInfo).filter(Boolean).map(String)
  return Object.fromEntries(
    Object.entries(bgm).filter(([key, block]) => !muted.includes(String(trackFileId(block) || key))),
  )
}

/** The file that the video's own background can be restored from. */
export function getRestorableOriginalBgmId(task: { wavInfo?: WavInfo; taskModelType: number }) {
  const wavInfo = task.wavInfo ?? {}
  if (task.taskModelType === SUBTITLE_TRANSLATION || isMuted(wavInfo)) return undefined
  return originalFileIds(wavInfo).find((id) => Number.isFinite(id) && id! > 0)
}

/** The background from the video's start, cut at its end. */
export function restoredBackground(fileId: number, fileMs: number, durationMs: number): AudioBlock {
  const length = Math.min(durationMs, fileMs)
  return {
    bg: 0,
    eg: length,
    ttsSpeed: 1,
    renderSpeed: 1,
    ttsDuration: fileMs,
    ttsText: '',
    volume: 1,
    destTrackS3Id: fileId,
    children: [],
    startPlayingTime: 0,
    playingDuration: length,
    sourceStart: 0,
    sourceEnd: length,
  }
}
