import type { Hono } from 'hono'
import type { Task, User } from './records.ts'
import type { ServiceEnv } from './replies.ts'
import type { Sandbox } from './Sandbox.ts'
import type { Seed } from './Seed.ts'

/** Gives a task that has run its time its result. */
export type Finish = (sandbox: Sandbox, task: Task, user: User) => void

type Routes = (sandbox: Sandbox) => Hono<ServiceEnv>

/** What one feature adds to the service. Its state is a class of its own, held by `sandbox.part`. */
export interface Feature {
  /** Endpoints below "/wembix". */
  routes?: Routes[]
  /** Switches for people and tests, below "/sandbox". */
  controls?: Routes
  /** By task type; where several features name one, each has its turn. */
  results?: Record<number, Finish>
  /** Further fields of a task, as it is listed and read. */
  describe?: (sandbox: Sandbox, task: Task, user: User) => object | undefined
  /** Ends what has run its time; called before every answer. */
  settle?: (sandbox: Sandbox) => void
  /** Gives a new account something to look at. */
  seed?: (seed: Seed) => void
}
