import { clampValue } from '@/session/clampValue'

/** Hue in degrees; saturation, value and alpha from 0 to 1. */
export interface HsvColor {
  h: number
  s: number
  v: number
  a: number
}

type Channels = [red: number, green: number, blue: number, alpha: number]

const HEX = /^#([\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/
const FUNCTIONAL = /^rgba?\((.*)\)$/
const CHANNEL = /^(?:\d+\.?\d*|\.\d+)%?$/

/** Any colour of a style as "#rrggbbaa", its alpha multiplied by the factor. */
export function normalizeColor(color: string, alphaFactor = 1) {
  const [red, green, blue, alpha] = channelsOf(color.trim().toLowerCase())
  const bytes = [red, green, blue, alpha * alphaFactor].map((channel) =>
    Math.round(clampValue(channel, 0, 255)),
  )
  return `#${bytes.map((byte) => byte.toString(16).padStart(2, '0')).join('')}`
}

/** Each from 0 to 255. */
function channelsOf(color: string): Channels {
  if (color === 'transparent') return [0, 0, 0, 0]
  const digits = HEX.exec(color)?.[1]
  if (digits) {
    const pairs = digits.length <= 4 ? digits.replace(/./g, '$&$&') : digits
    return pairs
      .padEnd(8, 'f')
      .match(/../g)!
      .map((pair) => parseInt(pair, 16)) as Channels
  }
  const numbers = (FUNCTIONAL.exec(color)?.[1] ?? '').split(',').map((number) => number.trim())
  if (numbers.length === 3) numbers.push('1')
  if (numbers.length !== 4 || !numbers.every((number) => CHANNEL.test(number))) {
    throw new Error('EDITOR_COLOR_UNSUPPORTED')
  }
  return numbers.map((number, index) => {
    if (number.endsWith('%')) return (parseFloat(number) / 100) * 255
    return index === 3 ? Number(number) * 255 : Number(number)
  }) as Channels
}

export function hexToHsv(color: string): HsvColor {
  const [r, g, b, a] = channelsOf(normalizeColor(color)).map((byte) => byte / 255) as Channels
  const max = Math.max(r, g, b)
  const spread = max - Math.min(r, g, b)
  const sextant = () => {
    if (spread === 0) return 0
    if (max === r) return (g - b) / spread
    return max === g ? (b - r) / spread + 2 : (r - g) / spread + 4
  }
  return { h: (60 * sextant() + 360) % 360, s: max === 0 ? 0 : spread / max, v: max, a }
}

export function hsvToRgba({ h, s, v, a }: HsvColor) {
  const sextant = (((h % 360) + 360) % 360) / 60
  const value = clampValue(v, 0, 1)
  const c = value * clampValue(s, 0, 1)
  const x = c * (1 - Math.abs((sextant % 2) - 1))
  const bySextant = [
    [c, x, 0],
    [x, c, 0],
    [0, c, x],
    [0, x, c],
    [x, 0, c],
  ]
  const shares = bySextant[Math.floor(sextant)] ?? [c, 0, x]
  const channels = shares.map((share) => Math.round(255 * (share + (value - c))))
  return `rgba(${channels.join(',')},${clampValue(a, 0, 1).toFixed(3)})`
}
