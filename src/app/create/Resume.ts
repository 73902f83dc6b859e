import type { BatchTaskStore } from '@/services/tasks/BatchTaskStore'
import { PartlyRefused } from '@/services/tasks/PaidQueue'
import type { PersonSwapStore } from '@/services/tasks/PersonSwapStore'
import type { VideoTool } from '@/services/tasks/TaskForm'
import { toolKeyForTaskType } from '@/session/catalog'
import { messageOf } from '@/session/messageOf'
import type { WorkRecord } from '@/session/records'
import { ERASE, FACE_SWAP, SPEECH_TASKS } from '@/session/taskTypes'
import { Feature } from '../Feature'

/** Looks up submissions whose outcome is unknown, instead of paying for them again. */
export class Resume extends Feature {
  /** An earlier submission still waits for its outcome. */
  get unfinished() {
    const { batch, flow, personSwap } = this.app.models
    return Boolean(flow.submissionUnknown || batch.pending || personSwap.pending)
  }

  /** Takes up what an earlier run or another tab has left unfinished. */
  restore() {
    const { models } = this.app
    models.flow.takeUpOpen()
    models.batch.restore()
    models.personSwap.restoreAny()
    if (models.personSwap.pending) models.taskForm.faceMode = models.personSwap.mode
  }

  /** Takes an unfinished submission up: a single one is looked up at once, the others show what can be done. */
  open = () => {
    if (this.app.models.flow.submissionUnknown) return this.resume()
    return this.showPending()
  }

  /** Opens the tool of the submission, which holds the card that offers what can be done next. */
  showPending() {
    const { models, navigation, state, sources, t } = this.app
    const { batch, flow, personSwap } = models
    const single = personSwap.pending ? FACE_SWAP : flow.recovery?.taskType
    const taskType = batch.pending?.items[0]?.params.taskType ?? single ?? ERASE
    models.taskForm.tool = toolKeyForTaskType(Number(taskType)) as VideoTool
    navigation.go('create')
    state.notice = t('pendingHint')
    void sources.load()
  }

  /** Finds the task of the workbench's submission and shows what came of it. */
  resume = () => {
    const taskType = this.app.models.flow.recovery?.taskType ?? 0
    return SPEECH_TASKS.includes(taskType) ? this.app.speechTool.resume() : this.#resumeVideo()
  }

  #resumeVideo = () =>
    this.app.runner.runAction(async () => {
      const { detail, models, navigation, runner, state } = this.app
      const { flow } = models
      const { page } = state
      const { owner, submissionUnknown: unknown } = flow
      const left = () => state.page !== page || flow.owner !== owner
      try {
        await flow.refresh()
      } catch (error) {
        if (left()) return
        if (!unknown) throw error
        this.showPending()
        // The card says what the service does not know.
        state.notice = messageOf(error) === 'SUBMIT_UNKNOWN' ? '' : runner.errorText(error)
        return
      }
      if (left()) return
      if (flow.task && unknown) return navigation.returnHome()
      if (flow.task) return detail.openWork(this.#work())
      navigation.go('create')
      runner.schedule()
    })

  /** Gives up a submission that the service does not know, so that the tools are free again. */
  giveUp = () =>
    this.app.runner.runAction(async () => {
      const { models, navigation, quotes, sources } = this.app
      models.flow.giveUpSubmission()
      if (models.flow.recovery?.taskId) return navigation.returnHome()
      await sources.restoreVideo()
      await quotes.estimate()
    })

  /** Drops the videos of a batch or swap that the service does not know. */
  giveUpBatch = () =>
    this.app.runner.runAction(async () => {
      const { models, quotes, sources } = this.app
      const { batch, personSwap } = models
      const queue = batch.pending ? batch : personSwap
      await queue.giveUp()
      sources.leaveOut(queue.paidVideos)
      // A swap may have been refused for its price.
      if (this.app.models.taskForm.isGenerated) await personSwap.load()
      await sources.restoreVideo()
      await quotes.estimate()
    })

  resumeBatch = () => this.#send(this.app.models.batch)

  resumePerson = () => this.#send(this.app.models.personSwap)

  /** Of a submission that was partly refused, the form keeps what was. */
  async keepRefused(queue: Pick<BatchTaskStore, 'paidVideos'>, send: () => Promise<void>) {
    try {
      await send()
    } catch (error) {
      if (error instanceof PartlyRefused) {
        this.app.sources.leaveOut(queue.paidVideos)
        await this.app.quotes.estimate()
      }
      throw error
    }
  }

  #send(store: BatchTaskStore | PersonSwapStore) {
    return this.app.runner.runAction(async () => {
      const { models, navigation, sources, state } = this.app
      const { owner } = models.flow
      await this.keepRefused(store, () => store.sendPending())
      if (store.pending || models.flow.owner !== owner) return
      sources.forgetVideos()
      if (state.page === 'create') await navigation.returnHome()
    })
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
