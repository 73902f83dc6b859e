import type { CastSegment } from '../../src/services/editor/cast/records.ts'
import { languagesOf } from '../editor/script.ts'
import type { Task, User } from '../records.ts'
import { Refusal } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { spreadDialogue } from './dialogue.ts'

export const CLONE_CREDITS = 20
export const CLONE_DAYS = 90

/** What the service has heard in the episodes, and which speaker each saved role sounds like. */
export class Casts {
  /** By task id, for the episodes whose sound really is the talk. */
  readonly heard = new Map<number, CastSegment[]>()
  /** By role id; the confidence is 0 to 1. */
  readonly voiceprints = new Map<number, { speaker: string; confidence: number }>()

  constructor(private readonly sandbox: Sandbox) {}

  /** An episode whose speakers have been looked for. */
  episode(user: User, taskId: number) {
    const { library, tasks } = this.sandbox
    const task = tasks.get(user, taskId)
    if (task.castStatus === undefined) throw new Refusal('rolesNotOpen')
    const { detectedLang, destLang } = languagesOf(task)
    const durationMs = Math.round(task.seconds * 1000)
    return {
      task,
      durationMs,
      destLang,
      group:
        library.groups.get(Number(task.plan.params.projectId ?? task.groupId)) ?? library.defaultGroup(user),
      revision: revisionOf(task),
      segments: this.heard.get(task.id) ?? spreadDialogue(durationMs, detectedLang),
    }
  }
}

export type Episode = ReturnType<Casts['episode']>

/** Every scan is a further attempt of the task. */
const revisionOf = ({ id, attempts }: Task) => `${id}-${attempts}`
