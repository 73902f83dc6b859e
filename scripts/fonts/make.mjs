// Makes the editor's fonts anew: node scripts/fonts/make.mjs. The results are committed, so nobody else has to run it.
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { deflateSync } from 'node:zlib'
import { FAMILIES, FIXED_TAGS } from './families.mjs'
import { keptCharacters, sampleCharacters } from './keptCharacters.mjs'

const TOOLS = ['subset-font@2.9.0', 'fontverter@2.0.0']
const ADDRESS = '/static/editor-fonts'
/** The entries of a font's name table that tell its licence. */
const LICENCE_NAMES = [13, 14]
const LICENCE_TEMPLATE = '@fontsource/lalezar@5.3.0'

const root = path.resolve(import.meta.dirname, '../..')
const target = path.join(root, 'public', ADDRESS)
const work = mkdtempSync(path.join(tmpdir(), 'wembix-fonts-'))
const run = (program, ...args) => execFileSync(program, args, { cwd: work, encoding: 'utf8' }).trim()
process.on('exit', () => rmSync(work, { recursive: true, force: true }))

run('npm', 'install', '--silent', '--ignore-scripts', '--prefix', work, ...TOOLS)
const tool = createRequire(path.join(work, 'tools.js'))
const subsetFont = tool('subset-font')
const { convert } = tool('fontverter')

rmSync(target, { recursive: true, force: true })
mkdirSync(path.join(target, 'samples'), { recursive: true })
const sampleText = sampleCharacters()
const files = []
const faces = []
for (const { family, weights, from, han, licenceFrom = from } of FAMILIES) {
  const slug = family.toLowerCase().replaceAll(' ', '-')
  for (const weight of weights) {
    const name = `${slug}-${weight}`
    const whole = await convert(readFileSync(fontIn(from, weight)), 'truetype')
    const font = han
      ? await subsetFont(whole, keptCharacters(han), { preserveNameIds: LICENCE_NAMES })
      : whole
    const tag = FIXED_TAGS[name] ?? createHash('sha256').update(font).digest('hex').slice(0, 12)
    const file = `${name}-${tag}.ttf.deflate`
    write(file, deflateSync(font, { level: 9 }))
    files.push({ family, weight, path: `${ADDRESS}/${file}` })

    write(
      `samples/${name}.woff2`,
      await subsetFont(font, sampleText, { targetFormat: 'woff2', noHinting: true }),
    )
    faces.push(sampleFace(family, weight, `${ADDRESS}/samples/${name}.woff2`))
    if (weight === weights[0]) write(`${slug}-LICENSE.txt`, licenceOf(licenceFrom, whole))
    console.log(file)
  }
}
const list = `${JSON.stringify(files, undefined, 2)}\n`
write('manifest.json', list)
writeFileSync(path.join(root, 'src/services/editor/fontFiles.json'), list)
const head =
  "/* Made by scripts/fonts/make.mjs: each of the editor's fonts, cut down to the style form's samples. */\n"
writeFileSync(path.join(root, 'src/style/fontSamples.css'), [head, ...faces].join('\n'))

function write(name, content) {
  writeFileSync(path.join(target, name), content)
}

/** The folder of a package, which is fetched when it is first asked for. */
function unpacked(pinned) {
  const folder = path.join(work, pinned.replaceAll(/\W/g, '-'))
  if (existsSync(folder)) return folder
  mkdirSync(folder)
  run('tar', '-xzf', run('npm', 'pack', '--silent', pinned), '-C', folder, '--strip-components=1')
  return folder
}

function fontIn(pinned, weight) {
  const folder = unpacked(pinned)
  const ending = new RegExp(`(_${weight}(Regular|Bold)\\.ttf|-thai-thai-${weight}-normal\\.woff)$`)
  return path.join(
    folder,
    readdirSync(folder, { recursive: true }).find((name) => ending.test(name)),
  )
}

/** The licence of a package's font. Where the package brings none, the font's own copyright line heads the OFL. */
function licenceOf(pinned, font) {
  const file = path.join(unpacked(pinned), pinned.startsWith('@fontsource/') ? 'LICENSE' : 'LICENSE_FONT')
  if (existsSync(file)) return readFileSync(file, 'utf8')
  return licenceOf(LICENCE_TEMPLATE).replace(/^.*/, copyrightOf(font))
}

/** Entry 0 of the name table, in the Windows form. */
function copyrightOf(font) {
  const table = font.readUInt32BE(font.indexOf('name', 12) + 8)
  const strings = table + font.readUInt16BE(table + 4)
  let record = table + 6
  while (font.readUInt16BE(record) !== 3 || font.readUInt16BE(record + 6) !== 0) record += 12
  const start = strings + font.readUInt16BE(record + 10)
  return new TextDecoder('utf-16be').decode(font.subarray(start, start + font.readUInt16BE(record + 8)))
}

function sampleFace(family, weight, address) {
  return `@font-face {
  font-family: 'Sample ${family}';
  font-weight: ${weight};
  font-display: swap;
  src: url('${address}');
}
`
}
