const HEADER_BYTES = 44

/** Samples from -1 to 1 as a mono 16-bit WAV file. */
export function encodeWav(samples: Float32Array, sampleRate: number) {
  const view = new DataView(new ArrayBuffer(HEADER_BYTES + samples.length * 2))
  const writeText = (offset: number, text: string) =>
    new Uint8Array(view.buffer, offset).set(new TextEncoder().encode(text))
  writeText(0, 'RIFF')
  view.setUint32(4, view.byteLength - 8, true)
  writeText(8, 'WAVEfmt ')
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, 1, true)
  view.setUint32(24, sampleRate, true)
  view.setUint32(28, sampleRate * 2, true)
  view.setUint16(32, 2, true)
  view.setUint16(34, 16, true)
  writeText(36, 'data')
  view.setUint32(40, samples.length * 2, true)
  samples.forEach((sample, index) => {
    const level = Math.max(-1, Math.min(1, sample))
    view.setInt16(HEADER_BYTES + index * 2, Math.round(level * 32_767), true)
  })
  return new Blob([view], { type: 'audio/wav' })
}

export interface WavSamples {
  sampleRate: number
  length: number
  /** The first channel's sample, from -1 to 1. */
  at: (index: number) => number
}

const PCM = 1
const FLOAT = 3

/** How a sample is read, by encoding and bits. */
const SAMPLE_READERS: Record<string, (view: DataView, offset: number) => number> = {
  [`${PCM}:8`]: (view, offset) => (view.getUint8(offset) - 128) / 128,
  [`${PCM}:16`]: (view, offset) => view.getInt16(offset, true) / 32_768,
  [`${PCM}:24`]: (view, offset) =>
    (view.getUint16(offset, true) | (view.getInt8(offset + 2) << 16)) / 8_388_608,
  [`${PCM}:32`]: (view, offset) => view.getInt32(offset, true) / 2_147_483_648,
  [`${FLOAT}:32`]: (view, offset) => view.getFloat32(offset, true),
}

/** The samples of a WAV file; nothing when the bytes are no WAV that can be read. */
export function readWav(bytes: ArrayBuffer): WavSamples | undefined {
  const view = new DataView(bytes)
  const textAt = (offset: number) => String.fromCharCode(...new Uint8Array(bytes, offset, 4))
  if (bytes.byteLength < HEADER_BYTES || textAt(0) !== 'RIFF' || textAt(8) !== 'WAVE') return undefined

  let format: { encoding: number; channels: number; sampleRate: number; bits: number } | undefined
  let data: { start: number; length: number } | undefined
  for (let offset = 12; offset + 8 <= bytes.byteLength;) {
    const size = view.getUint32(offset + 4, true)
    const start = offset + 8
    if (start + size > bytes.byteLength) return undefined
    const id = textAt(offset)
    if (id === 'data') data = { start, length: size }
    if (id === 'fmt ' && size >= 16) {
      format = {
        encoding: view.getUint16(start, true),
        channels: view.getUint16(start + 2, true),
        sampleRate: view.getUint32(start + 4, true),
        bits: view.getUint16(start + 14, true),
      }
    }
    offset = start + size + (size % 2)
  }
  if (!format || !data?.length || !format.sampleRate || format.channels < 1 || format.channels > 8) {
    return undefined
  }
  const read = SAMPLE_READERS[`${format.encoding}:${format.bits}`]
  if (!read) return undefined
  const frame = (format.channels * format.bits) / 8
  const { start, length } = data
  return {
    sampleRate: format.sampleRate,
    length: Math.floor(length / frame),
    at: (index) => read(view, start + index * frame),
  }
}
