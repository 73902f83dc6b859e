import type { EditorProject, MediaProbe } from '../editor/project'
import { parseJsonField } from '../editor/projectValues'
import { EditorExportConfig } from './EditorExportConfig'
import type { ExportSettings } from './exportSettings'

/** What the user's settings come to for this project's video. */
export function exportConfigFor(
  project: EditorProject,
  { resolution, profile, fps, bitrate }: ExportSettings,
) {
  const probe = parseJsonField<MediaProbe | null>(project.task.mediaInnerParam, {})
  const stream = probe?.streams?.find(({ codec_type }) => codec_type === 'video')
  const source = {
    videoWidth: project.width,
    videoHeight: project.height,
    fps: String(frameRate(stream?.avg_frame_rate ?? stream?.r_frame_rate ?? '')),
    bitrate: stream?.bit_rate,
    codec_name: stream?.codec_name,
  }
  const config = new EditorExportConfig()
  config.configure(source, resolution, profile, fps, bitrate)
  return config
}

/** Reads a probe's "30000/1001". */
function frameRate(fraction: string | number) {
  const [frames = 0, seconds] = String(fraction).split('/').map(Number)
  return frames / (seconds || 1) || 30
}
