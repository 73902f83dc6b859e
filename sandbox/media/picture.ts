/*
 * Paints a landscape pixel by pixel and packs it as a PNG without an image library. The SHA-256 of
 * the text supplies each choice that looks random, so nothing depends on a clock or a random
 * source. The pixels go into one buffer in the raw layout that PNG compresses, a filter byte and
 * then three bytes per pixel for each row, and encodePng relies on exactly that layout.
 */
import { createHash } from 'node:crypto'
import { crc32, deflateSync } from 'node:zlib'

type Colour = [number, number, number]

/** Sky above, sky below, sun, and the hills from far to near. */
const PALETTES: { words: RegExp; colours: Colour[] }[] = [
  {
    words: /night|moon|star|夜|月|星/i,
    colours: [
      [16, 24, 56],
      [66, 72, 128],
      [240, 236, 214],
      [44, 52, 98],
      [28, 34, 70],
      [14, 18, 40],
    ],
  },
  {
    words: /sea|ocean|lake|river|beach|海|湖|江|河/i,
    colours: [
      [120, 190, 222],
      [226, 240, 236],
      [255, 244, 206],
      [86, 160, 184],
      [46, 120, 150],
      [24, 82, 112],
    ],
  },
  {
    words: /forest|tree|garden|green|森|树|园|绿/i,
    colours: [
      [176, 212, 196],
      [240, 244, 222],
      [255, 238, 184],
      [128, 172, 132],
      [74, 124, 92],
      [38, 80, 62],
    ],
  },
  {
    words: /./,
    colours: [
      [246, 178, 128],
      [253, 232, 204],
      [255, 250, 226],
      [214, 136, 104],
      [160, 84, 76],
      [92, 48, 62],
    ],
  },
  {
    words: /./,
    colours: [
      [164, 182, 224],
      [244, 226, 230],
      [255, 246, 222],
      [138, 140, 184],
      [94, 94, 146],
      [54, 52, 98],
    ],
  },
]

/** A landscape drawn from a text: the same text always gives the same picture. */
export function drawPicture(text: string, width: number, height: number) {
  const seed = createHash('sha256').update(text).digest()
  // Each feature reads its own byte of the hash, scaled to 0 to 1: byte 0 picks a palette, 1 to 3
  // place the sun, 4 to 18 shape the hills. Reusing an index would tie two features together.
  const random = (index: number) => (seed[index % seed.length] ?? 0) / 255
  // The first match wins, so "night sea" gets the night colours. The last two palettes match
  // nearly any text and are therefore left to the hash.
  const named = PALETTES.slice(0, 3).find(({ words }) => words.test(text))
  const palette = named ?? PALETTES[3 + (random(0) < 0.5 ? 0 : 1)]
  const [top, horizon, sun, ...hills] = palette!.colours as [Colour, Colour, Colour, ...Colour[]]
  const sunX = width * (0.2 + 0.6 * random(1))
  const sunY = height * (0.18 + 0.24 * random(2))
  const radius = Math.min(width, height) * (0.07 + 0.06 * random(3))

  const ridges = hills.map((_, hill) =>
    Array.from({ length: width }, (__, x) => {
      const turn = (x / width) * Math.PI * 2
      const wave =
        Math.sin(turn * (1 + random(4 + hill)) + random(8 + hill) * 7) * 0.06 +
        Math.sin(turn * (3 + random(12 + hill)) + random(16 + hill) * 7) * 0.025
      // Y grows downwards: the ridges lie around 0.56, 0.69 and 0.82 of the height, far to near,
      // and the waves move each by at most 0.085.
      return height * (0.56 + hill * 0.13 + wave)
    }),
  )

  const rows = Buffer.alloc(height * (width * 3 + 1))
  let at = 0
  for (let y = 0; y < height; y++) {
    // Filter type 0: the row is stored as it is.
    rows[at++] = 0
    const sky = Math.min(1, y / (height * 0.7))
    for (let x = 0; x < width; x++) {
      // Nearer hills come later in the list, so the last ridge at or above this pixel hides the
      // others; -1 means open sky.
      const hill = ridges.findLastIndex((ridge) => y >= ridge[x]!)
      const glow = Math.hypot(x - sunX, y - sunY) / radius
      for (let channel = 0; channel < 3; channel++) {
        const air = top[channel]! + (horizon[channel]! - top[channel]!) * sky
        // Full light inside the sun, then a halo that starts at 0.4 and fades out at about 4.3
        // radii.
        const light = glow < 1 ? 1 : Math.max(0, 0.4 - (glow - 1) * 0.12)
        rows[at++] = hill >= 0 ? hills[hill]![channel]! : air + (sun[channel]! - air) * light
      }
    }
  }
  return encodePng(rows, width, height)
}

export function encodePng(rows: Buffer, width: number, height: number) {
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  // Eight bits per channel, colour type 2 (RGB without alpha), then the standard compression and
  // filtering, and no interlacing.
  header.set([8, 2, 0, 0, 0], 8)
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    pngChunk('IHDR', header),
    pngChunk('IDAT', deflateSync(rows, { level: 6 })),
    pngChunk('IEND', Buffer.alloc(0)),
  ])
}

function pngChunk(type: string, data: Buffer) {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const frame = Buffer.alloc(8)
  frame.writeUInt32BE(data.length, 0)
  // The checksum covers the type and the data, but not the length.
  frame.writeUInt32BE(crc32(body), 4)
  return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)])
}
