import type { AudioRenderMode } from '@/platform/types'
import type { EditorTask, TextSide } from '../project'

const UNNAMED = 'video'
const LONGEST_NAME = 120
const AUDIO_ENDINGS: Record<AudioRenderMode, string> = {
  fullAudio: '_audio.m4a',
  dubbingOnly: '_dubbing.m4a',
}

/** The asset's name without its extension and without what a file name may not hold. */
export function baseFileName(task: EditorTask | undefined) {
  const name = (task?.assetName ?? '').replace(/\.[^.]*$/, '').replace(/[\\/:*?"<>|]/g, '_')
  return name.slice(0, LONGEST_NAME) || UNNAMED
}

export const videoFileName = (task: EditorTask) => `${task.assetName || UNNAMED}-edited.mp4`

export const audioFileName = (task: EditorTask, mode: AudioRenderMode) =>
  baseFileName(task) + AUDIO_ENDINGS[mode]

export function subtitleFileName(task: EditorTask, side: TextSide) {
  const language = side === 'target' ? task.destLang : task.detectedLang || task.originalLang
  return `${baseFileName(task)}_${language || side}.srt`
}
