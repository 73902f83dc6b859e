import type { GenerationRecord } from '@/services/generation/records'
import { isRunning } from '@/session/isRunning'
import { IMAGE_GENERATION, VIDEO_GENERATION } from '@/session/taskTypes'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

/** The tools that generate images and videos, which share one page. */
export class Generation extends Feature {
  readonly page: PageRules = {
    title: () =>
      this.#store.kind === 'image' ? this.app.message('imageGeneration.title') : this.app.t('generate'),
    fullHeight: () => true,
    signedIn: () => this.#store.load(),
    shown: (late) => late && this.#store.generated.renew(this.#store.kind),
    poll: {
      delay: 5000,
      due: () => this.#store.history.some(isRunning),
      tick: () => this.#store.generated.follow(this.#store.kind),
    },
    openTool: ({ key }) => {
      // A form that uploads or sends stays as it is, and each of its tiles leads back to it.
      if (!this.#working) this.#store.switchKind(key === 'image' ? 'image' : 'video')
      this.app.navigation.go('generation')
    },
    useAssets: (assets) => {
      const store = this.#store
      if (this.#working) throw new Error('BUSY')
      const mixed = assets.length > 1 || assets.some(({ kind }) => kind !== 'image')
      store.setMode(1)
      store.referenceMode = mixed ? 'omni' : 'first_last'
      store.addReferences(assets, mixed && store.kind === 'video' ? 'references' : 'first')
    },
  }

  get #store() {
    return this.app.models.generation
  }

  get #working() {
    const { busy, choices, media } = this.#store
    return busy || choices.waiting || media.locked
  }

  saveGenerationImage = (url: string, name: string) =>
    this.app.runner.runAction(
      () => this.app.works.save({ taskType: IMAGE_GENERATION }, { url, name }),
      'saved',
    )

  saveGenerationVideo = ({ taskId }: GenerationRecord) =>
    this.app.runner.runAction(async () => {
      const result = await this.app.models.library.result(taskId)
      await this.app.works.save({ taskType: VIDEO_GENERATION }, result)
    }, 'saved')
}
