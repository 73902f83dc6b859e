import { CONFIRMED } from '@/services/editor/cast/CastModel'
import type { WorkRecord } from '@/session/records'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

/** Waiting for the roles, expired, cancelled. */
const OPEN_CAST_STATUSES = [0, 2, 3]

/** The dubbing can't go on before the user has seen to its speakers' roles. */
export function waitsForRoles({ status, castStatus }: WorkRecord) {
  return status !== 1 && OPEN_CAST_STATUSES.includes(castStatus ?? -1)
}

/** The speaker-role step of a dubbing. */
export class Cast extends Feature {
  readonly page: PageRules = {
    title: () => this.app.message('castAnnotation.pageTitle'),
    fullHeight: () => true,
    shown: async (late) => {
      const { cast } = this.app.models
      await cast.catchUp()
      if (late && cast.editable) await cast.renew()
    },
    bookmark: () => {
      const { cast } = this.app.models
      const { taskId } = cast
      return () => cast.taskId === taskId || cast.open(taskId)
    },
  }

  openCast = async ({ id }: WorkRecord) => {
    if (!this.app.requireSignIn()) return
    this.app.navigation.go('cast')
    await this.app.models.cast.open(id)
  }

  openCastProject = () => {
    const { models, navigation, runner } = this.app
    const projectId = models.cast.detail?.projectId
    navigation.go('assets')
    return runner.runAction(() => models.collections.group(projectId))
  }

  /** Goes home after the step. Its confirmation has started a paid dubbing; a cancel or a new scan has not. */
  finishCast = () => {
    const { models, navigation, runner } = this.app
    const confirmed = models.cast.detail?.castStatus === CONFIRMED
    return runner.runAction(navigation.returnHome, confirmed ? 'submitDone' : '')
  }
}
