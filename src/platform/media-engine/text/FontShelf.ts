import type { CompositionText } from '../../compositionJob'
import { fontCoverage } from './fontCoverage'

interface FontFile {
  family: string
  weight: number
  path: string
}

/** The CSS list of families that a text is drawn with. */
export type FamiliesOf = (text: CompositionText) => string

const MANIFEST = '/static/editor-fonts/manifest.json'
const FETCH_TIMEOUT_MS = 120_000
/** No packaged font is fetched for these: emoji come from the phone. */
const UNPACKAGED = /[\s\p{C}\p{Extended_Pictographic}\p{Emoji_Modifier}\p{RI}\p{Variation_Selector}]/u
const KEYWORD = /^(serif|sans-serif|monospace|cursive|system-ui|-apple-system)$/

const choiceOf = ({ fontPath, fontName, fontWeight }: CompositionText) =>
  `${fontPath} ${fontWeight} ${fontName}`
const namesOf = (stack: string) => stack.split(',').map((name) => name.replaceAll(/["'\\]/g, '').trim())
// Under a name of its own, a file is never confused with a font of the phone or with another weight.
const faceName = ({ family, weight }: FontFile) => `Packaged ${family} ${weight}`

/** The packaged fonts of a worker; each file is fetched when a text first needs it. */
export class FontShelf {
  #files?: FontFile[]
  readonly #coverage = new Map<string, (code: number) => boolean>()

  /** Loads what the texts need, or fails with "EDITOR_FONT_UNAVAILABLE". */
  async prepare(texts: CompositionText[]): Promise<FamiliesOf> {
    const choices = new Map<string, { text: CompositionText; letters: Set<string> }>()
    for (const text of texts) {
      const choice = choices.get(choiceOf(text)) ?? { text, letters: new Set<string>() }
      choices.set(choiceOf(text), choice)
      for (const letter of text.text) choice.letters.add(letter)
    }
    const families = new Map<string, string>()
    for (const [key, { text, letters }] of choices) {
      const faces = await this.#facesFor(text, [...letters]).catch(() => {
        throw new Error('EDITOR_FONT_UNAVAILABLE')
      })
      const names = [...faces, ...namesOf(text.fontName).filter(Boolean), 'sans-serif']
      families.set(key, names.map((name) => (KEYWORD.test(name) ? name : `"${name}"`)).join(', '))
    }
    return (text) => families.get(choiceOf(text))!
  }

  /** The text's own file, and after it those of its stack for as long as letters are missing. */
  async #facesFor({ fontPath, fontName, fontWeight }: CompositionText, letters: string[]) {
    if (!fontPath) return []
    const files = (this.#files ??= (await (await get(MANIFEST)).json()) as FontFile[])
    const own = files.find(({ path }) => path === fontPath)
    if (!own) throw new Error(`${fontPath} is not packaged`)
    const weight = fontWeight === 'bold' ? 700 : 400
    const others = namesOf(fontName).flatMap((name) => {
      const family = files.filter((file) => file.family === name && name !== own.family)
      return family.find((file) => file.weight === weight) ?? family[0] ?? []
    })
    const faces: string[] = []
    let missing = letters.filter((letter) => !UNPACKAGED.test(letter))
    for (const file of new Set([own, ...others])) {
      const has = this.#coverage.get(file.path) ?? (await this.#load(file))
      faces.push(faceName(file))
      missing = missing.filter((letter) => !has(letter.codePointAt(0)!))
      if (!missing.length) break
    }
    return faces
  }

  async #load(file: FontFile) {
    // A missing file may be answered with a page; that fails to unpack.
    const unpacked = (await get(file.path)).body!.pipeThrough(new DecompressionStream('deflate'))
    const bytes = await new Response(unpacked).arrayBuffer()
    const coverage = fontCoverage(bytes)
    const face = await new FontFace(faceName(file), bytes, { weight: String(file.weight) }).load()
    const { fonts } = self as unknown as FontFaceSource
    fonts.add(face)
    this.#coverage.set(file.path, coverage)
    return coverage
  }
}

const get = (path: string) => fetch(path, { signal: AbortSignal.timeout(FETCH_TIMEOUT_MS) })
