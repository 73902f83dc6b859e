import type { CompositionJob, CompositionText, EncoderProfile } from '@/platform/compositionJob'
import { exportConfigFor } from '../../editor-export/exportConfigFor'
import { EXPORT_FRAME_RATES, PROFILE_OPTIONS, type ExportSettings } from '../../editor-export/exportSettings'
import type { EditorProject } from '../project'

const PIXEL_SIZES = [
  'fontSize',
  'strokeWidth',
  'shadowBlur',
  'shadowX',
  'shadowY',
  'backgroundRadius',
  'paddingX',
  'paddingY',
] as const

/** The job at the user's size, frame rate, bit rate and profile, with its texts scaled to match. */
export function customExportJob(
  job: CompositionJob,
  project: EditorProject,
  settings: ExportSettings,
): CompositionJob {
  const { profile, fps, bitrate } = settings
  const known = PROFILE_OPTIONS.some(({ name }) => name === profile) && EXPORT_FRAME_RATES.includes(fps)
  if (!known || !Number.isFinite(bitrate) || bitrate < 0) throw new Error('EDITOR_RANGE_INVALID')
  const config = exportConfigFor(project, settings)
  const { width, height } = config.getSelectedResolution()
  const scale = Math.min(width / job.width, height / job.height)
  return {
    ...job,
    width,
    height,
    fps: config.fpsConfig.value,
    bitrate: Math.round(1_000_000 * config.bitrateConfig.value),
    profile: profile.toLowerCase() as EncoderProfile,
    overlays: job.overlays.map((text) => scaled(text, scale)),
  }
}

function scaled(text: CompositionText, scale: number) {
  const copy = { ...text }
  for (const size of PIXEL_SIZES) copy[size] *= scale
  return copy
}
