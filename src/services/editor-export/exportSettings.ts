export type ExportResolution = 'source' | '1080p' | '720p' | '480p'
export type ExportProfile = 'Main' | 'High' | 'Baseline'

export interface ExportSettings {
  resolution: ExportResolution
  profile: ExportProfile
  /** One of `EXPORT_FRAME_RATES`. */
  fps: number
  /** In Mbps; 0 asks for the recommended rate. */
  bitrate: number
}

export const DEFAULT_EXPORT_SETTINGS: ExportSettings = {
  resolution: 'source',
  profile: 'Main',
  fps: 30,
  bitrate: 0,
}

export const EXPORT_FRAME_RATES = [30, 50, 60]

export interface ProfileOption {
  name: ExportProfile
  /** The H.264 codec string of RFC 6381. */
  codec: string
}

export const PROFILE_OPTIONS: ProfileOption[] = [
  { name: 'Main', codec: 'avc1.4D002a' },
  { name: 'High', codec: 'avc1.64002a' },
  { name: 'Baseline', codec: 'avc1.42002a' },
]
