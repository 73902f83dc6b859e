import type { Planes } from './Planes'

/** How the planes of a picture stand for colours. */
export interface Colours {
  matrix: keyof typeof WEIGHTS
  fullRange: boolean
}

/** The shares of red and blue in brightness. */
const WEIGHTS = { bt709: [0.2126, 0.0722], smpte170m: [0.299, 0.114], bt470bg: [0.299, 0.114] } as const

export const USUAL_COLOURS: Colours = { matrix: 'bt709', fullRange: false }

export const isKnownMatrix = (matrix: string): matrix is Colours['matrix'] => matrix in WEIGHTS
export const blackOf = ({ fullRange }: Colours) => (fullRange ? 0 : 16)

/** Turns the pixels of a canvas into planes of the same size. Transparent pixels lend their neighbours no colour. */
export function toPlanes({ data, width, height }: ImageData, colours: Colours, target: Planes) {
  const [ofRed, ofBlue] = WEIGHTS[colours.matrix]
  const ofGreen = 1 - ofRed - ofBlue
  const black = blackOf(colours) + 0.5
  const [lumaRange, chromaRange] = colours.fullRange ? [1, 254 / 255] : [219 / 255, 224 / 255]
  const toBlue = chromaRange / (2 * (1 - ofBlue))
  const toRed = chromaRange / (2 * (1 - ofRed))
  const [{ bytes: lumas }, { bytes: blues }, { bytes: reds }] = target.all
  for (let y = 0, block = 0; y < height; y += 2) {
    for (let x = 0; x < width; x += 2, block++) {
      let blue = 0
      let red = 0
      let cover = 1e-6
      for (let corner = 0; corner < 4; corner++) {
        const at = (y + (corner >> 1)) * width + x + (corner & 1)
        const alpha = data[4 * at + 3]!
        if (!alpha) continue
        const r = data[4 * at]!
        const b = data[4 * at + 2]!
        const luma = ofRed * r + ofGreen * data[4 * at + 1]! + ofBlue * b
        lumas[at] = black + luma * lumaRange
        blue += (b - luma) * alpha
        red += (r - luma) * alpha
        cover += alpha
      }
      blues[block] = 128.5 + (blue / cover) * toBlue
      reds[block] = 128.5 + (red / cover) * toRed
    }
  }
}
