import { SPEECH_TASK_TYPES } from '@/session/pendingSpeech'
import type { WorkRecord } from '@/session/records'
import type { AppController } from './AppController'
import { TOOL_CATALOG, toolKeyForTaskType } from './catalog'

const ERASE = 12

/** Looks up submissions whose outcome is unknown, instead of paying for them again. */
export class Resume {
  constructor(private readonly app: AppController) {}

  /** Finds the task of the workbench's submission and shows what came of it. */
  resume = () =>
    this.app.runner.run(async () => {
      const { models, navigation, runner, state, works } = this.app
      const { flow } = models
      const unknown = flow.submissionUnknown
      try {
        await flow.refresh()
      } catch (error) {
        if (!unknown) throw error
        this.#showPending()
        state.notice = runner.errorText(error)
        return
      }
      const speech = SPEECH_TASK_TYPES.includes(flow.recovery?.taskType ?? 0)
      if (flow.task && unknown && !speech) return navigation.returnHome()
      if (flow.task) return works.openWork(this.#work())
      navigation.go('create')
      runner.schedule()
    })

  /** Gives up a submission that the service does not know, so that the tools are free again. */
  giveUp = () =>
    this.app.runner.run(async () => {
      const { models, quotes, sources } = this.app
      await models.flow.giveUpSubmission()
      await sources.restoreVideo()
      await quotes.estimate()
    })

  /** Drops the videos of a batch or swap that the service does not know. */
  giveUpBatch = () =>
    this.app.runner.run(async () => {
      const { batch, personSwap } = this.app.models
      await (batch.pending ? batch : personSwap).giveUp()
      await this.app.quotes.estimate()
    })

  resumeBatch = () => this.#send(this.app.models.batch)

  resumePerson = () => this.#send(this.app.models.personSwap)

  #send(store: { sendPending: () => Promise<void>; pending?: unknown }) {
    return this.app.runner.run(async () => {
      await store.sendPending()
      if (!store.pending) await this.app.navigation.returnHome()
    })
  }

  /** The tool of the submission holds the card that offers what can be done next. */
  #showPending() {
    const { models, navigation, state } = this.app
    const key = toolKeyForTaskType(models.flow.recovery?.taskType ?? ERASE)
    state.selectedTool = TOOL_CATALOG.find((tool) => tool.key === key) ?? state.selectedTool
    navigation.go('create')
  }

  #work(): WorkRecord {
    const { recovery, task, video } = this.app.models.flow
    return {
      ...task!,
      assetId: recovery?.assetId ?? 0,
      assetName: video?.name ?? '',
      taskType: recovery?.taskType ?? ERASE,
    }
  }
}
