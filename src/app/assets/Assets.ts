import type { PickKind } from '@/platform/types'
import { fileSize } from '@/session/format'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

const MAX_IMPORT = 99

/** The library of assets, and the files brought into it. */
export class Assets extends Feature {
  readonly page: PageRules = {
    offersSignIn: () => true,
    // The screen loads its list itself when it opens.
    enter: (way) => {
      if (way === 'again' && this.app.models.flow.owner) void this.loadAssets()
    },
    signedIn: () => this.loadAssets(),
  }

  /** The used and the whole storage, as the import sheets tell it. */
  get storageText() {
    const { usedBytes = 0, totalBytes = 0 } = this.app.models.library.storage ?? {}
    return `${fileSize(usedBytes)} / ${fileSize(totalBytes)}`
  }

  loadAssets = async () => {
    const { collections, library } = this.app.models
    await library.assets.search()
    await collections.loadScope()
  }

  /** Opens the import sheet, without the files that have reached the library. */
  openImport = () => {
    this.app.models.mediaImport.removeDone()
    this.app.state.importOpen = true
  }

  /** Opens the library's import sheet and picks files for it. */
  importMedia = async (kind: PickKind, album = false) => {
    const { models, runner } = this.app
    if (!this.app.requireSignIn()) return
    this.openImport()
    await runner.runAction(() => models.mediaImport.choose(kind, MAX_IMPORT, album))
  }

  uploadMedia = () =>
    this.app.runner.runAction(async () => {
      await this.app.models.mediaImport.upload()
      // Whoever has closed the sheet of a cancelled upload may be looking for something else by now.
      if (this.app.state.importOpen) await this.#showUploaded()
    })

  closeImport = () => {
    const { models, runner, state } = this.app
    state.importOpen = false
    // Nobody waits for the rest of a cancelled upload, which a hanging line may keep for long.
    if (models.mediaImport.sendsQueue) void runner.background(() => this.#showUploaded())
  }

  /** The list turns to the kind that was uploaded last, without a search, unless something is ticked in it. */
  async #showUploaded() {
    const { models, works } = this.app
    const { collections, library, mediaImport } = models
    const last = mediaImport.files.findLast(({ state }) => state === 'done')
    if (last && !collections.selectedAssets.length) {
      library.assets.keyword = ''
      library.assets.filter = last.kind
    }
    await this.loadAssets()
    await works.loadAccount()
  }
}
