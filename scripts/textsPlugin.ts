import fs from 'node:fs'
import path from 'node:path'
import type { Plugin } from 'vite'
import type { TextRows } from '../src/i18n/locale.ts'

const FOLDER = path.resolve(import.meta.dirname, '../src/i18n/texts')
const PREFIX = 'virtual:texts/'

/** Serves the texts of one language, so that the page fetches only the language it shows. */
export function texts(): Plugin {
  return {
    name: 'wembix-texts',
    resolveId: (id) => (id.startsWith(PREFIX) ? `\0${id}` : undefined),
    load(id) {
      if (!id.startsWith(`\0${PREFIX}`)) return
      const column = id.endsWith('en-US') ? 2 : 1
      const rows: TextRows = { messages: [], flat: [] }
      for (const file of fs.readdirSync(FOLDER).toSorted()) {
        this.addWatchFile(path.join(FOLDER, file))
        for (const row of JSON.parse(fs.readFileSync(path.join(FOLDER, file), 'utf8'))) {
          rows[row[0].includes('.') ? 'messages' : 'flat'].push([row[0], row[column]])
        }
      }
      return `export default JSON.parse(${JSON.stringify(JSON.stringify(rows))})`
    },
  }
}
