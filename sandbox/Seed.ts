import { HOUR } from './clock.ts'
import type { Asset, TaskPlan, User } from './records.ts'
import type { ServiceLanguage } from './refusals.ts'
import type { Sandbox } from './Sandbox.ts'

export type Names = [zh: string, en: string]
export type Outcome = 'done' | 'running' | 'failed' | 'awaiting' | 'expired' | 'cancelled'

/** How long ago a seeded account was opened. */
export const SEED_AGE = 60 * 24 * HOUR

const STATUSES: Record<Outcome, [status: number, castStatus?: number]> = {
  running: [0],
  done: [1],
  failed: [2],
  awaiting: [0, 0],
  expired: [3, 2],
  cancelled: [4, 3],
}

/** A new account while the features give it a past. */
export class Seed {
  /** The videos of its library. */
  clips: Asset[] = []

  constructor(
    readonly sandbox: Sandbox,
    readonly user: User,
    readonly language: ServiceLanguage,
  ) {}

  readonly named = ([zh, en]: Names) => (this.language === 'en' ? en : zh)

  /** Puts a work on record; `place` is about where it stands in the list, 0 being the newest. */
  work(plan: TaskPlan, outcome: Outcome, place: number) {
    const createTime = Date.now() - 60_000 - place ** 1.3 * 9 * HOUR
    return this.sandbox.tasks.record(this.user, plan, createTime, ...STATUSES[outcome])
  }
}
