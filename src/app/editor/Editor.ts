import { shallowRef } from 'vue'
import { downloadEditorMedia } from '@/platform/downloads'
import type { EditorSession } from '@/services/editor/EditorSession'
import { Latest } from '@/session/Latest'
import type { WorkRecord } from '@/session/records'
import { EDITOR_TASK_TYPES } from '@/session/taskTypes'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

/** The way into the dubbing editor. Its session is large, so it is fetched and built when a work first needs it. */
export class Editor extends Feature {
  readonly #session = shallowRef<EditorSession>()
  readonly #latest = new Latest()
  #taskId = 0

  readonly page: PageRules = {
    title: () => this.app.message('editor.videoEdit'),
    fullHeight: () => true,
    bookmark: () => {
      const taskId = this.#taskId
      return () => this.reopen(taskId)
    },
    // Also runs when the user's session ends.
    leave: () => {
      this.#latest.drop()
      this.session?.clear()
    },
    hidden: () => this.session?.pause(),
  }

  get session() {
    return this.#session.value
  }

  /** The work is of a kind that the editor takes, and finished. */
  takes = (work: WorkRecord) => work.status === 1 && EDITOR_TASK_TYPES.includes(work.taskType)

  /** This device can preview and export. */
  get available() {
    return this.app.platform.editor?.available() === true
  }

  openEditor = async (taskId: number) => {
    if (!this.app.requireSignIn()) return
    this.app.navigation.go('editor')
    await this.#open(taskId)
  }

  reopen(taskId = this.#taskId) {
    return this.app.runner.runAction(() => this.#open(taskId))
  }

  async #open(taskId: number) {
    const current = this.#latest.begin()
    this.#taskId = taskId
    const session = this.session ?? (await this.#build())
    if (current()) await session?.open(taskId)
  }

  async #build() {
    const code = await import('@/services/editor/EditorSession').catch(() => undefined)
    if (!code) return
    const { flow, library } = this.app.models
    this.#session.value ??= new code.EditorSession(
      library,
      library.platform,
      () => flow.owner,
      downloadEditorMedia,
    )
    return this.session
  }
}
