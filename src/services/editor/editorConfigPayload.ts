import type { EditorProject } from './project'
import { savedSubtitleConfig } from './subtitleConfig'

/** The body of a save. It depends on the project alone, so its text tells whether anything changed. */
export function editorConfigPayload(project: EditorProject) {
  const { task, manifest } = project
  return {
    subtitleInfo: JSON.stringify(project.rows),
    destTrackInfo: JSON.stringify(project.tracks),
    bgmMapInfo: JSON.stringify(project.bgm),
    videoClipInfo: JSON.stringify(project.clips),
    srtJsonInfo: JSON.stringify(savedSubtitleConfig(project)),
    textOverlayInfo: JSON.stringify(project.overlays),
    compositeProgressInfo: JSON.stringify(project.composite),
    originalLang: task.originalLang ?? '',
    translateOriginLang: task.translateOriginLang ?? '',
    destLang: task.destLang ?? '',
    timbre: task.timbre,
    singleSliceType: task.singleSliceType,
    expectedProjectRevision: manifest?.projectRevision ?? null,
    expectedManifestSha256: manifest?.manifestSha256 ?? null,
    videoWidth: project.width,
    videoHeight: project.height,
  }
}

export const payloadText = (project: EditorProject) => JSON.stringify(editorConfigPayload(project))
