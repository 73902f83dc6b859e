/*
 * Finds the codec, picture size and sample rate in a file's headers without decoding anything. The
 * format name, not the content, picks the parser, and the simple formats get just a leading piece
 * of the file. An MP4 is walked box by box through a read callback, so its bulky media data is
 * stepped over. A number read past the end of a buffer throws, and probeMedia turns that into
 * empty facts.
 */
import type { ByteStore } from '../ByteStore.ts'
import type { MediaFacts } from '../records.ts'

type Read = (start: number, length: number) => Buffer

interface Box {
  type: string
  start: number
  end: number
}

/** What a media file says about itself; nothing for one that can't be read. */
export function probeMedia(bytes: ByteStore, data: number, format: string): MediaFacts {
  const read: Read = (start, length) => bytes.slice(data, start, length)
  try {
    if (['mp4', 'm4v', 'mov', 'm4a'].includes(format)) return probeMp4(read, bytes.size(data))
    if (format === 'wav') return probeWav(read(0, 44))
    if (format === 'png') return probePng(read(0, 24))
    if (format === 'webp') return probeWebp(read(0, 30))
    if (format === 'jpg' || format === 'jpeg') return probeJpeg(read(0, 262_144))
  } catch {
    // A broken file is stored like any other; it only has nothing to tell.
  }
  return {}
}

function boxes(read: Read, start: number, end: number) {
  const found: Box[] = []
  // The limit of 1000 bounds the work on a broken file full of tiny boxes.
  for (let at = start; at + 8 <= end && found.length < 1000;) {
    const header = read(at, 16)
    const short = header.readUInt32BE(0)
    // A size of 1 means that the real one follows as 64 bits; 0 means that the box runs to the
    // end, so at 100 with an end of 500 it is 400.
    const size = short === 1 ? Number(header.readBigUInt64BE(8)) : short || end - at
    // A box can't be smaller than its own header, and a size of 0 here would never move on.
    if (size < 8) break
    found.push({ type: header.toString('latin1', 4, 8), start: at + (short === 1 ? 16 : 8), end: at + size })
    at += size
  }
  return found
}

function probeMp4(read: Read, size: number): MediaFacts {
  const facts: MediaFacts = {}
  // A missing parent gives an empty list, so a chain of lookups ends in undefined instead of
  // throwing.
  const inside = (parent: Box | undefined, type: string) =>
    parent ? boxes(read, parent.start, parent.end).filter((box) => box.type === type) : []
  const moov = boxes(read, 0, size).find((box) => box.type === 'moov')
  // Of several tracks of one kind, the last one's values stay.
  for (const track of inside(moov, 'trak')) {
    const media = inside(track, 'mdia')[0]
    const handler = inside(media, 'hdlr')[0]
    const samples = inside(inside(inside(media, 'minf')[0], 'stbl')[0], 'stsd')[0]
    if (!handler || !samples) continue
    const kind = read(handler.start, 12).toString('latin1', 8, 12)
    // Eight bytes of version, flags and count come before the first entry. In a sound entry the
    // rate is 16.16 fixed point at byte 32, so its upper half is the whole hertz.
    const entry = read(samples.start + 8, 36)
    if (kind === 'soun') facts.sampleRate = entry.readUInt16BE(32)
    if (kind !== 'vide') continue
    facts.codec = entry.toString('latin1', 4, 8)
    const header = inside(track, 'tkhd')[0]
    if (!header) continue
    // Width and height are the last eight bytes and the matrix the 36 before them. Counting from
    // the end fits both header versions, whose time fields differ in length.
    const fields = read(header.start, header.end - header.start)
    const [width, height] = [
      fields.readUInt32BE(fields.length - 8) >>> 16,
      fields.readUInt32BE(fields.length - 4) >>> 16,
    ]
    // A phone held upright records a turned picture: the matrix then has no first element.
    const turned = fields.readInt32BE(fields.length - 44) === 0
    Object.assign(facts, turned ? { width: height, height: width } : { width, height })
  }
  return facts
}

function probeWav(header: Buffer): MediaFacts {
  return { codec: 'pcm', sampleRate: header.readUInt32LE(24) }
}

function probePng(header: Buffer): MediaFacts {
  return { codec: 'png', width: header.readUInt32BE(16), height: header.readUInt32BE(20) }
}

function probeWebp(header: Buffer): MediaFacts {
  const form = header.toString('latin1', 12, 16)
  // This form stores each side less one in 24 bits: 319 means 320 pixels.
  if (form === 'VP8X') {
    return { codec: 'webp', width: header.readUIntLE(24, 3) + 1, height: header.readUIntLE(27, 3) + 1 }
  }
  if (form === 'VP8L') {
    // Two 14-bit sides, also less one, are packed after a signature byte.
    const bits = header.readUInt32LE(21)
    return { codec: 'webp', width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 }
  }
  // The upper two bits of each side are a scaling hint, not part of the size.
  return { codec: 'webp', width: header.readUInt16LE(26) & 0x3fff, height: header.readUInt16LE(28) & 0x3fff }
}

function probeJpeg(bytes: Buffer): MediaFacts {
  // A segment's length counts its own two bytes but not the marker's: one at 2 with length 16 is
  // followed by one at 20.
  for (let at = 2; at + 9 < bytes.length; at += 2 + bytes.readUInt16BE(at + 2)) {
    const marker = bytes.readUInt8(at + 1)
    // The three codes left out lie in the same range but don't start a frame; C4, for one, holds
    // Huffman tables.
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (isFrame)
      return { codec: 'jpeg', height: bytes.readUInt16BE(at + 5), width: bytes.readUInt16BE(at + 7) }
  }
  return {}
}
