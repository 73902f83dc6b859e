import { isAudioTaskType } from '@/session/catalog'
import { needsEditor } from '@/session/fastResult'
import { isRunning } from '@/session/isRunning'
import { isUserCancelled, USER_CANCELLED } from '@/session/isUserCancelled'
import type { PagedList } from '@/session/PagedList'
import { noteWrite } from '@/session/readList'
import type { AssetRecord, WorkRecord } from '@/session/records'
import { IMAGE_GENERATION } from '@/session/taskTypes'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

/** Loads the account and its works, and saves what the works made. */
export class Works extends Feature {
  readonly homePage: PageRules = {
    enter: (way) => {
      // Home shows the latest works, whatever the works screen was last narrowed to.
      this.resetScope()
      // Any other page may have started work and spent credits. A submission that goes home loads it itself.
      if (way !== 'go' && this.app.models.flow.owner) void this.loadHome()
    },
    poll: {
      delay: 10_000,
      due: () =>
        this.app.models.library.works.records.some(
          (work) => isRunning(work) || !this.#home.ended?.has(work.id),
        ),
      tick: () => this.#followWorks(),
    },
  }

  readonly page: PageRules = {
    tabBar: true,
    enter: (way) => {
      // The screen tells of a lost line itself, as it asks for its counts.
      if (way === 'back') void this.#renewWorks().catch(() => {})
    },
    shown: () => this.#renewWorks(),
  }

  /** The works that had ended when home was last read; none until then. */
  readonly #home = this.sessionState(() => ({ ended: undefined as Set<number> | undefined }))
  /** Covers that could not be fetched since the works were listed. */
  readonly #lostCovers = new Set<string>()
  /** How many loads of the list are under way. */
  #loads = 0

  /** Loads the works and the balance, and follows the works that turn out to run. */
  async loadHome() {
    await Promise.all([this.#followWorks(), this.loadAccount()])
    this.app.runner.schedule()
  }

  loadWorks = () => this.#listWorks((works) => works.search())

  moreWorks = () => this.#listWorks((works) => works.more())

  openWorks = async () => {
    if (!this.app.requireSignIn()) return
    this.resetScope()
    this.app.navigation.go('works')
    await this.loadWorks()
  }

  /** Shows the works made from one asset. */
  assetWorks = async (asset: AssetRecord) => {
    const { models, navigation, state } = this.app
    this.resetScope()
    models.library.workScope.assetId = asset.id
    models.library.workScope.projectId = asset.projectId ?? undefined
    state.workScopeName = asset.name
    navigation.go('works')
    await this.loadWorks()
  }

  loadAccount = async () => {
    const { models, runner, state } = this.app
    const { sessionRevision } = models.flow
    state.accountError = ''
    try {
      await models.library.account()
    } catch (error) {
      if (models.flow.sessionRevision === sessionRevision) state.accountError = runner.errorText(error)
    }
  }

  checkin = () => this.app.runner.runAction(() => this.app.models.library.checkin(), 'checked')

  /** Saves a listed work's result; its failure goes back to the works screen, in readable words unless that asks for them. */
  downloadWork = async (work: WorkRecord) => {
    const { models, runner } = this.app
    try {
      await this.save(work, await models.library.result(work.id))
    } catch (error) {
      throw isUserCancelled(error) || needsEditor(error) ? error : new Error(runner.errorText(error))
    }
  }

  /** Saves a result where the phone keeps such files. */
  async save({ taskType }: Pick<WorkRecord, 'taskType'>, { url, name }: { url: string; name: string }) {
    const { platform, t } = this.app
    if (isAudioTaskType(taskType)) {
      if (!platform.exportAudio) throw new Error(t('exportAudioPending'))
      if (!(await platform.exportAudio(url, name))) throw new Error(USER_CANCELLED)
    } else if (taskType === IMAGE_GENERATION) {
      if (!platform.saveImage) throw new Error('EXPORT_UNAVAILABLE')
      await platform.saveImage(url, name)
    } else {
      await platform.saveVideo(url, name)
    }
  }

  resetScope() {
    this.app.models.library.clearWorkFilters()
    this.app.state.workScopeName = ''
  }

  /** Asks only for what is missing: a new address makes the phone fetch a picture again that it shows already. */
  async loadCovers(works: Pick<WorkRecord, 'coverS3Id'>[]) {
    const { models, state } = this.app
    const ids = works.flatMap(({ coverS3Id }) => coverS3Id || []).filter((id) => !state.covers[id])
    if (ids.length) Object.assign(state.covers, await models.library.mediaUrls(ids))
  }

  /** For works that came unasked: a list that was asked for sees to its covers. Those that were lost wait for the next one. */
  async loadNewCovers() {
    if (this.#loads) return
    const { records } = this.app.models.library.works
    const fresh = records.filter(({ coverS3Id }) => !this.#lostCovers.has(String(coverS3Id)))
    await this.loadCovers(fresh).catch(() => {})
  }

  /** A picture could not be fetched. The address of a cover runs out; one that fails at once waits for the next list. */
  pictureLost = async (address: string | null) => {
    const { covers } = this.app.state
    const id = Object.keys(covers).find((key) => covers[key] === address)
    if (!id) return
    delete covers[id]
    if (this.#lostCovers.has(id)) return
    this.#lostCovers.add(id)
    await this.loadCovers([{ coverS3Id: Number(id) }]).catch(() => {})
  }

  /** What still ran when the list went out of sight may have ended. */
  #renewWorks = () => this.#listWorks((works) => works.renew(isRunning))

  /** A work that has ended may have given its credits back. */
  async #followWorks() {
    const { library } = this.app.models
    await this.loadWorks()
    if (library.works.error) return
    const ended = library.works.records.filter((work) => !isRunning(work))
    const news = ended.filter(({ id }) => this.#home.ended?.has(id) === false)
    this.#home.ended = new Set(ended.map(({ id }) => id))
    if (!news.length) return
    // No request of the app has told of a failure, and the credits may come back only later.
    if (news.some(({ status }) => status !== 1)) noteWrite(library)
    await this.loadAccount()
  }

  /** The list tells of its own failure; the covers would only repeat it. */
  async #listWorks(load: (works: PagedList<WorkRecord>) => Promise<void>) {
    const { works } = this.app.models.library
    this.#loads++
    try {
      await load(works)
      this.#lostCovers.clear()
      if (!works.error) await this.app.runner.background(() => this.loadCovers(works.records))
    } finally {
      this.#loads--
    }
  }
}
