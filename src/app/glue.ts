import { toast } from '@/platform/dialogs'
import type { PickKind } from '@/platform/types'
import type { AppController } from './AppController'

const MAX_IMPORT = 99

/** Small actions that cross several features. */
export class Glue {
  constructor(private readonly app: AppController) {}

  /** A short toast with one of the shell's texts. */
  say = (key: string) => toast(this.app.t(key))

  /** Opens the library's import sheet and picks files for it. */
  importMedia = async (kind: PickKind, album = false) => {
    const { models, runner, state } = this.app
    if (!this.app.requireSignIn()) return
    state.importOpen = true
    await runner.runAction(() => models.mediaImport.choose(kind, MAX_IMPORT, album))
  }

  uploadMedia = () =>
    this.app.runner.runAction(async () => {
      const { models, works } = this.app
      await models.mediaImport.upload()
      await works.loadAssets()
      await works.loadAccount()
    })
}
