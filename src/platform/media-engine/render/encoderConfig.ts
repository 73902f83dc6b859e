import type { CompositionJob, EncoderProfile } from '../../compositionJob'

type Wish = Pick<CompositionJob, 'width' | 'height' | 'fps' | 'bitrate' | 'profile'>

const PROFILE_CODES: Record<EncoderProfile, string> = { baseline: '42e0', main: '4d40', high: '6400' }
const PROFILES = Object.keys(PROFILE_CODES) as EncoderProfile[]
const BITS_PER_PIXEL = 0.1

/** The levels of H.264, each with the most macroblocks a frame and a second and the most megabits a second it allows. */
const LEVELS = [
  [31, 3600, 108_000, 14],
  [32, 5120, 216_000, 20],
  [40, 8192, 245_760, 20],
  [41, 8192, 245_760, 50],
  [42, 8704, 522_240, 50],
  [50, 22_080, 589_824, 135],
  [51, 36_864, 983_040, 240],
  [52, 36_864, 2_073_600, 240],
  [60, 139_264, 4_177_920, 240],
  [62, 139_264, 16_711_680, 800],
] as const

/** The encoder's settings for a job. A profile that is asked for is never replaced; without one the best is taken. */
export async function encoderConfig(wish: Wish) {
  for (const profile of wish.profile ? [wish.profile] : PROFILES.toReversed()) {
    const config = await granted(wish, profile)
    if (config) return config
  }
  throw new Error('EXPORT_CODEC_UNAVAILABLE')
}

let supported: EncoderProfile[] = []

/** What the device can encode. The encoder takes its time to say so, and is asked until it names a profile. */
export async function supportedProfiles() {
  if (supported.length) return supported
  const wish = { width: 1280, height: 720, fps: 30 }
  const configs = await Promise.all(PROFILES.map((profile) => granted(wish, profile)))
  return (supported = PROFILES.filter((_, index) => configs[index]))
}

async function granted({ width, height, fps, bitrate: asked }: Wish, profile: EncoderProfile) {
  const bitrate = Math.round(asked || width * height * fps * BITS_PER_PIXEL)
  const blocks = Math.ceil(width / 16) * Math.ceil(height / 16)
  const [level] =
    LEVELS.find(
      ([, perFrame, perSecond, megabits]) =>
        blocks <= perFrame && blocks * fps <= perSecond && bitrate <= megabits * 1e6,
    ) ?? []
  if (!level || !PROFILES.includes(profile)) return undefined
  const codec = `avc1.${PROFILE_CODES[profile]}${level.toString(16)}`
  const config = { codec, width, height, bitrate, framerate: fps, bitrateMode: 'variable' } as const
  const support = await VideoEncoder.isConfigSupported(config).catch(() => undefined)
  return support?.supported ? config : undefined
}
