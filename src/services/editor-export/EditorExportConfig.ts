import { clampValue } from '../../session/clampValue'
import {
  estimateBitrateByResolution,
  getCodecCompensationFactor,
  getFpsBitrateFactor,
  getMaxBitrateByResolution,
  getMinBitrateByResolution,
  getProfileBitratePolicy,
  roundBitrate,
} from './bitrateRules'
import {
  EXPORT_FRAME_RATES,
  type ExportProfile,
  type ExportResolution,
  PROFILE_OPTIONS,
} from './exportSettings'

export interface ExportSourceParams {
  videoWidth: number
  videoHeight: number
  /** A decimal number as text, such as "29.97". */
  fps?: string
  /** In bit/s. */
  bitrate?: string | number | null
  codec_name?: string | null
}

export interface ResolutionOption {
  value: ExportResolution
  /** Empty for the source's own size. */
  label: string
  width: number
  height: number
  source?: true
}

const SHORT_EDGES = [
  ['1080p', 1080],
  ['720p', 720],
  ['480p', 480],
] as const
/** A probe that reports more Mbps than this is not believed. */
const SOURCE_RATE_LIMIT = 40
const LOG_TAG = '[services/editor-export]'

/** H.264 encoders take even sizes only. */
export function ensureEven(size = 0) {
  const whole = Math.max(2, Math.round(size))
  return whole - (whole % 2)
}

export function scaleSizeByShortEdge(width: number, height: number, shortEdge: number) {
  const scale = Math.min(1, shortEdge / Math.min(width, height))
  return { width: ensureEven(width * scale), height: ensureEven(height * scale) }
}

export function getFpsValue(text?: string) {
  const fps = Number.parseFloat(text ?? '')
  return Number.isNaN(fps) ? 30 : fps
}

/** The sizes, the frame rate and the bit rates (in Mbps) that an export of one video can have. */
export class EditorExportConfig {
  resolutionConfig = { selected: 'source' as ExportResolution, options: [] as ResolutionOption[] }
  /** `selected` is the codec text of the chosen profile. */
  profileConfig = { selected: '', options: PROFILE_OPTIONS }
  fpsConfig = { value: 30 }
  bitrateConfig = { value: 4, min: 1, max: 10, defaultValue: 4, mode: 'auto' as 'auto' | 'custom' }
  originalParams: Partial<ExportSourceParams> = {}

  configure(
    params: ExportSourceParams,
    resolution: ExportResolution = 'source',
    profile: ExportProfile = 'Main',
    fps = 30,
    bitrate = 0,
  ) {
    this.originalParams = params
    this.resolutionConfig.selected = resolution
    this.updateResolutionConfig(params)
    this.profileConfig.selected = PROFILE_OPTIONS.find(({ name }) => name === profile)?.codec ?? ''
    const allowsHighRates = profile === 'High' && getFpsValue(params.fps) > 30
    this.fpsConfig.value = allowsHighRates && EXPORT_FRAME_RATES.includes(fps) ? fps : 30
    this.bitrateConfig.mode = bitrate > 0 ? 'custom' : 'auto'
    this.bitrateConfig.value = bitrate
    this.calculateBitrateConfig(params)
  }

  updateResolutionConfig(params: ExportSourceParams) {
    const width = ensureEven(params.videoWidth)
    const height = ensureEven(params.videoHeight)
    const smaller = SHORT_EDGES.filter(([, edge]) => edge < Math.min(width, height))
    const config = this.resolutionConfig
    config.options = [
      { value: 'source', label: '', width, height, source: true },
      ...smaller.map(([value, edge]) => ({
        value,
        label: value,
        ...scaleSizeByShortEdge(width, height, edge),
      })),
    ]
    if (!config.options.some(({ value }) => value === config.selected)) config.selected = 'source'
  }

  getSelectedResolution(): ResolutionOption {
    const { options, selected } = this.resolutionConfig
    const { videoWidth: width = 0, videoHeight: height = 0 } = this.originalParams
    const option = options.find(({ value }) => value === selected) ?? options[0]
    return option ?? { value: 'source', label: '', width, height, source: true }
  }

  calculateBitrateConfig(params: ExportSourceParams) {
    const { width, height } = this.getSelectedResolution()
    const pixels = width * height
    const sourcePixels = params.videoWidth * params.videoHeight
    const fps = this.fpsConfig.value
    const profile = PROFILE_OPTIONS.find(({ codec }) => codec === this.profileConfig.selected)?.name
    const policy = getProfileBitratePolicy(profile)
    const ceiling = getMaxBitrateByResolution(pixels, fps)

    const scale = sourcePixels ? pixels / sourcePixels : 1
    const fpsFactor = getFpsBitrateFactor(getFpsValue(params.fps), fps)
    const wanted = sourceRateInH264(params) * scale * fpsFactor * policy.bitrateFactor * 1.05
    const target = clampValue(
      wanted,
      getMinBitrateByResolution(pixels, fps),
      ceiling * policy.defaultCapRatio,
    )

    const config = this.bitrateConfig
    config.min = roundBitrate(clampValue(target * policy.rangeMinRatio, 0.5, target))
    config.max = roundBitrate(
      clampValue(Math.max(target * policy.rangeMaxRatio, target + 0.8), target, ceiling),
    )
    config.defaultValue = roundBitrate(clampValue(target, config.min, config.max))
    config.value =
      config.mode === 'auto'
        ? config.defaultValue
        : roundBitrate(clampValue(config.value, config.min, config.max))
    console.log(LOG_TAG, '💰 比特率配置:', {
      默认: `${config.defaultValue} Mbps`,
      范围: `${config.min} ~ ${config.max} Mbps`,
      分辨率: `${width}x${height}`,
      方案: profile,
    })
  }
}

/** The Mbps that the source would take in H.264. */
function sourceRateInH264(params: ExportSourceParams) {
  let mbps = Number.parseInt(String(params.bitrate), 10) / 1_000_000
  if (!(mbps > 0)) {
    mbps = estimateBitrateByResolution(params.videoWidth * params.videoHeight, getFpsValue(params.fps))
    console.log(LOG_TAG, `📊 无原始比特率，根据分辨率估算: ${mbps} Mbps`)
  }
  if (mbps > SOURCE_RATE_LIMIT) {
    console.warn(
      LOG_TAG,
      `⚠️ 原始比特率异常: ${mbps.toFixed(1)} Mbps 超过安全上限 ${SOURCE_RATE_LIMIT} Mbps，已自动限制`,
    )
    mbps = SOURCE_RATE_LIMIT
  }
  const factor = getCodecCompensationFactor(params.codec_name, mbps)
  if (factor > 1) console.log(LOG_TAG, `🔄 编码格式转换补偿: ${params.codec_name} → H.264, 系数 ${factor}x`)
  return mbps * factor
}
