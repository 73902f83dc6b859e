import { encode } from 'uqr'

const MODULE_PIXELS = 4
const QUIET_MODULES = 4
const BLOCK_BYTES = 65_535
const ADLER_BASE = 65_521
const PNG_SIGNATURE = [137, 80, 78, 71, 13, 10, 26, 10]
/** Eight bits of grey a pixel, not interlaced. */
const GREY_FORMAT = [8, 0, 0, 0, 0]

/** The QR code of a text as a picture that needs no file. */
export function qrPngDataUrl(text: string) {
  const { data: modules } = encode(text, { ecc: 'M', border: 0 })
  const side = MODULE_PIXELS * (modules.length + 2 * QUIET_MODULES)
  const png = [
    ...PNG_SIGNATURE,
    ...pngChunk('IHDR', [...u32be(side), ...u32be(side), ...GREY_FORMAT]),
    ...pngChunk('IDAT', zlibStream(scanlines(modules, side))),
    ...pngChunk('IEND', []),
  ]
  return `data:image/png;base64,${btoa(png.map((byte) => String.fromCharCode(byte)).join(''))}`
}

const moduleAt = (pixel: number) => Math.floor(pixel / MODULE_PIXELS) - QUIET_MODULES

/** Each line begins with a 0, which stands for "no filter". */
function scanlines(modules: boolean[][], side: number) {
  const bytes: number[] = []
  for (let y = 0; y < side; y++) {
    bytes.push(0)
    for (let x = 0; x < side; x++) bytes.push(modules[moduleAt(y)]?.[moduleAt(x)] ? 0 : 255)
  }
  return bytes
}

/** The bytes as they are, in stored blocks: the picture is small and never leaves the phone. */
function zlibStream(bytes: number[]) {
  const parts = [[0x78, 0x01]]
  for (let start = 0; start < bytes.length; start += BLOCK_BYTES) {
    const block = bytes.slice(start, start + BLOCK_BYTES)
    const isLast = start + BLOCK_BYTES >= bytes.length
    parts.push([Number(isLast), ...u16le(block.length), ...u16le(0xffff - block.length)], block)
  }
  return [...parts.flat(), ...u32be(adler32(bytes))]
}

function pngChunk(type: string, data: number[]) {
  const body = [...new TextEncoder().encode(type), ...data]
  return [...u32be(data.length), ...body, ...u32be(crc32(body))]
}

const u16le = (value: number) => [value & 0xff, value >>> 8]
const u32be = (value: number) => [24, 16, 8, 0].map((shift) => (value >>> shift) & 0xff)

function adler32(bytes: number[]) {
  let low = 1
  let high = 0
  for (const byte of bytes) {
    low = (low + byte) % ADLER_BASE
    high = (high + low) % ADLER_BASE
  }
  return high * 65_536 + low
}

function crc32(bytes: number[]) {
  let register = 0xffffffff
  for (const byte of bytes) {
    register ^= byte
    for (let bit = 0; bit < 8; bit++) register = (register >>> 1) ^ (register & 1 ? 0xedb88320 : 0)
  }
  return ~register >>> 0
}
