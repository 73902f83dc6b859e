import type { EditorProject } from './project'
import { savedSubtitleConfig } from './subtitleConfig'

/** The body of a save. It depends on the project alone, so its text tells whether anything changed. */
export function editorConfigPayload(
  project: EditorProject,
  jsonOf: (part: object) => string = JSON.stringify,
) {
  const { task, manifest } = project
  return {
    subtitleInfo: jsonOf(project.rows),
    destTrackInfo: jsonOf(project.tracks),
    bgmMapInfo: jsonOf(project.bgm),
    videoClipInfo: jsonOf(project.clips),
    srtJsonInfo: JSON.stringify(savedSubtitleConfig(project)),
    textOverlayInfo: jsonOf(project.overlays),
    compositeProgressInfo: jsonOf(project.composite),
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
