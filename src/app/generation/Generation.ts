import type { GenerationRecord } from '@/services/generation/records'
import type { ToolEntry } from '@/session/catalog'
import type { AssetRecord } from '@/session/records'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

/** The tools that generate images and videos, which share one page. */
export class Generation extends Feature {
  readonly page: PageRules = {
    title: () =>
      this.#store.kind === 'image' ? this.app.message('imageGeneration.title') : this.app.t('generate'),
    fullHeight: () => true,
    signedIn: () => this.#store.load(),
    poll: {
      delay: 5000,
      due: () => this.#store.history.some(({ status }) => status === 0),
      tick: () => this.#store.loadHistory(),
    },
    openTool: (tool) => this.#open(tool),
    useAssets: (assets) => this.#use(assets),
  }

  get #store() {
    return this.app.models.generation
  }

  get #working() {
    return this.#store.busy || this.#store.media.locked
  }

  saveGenerationImage = (url: string, fileName: string) =>
    this.app.runner.runAction(() => {
      const { platform } = this.app
      if (!platform.saveImage) throw new Error('IMAGE_EXPORT_UNAVAILABLE')
      return platform.saveImage(url, fileName)
    }, 'saved')

  saveGenerationVideo = ({ taskId }: GenerationRecord) =>
    this.app.runner.runAction(async () => {
      const { url, name } = await this.app.models.library.result(taskId)
      await this.app.platform.saveVideo(url, name)
    }, 'saved')

  #open(tool: ToolEntry) {
    // A form that uploads or sends stays as it is, and each of its tiles leads back to it.
    if (!this.#working) this.#store.switchKind(tool.key === 'image' ? 'image' : 'video')
    this.app.navigation.go('generation')
  }

  #use(assets: AssetRecord[]) {
    const store = this.#store
    if (this.#working) throw new Error('BUSY')
    const mixed = assets.length > 1 || assets.some(({ kind }) => kind !== 'image')
    store.setMode(1)
    store.referenceMode = mixed ? 'omni' : 'first_last'
    return store.addReferences(assets, mixed && store.kind === 'video' ? 'references' : 'first')
  }
}
