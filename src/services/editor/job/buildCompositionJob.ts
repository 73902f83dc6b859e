import type { CompositionJob } from '@/platform/compositionJob'
import type { EditorProject } from '../project'
import { videoFileId } from '../projectValues'
import { audioItems } from './audioItems'
import { textItems } from './textItems'
import { videoItems } from './videoItems'

/** Local paths by file id. */
export type MediaPaths = Record<string, string>

const FPS = 30

/** What the engine plays and renders. With an audition row, the voices are cut down to that row's. */
export function buildCompositionJob(
  project: EditorProject,
  paths: MediaPaths,
  auditionRow = -1,
): CompositionJob {
  const pathOf = (fileId: number) => {
    const path = fileId ? paths[fileId] : undefined
    if (!path) throw new Error('EDITOR_MEDIA_NOT_READY')
    return path
  }
  return {
    schemaVersion: 1,
    width: project.width,
    height: project.height,
    durationMs: project.duration,
    fps: FPS,
    ...videoItems(project, pathOf(videoFileId(project.task))),
    audios: audioItems(project, pathOf, auditionRow),
    overlays: textItems(project),
  }
}
