import { isAudioTaskType } from '@/session/catalog'
import { Choices } from '@/session/Choices'
import { needsEditor } from '@/session/fastResult'
import { isRunning } from '@/session/isRunning'
import { Latest } from '@/session/Latest'
import type { WorkRecord } from '@/session/records'
import { IMAGE_GENERATION } from '@/session/taskTypes'
import { waitsForRoles } from '../cast/Cast'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'
import type { DetailSource } from '../state'

/** The work that the detail screen shows, and what can be done with it there. */
export class Detail extends Feature {
  readonly #latest = new Latest()
  /** The source tab whose media is on its way. */
  readonly #choices = new Choices()

  readonly page: PageRules = {
    bookmark: () => {
      const { detail, detailSource } = this.app.state
      return () => this.#show(detail!, detailSource)
    },
    // Late answers no longer count.
    leave: () => {
      this.#latest.drop()
      this.#choices.clear()
      this.app.state.detailUrl = ''
      this.app.state.detailLoading = false
    },
    poll: {
      delay: 5000,
      due: () => isRunning(this.app.state.detail),
      tick: () => this.refreshDetail(),
    },
  }

  get detailIsImage() {
    return this.app.state.detail?.taskType === IMAGE_GENERATION
  }

  get detailIsAudio() {
    return isAudioTaskType(this.app.state.detail?.taskType ?? 0)
  }

  openWork = async (work: WorkRecord) => {
    const { cast, editor } = this.app
    if (waitsForRoles(work)) return cast.openCast(work)
    if (editor.takes(work) && editor.available) return editor.openEditor(work.id)
    await this.#openDetail(work)
  }

  openTaskId = (taskId: number) => this.#withWork(taskId, this.openWork)

  /** A work that the editor can't show can still be saved from here, so this page takes the editor's place. */
  openInPlace = (taskId: number) =>
    this.#withWork(taskId, (work) => {
      this.app.navigation.back()
      return this.#openDetail(work)
    })

  refreshDetail = async () => {
    const { models, runner, state, works } = this.app
    const { library, flow } = models
    const id = state.detail?.id
    if (!id) return
    const current = this.#latest.begin()
    state.detailLoading = true
    try {
      const work = await library.work(id)
      if (!current()) return
      state.detail = { ...state.detail!, ...work }
      library.works.update(work)
      if (flow.recovery?.taskId === id) flow.task = { ...work, ...taskTexts(work) }
      const shown = state.detailUrl || this.detailIsAudio
      await Promise.all([works.loadCovers([work]), shown || this.#showMedia(current)])
      if (current()) state.detailError = ''
    } catch (error) {
      if (current()) state.detailError = this.#offersEditor(error) ? '' : runner.errorText(error)
    } finally {
      if (current()) state.detailLoading = this.#choices.waiting
      runner.schedule()
    }
  }

  /** Plays the sound of a speech work; a second tap stops it. */
  previewDetail = async () => {
    const { audition, state } = this.app
    const { detail } = state
    if (detail) await this.#act(() => audition.playWork(detail.id))
  }

  setDetailSource = async (source: DetailSource) => {
    const { state } = this.app
    if (!state.detail) return
    state.detailSource = source
    state.detailUrl = ''
    await this.#act((current) => this.#showMedia(current))
  }

  /** Cancels or repeats the speaker-role step. */
  castAction = (kind: 'cancel' | 'rescan') =>
    this.app.runner.runAction(async () => {
      const { models, navigation, state } = this.app
      if (!state.detail) return
      await models.library.api(`/task/${state.detail.id}/cast-${kind}`, 'POST')
      if (state.page !== 'detail') return
      await (kind === 'rescan' ? navigation.returnHome() : this.refreshDetail())
    })

  saveDetail = async () => {
    const { models, state, works } = this.app
    const { detail } = state
    if (!detail || state.detailLoading) return
    await this.#act(async (current) => {
      const result = await models.library.result(detail.id)
      if (!current()) return
      await works.save(detail, result)
      this.app.say(this.detailIsAudio ? 'audioShared' : 'saved')
    })
  }

  #show(work: WorkRecord, source: DetailSource) {
    const { state } = this.app
    state.detail = work
    state.detailSource = source
    state.detailError = ''
    state.detailEdited = false
    state.detailUrl = ''
    return this.refreshDetail()
  }

  #withWork(taskId: number, open: (work: WorkRecord) => Promise<unknown>) {
    return this.app.runner.runAction(async () => {
      const { models, state } = this.app
      const { page } = state
      const work = await models.library.work(taskId)
      if (state.page === page) await open(work)
    })
  }

  #openDetail(work: WorkRecord) {
    this.app.navigation.go('detail')
    return this.#show(work, 'result')
  }

  /** Runs an action on the work shown, whose buttons wait meanwhile. */
  async #act(action: (current: () => boolean) => Promise<void>) {
    const { runner, state } = this.app
    const current = this.#latest.follow()
    state.detailLoading = true
    await runner.runAction(async () => {
      try {
        await action(current)
      } catch (error) {
        if (!current() || !this.#offersEditor(error)) throw error
      }
    })
    if (current()) state.detailLoading = this.#choices.waiting
  }

  /** Another try at an edited work's result would not help, so the page offers the editor instead. */
  #offersEditor(error: unknown) {
    const { editor, state } = this.app
    const offers = needsEditor(error) && editor.takes(state.detail!)
    state.detailEdited ||= offers
    return offers
  }

  /** Loads the address of the chosen media. What becomes of an earlier choice no longer shows. */
  async #showMedia(current: () => boolean) {
    const { state } = this.app
    const { detail, detailSource } = state
    const url = await this.#choices.fetch('media', () => this.#mediaAddress(detail!, detailSource))
    if (current() && url !== undefined) state.detailUrl = url
  }

  /** The address of the result or of the video it was made from; empty when there is none. */
  async #mediaAddress({ id, status, originalFileS3Id }: WorkRecord, source: DetailSource) {
    const { library } = this.app.models
    if (source === 'result') return status === 1 ? (await library.result(id)).url : ''
    if (!originalFileS3Id) return ''
    return (await library.mediaUrls([originalFileS3Id]))[String(originalFileS3Id)] ?? ''
  }
}

/** The task in hand keeps plain values where the work has none. */
function taskTexts({ progress, errorMessage }: WorkRecord) {
  return { progress: progress ?? undefined, errorMessage: errorMessage ?? undefined }
}
