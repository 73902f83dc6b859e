import type { ByteStore } from '../ByteStore.ts'
import type { MediaFacts } from '../records.ts'

/** What the first bytes of a picture, or of a sound that the service made, say; nothing for any other file. */
export function headerFacts(bytes: ByteStore, data: number, format: string): MediaFacts {
  const head = (length: number) => bytes.slice(data, 0, length)
  try {
    if (format === 'wav') return { codec: 'pcm', sampleRate: head(44).readUInt32LE(24) }
    if (format === 'png') return probePng(head(24))
    if (format === 'webp') return probeWebp(head(30))
    if (format === 'jpg' || format === 'jpeg') return probeJpeg(head(262_144))
  } catch {
    // A broken file is stored like any other; it only has nothing to tell.
  }
  return {}
}

function probePng(header: Buffer): MediaFacts {
  return { codec: 'png', width: header.readUInt32BE(16), height: header.readUInt32BE(20) }
}

function probeWebp(header: Buffer): MediaFacts {
  const form = header.toString('latin1', 12, 16)
  if (form === 'VP8X') {
    return { codec: 'webp', width: header.readUIntLE(24, 3) + 1, height: header.readUIntLE(27, 3) + 1 }
  }
  if (form === 'VP8L') {
    const bits = header.readUInt32LE(21)
    return { codec: 'webp', width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 }
  }
  return { codec: 'webp', width: header.readUInt16LE(26) & 0x3fff, height: header.readUInt16LE(28) & 0x3fff }
}

function probeJpeg(bytes: Buffer): MediaFacts {
  for (let at = 2; at + 9 < bytes.length; at += 2 + bytes.readUInt16BE(at + 2)) {
    const marker = bytes.readUInt8(at + 1)
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (isFrame)
      return { codec: 'jpeg', height: bytes.readUInt16BE(at + 5), width: bytes.readUInt16BE(at + 7) }
  }
  return {}
}
