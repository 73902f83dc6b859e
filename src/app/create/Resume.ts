import type { BatchTaskStore } from '@/services/tasks/BatchTaskStore'
import { PartlyPaid } from '@/services/tasks/PaidQueue'
import type { PersonSwapStore } from '@/services/tasks/PersonSwapStore'
import type { VideoTool } from '@/services/tasks/TaskForm'
import { toolKeyForTaskType } from '@/session/catalog'
import { messageOf } from '@/session/messageOf'
import { ERASE, FACE_SWAP, SPEECH_TASKS } from '@/session/taskTypes'
import { Feature } from '../Feature'

/** Sends what is paid for, and looks up what has an unknown outcome instead of paying for it again. */
export class Resume extends Feature {
  /** An earlier submission still waits for its outcome. */
  get unfinished() {
    const { batch, flow, personSwap } = this.app.models
    return Boolean(flow.submissionUnknown || batch.pending || personSwap.pending)
  }

  /** Takes up what an earlier run or another tab has left unfinished. */
  restore() {
    const { models, quotes } = this.app
    const { batch, flow, personSwap, taskForm } = models
    flow.takeUpOpen()
    batch.restore()
    personSwap.restoreAny()
    if (personSwap.pending) taskForm.faceMode = personSwap.mode
    if (!this.unfinished) return
    // The form may show other videos or another mode by now.
    quotes.resetQuote()
    taskForm.portraitAgreed = false
  }

  /** Takes an unfinished submission up: a single one is looked up at once, the others show what can be done. */
  open = () => (this.app.models.flow.submissionUnknown ? this.resume() : this.showPending())

  /** Opens the tool of the submission, which holds the card that offers what can be done next. */
  showPending() {
    const { models, navigation, quotes, sources, state, t } = this.app
    const { batch, flow, personSwap, taskForm } = models
    const single = personSwap.pending ? FACE_SWAP : flow.recovery?.taskType
    const taskType = batch.pending?.items[0]?.params.taskType ?? single ?? ERASE
    taskForm.tool = toolKeyForTaskType(Number(taskType)) as VideoTool
    quotes.resetQuote()
    navigation.go('create')
    state.notice = t('pendingHint')
    void sources.load()
  }

  /** Finds the task of the submission in hand and shows what came of it. */
  resume = () => {
    const taskType = this.app.models.flow.recovery?.taskType ?? 0
    return SPEECH_TASKS.includes(taskType) ? this.app.speechTool.resume() : this.#resumeVideo()
  }

  #resumeVideo = () =>
    this.app.runner.runAction(async () => {
      const { models, navigation, runner, state } = this.app
      const { flow } = models
      const stayed = runner.stay()
      let failure: unknown = 'SUBMIT_UNKNOWN'
      await flow.refresh().catch((error: unknown) => (failure = error))
      if (!stayed()) return
      if (!flow.submissionUnknown) return navigation.returnHome()
      this.showPending()
      // The card says what the service does not know.
      state.notice = messageOf(failure) === 'SUBMIT_UNKNOWN' ? '' : runner.errorText(failure)
    })

  /** Gives up a submission that the service does not know, so that the tools are free again. */
  giveUp = () =>
    this.app.runner.runAction(async () => {
      const { models, navigation, quotes } = this.app
      models.flow.giveUpSubmission()
      if (models.flow.recovery?.taskId) return navigation.returnHome()
      await quotes.estimate()
    })

  /** Drops the videos of a batch or swap that the service does not know. */
  giveUpBatch = () =>
    this.app.runner.runAction(async () => {
      const { models, navigation, sources } = this.app
      const { batch, personSwap } = models
      const queue = batch.pending ? batch : personSwap
      await queue.giveUp()
      await sources.leaveOut(queue.paidVideos)
      // All of it was found, so it is shown among the works, as after any submission.
      if (queue.paidVideos.length === queue.items.length) await navigation.returnHome()
    })

  resumeBatch = () => this.pay(this.app.models.batch)

  resumePerson = () => this.pay(this.app.models.personSwap)

  /** Sends tasks, or what is left of them, and goes home. Of those that were partly paid, the form keeps the rest. */
  async pay(queue: BatchTaskStore | PersonSwapStore, send = () => queue.sendPending(), successKey = '') {
    const { models, navigation, quotes, runner, sources, state } = this.app
    const { owner } = models.flow
    if (state.submitting) return
    state.submitting = true
    await runner.runAction(async () => {
      try {
        await send()
      } catch (error) {
        if (error instanceof PartlyPaid) await sources.leaveOut(queue.paidVideos)
        // Price or balance may be what has changed.
        else if (!this.unfinished) void quotes.estimate()
        throw error
      } finally {
        state.submitting = false
      }
      if (this.unfinished || models.flow.owner !== owner) return
      // An order that another tab has begun meanwhile is no failure of this one.
      await runner.background(() => sources.startOver())
      if (state.page === 'create') await navigation.returnHome()
    }, successKey)
  }
}
