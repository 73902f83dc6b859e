import type { Plugin } from 'vite'

/** Fails the build of a worker whose chunks import its entry: WebKit would run the entry, and all it holds, once more. */
export function loneWorkerEntry(): Plugin {
  return {
    name: 'wembix-lone-worker-entry',
    generateBundle(_, files) {
      const chunks = Object.values(files).filter((file) => file.type === 'chunk')
      const entry = chunks.find(({ isEntry }) => isEntry)!.fileName
      const importer = chunks.find(({ imports, dynamicImports }) =>
        [...imports, ...dynamicImports].includes(entry),
      )
      if (importer) this.error(`${importer.fileName} imports the entry of its worker, ${entry}`)
    },
  }
}
