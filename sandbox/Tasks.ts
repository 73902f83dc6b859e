import { ERASE } from '../src/session/taskTypes.ts'
import { serviceDay, type TaskClock } from './clock.ts'
import type { Credits } from './Credits.ts'
import type { Input } from './Input.ts'
import type { Task, TaskPlan, User } from './records.ts'
import { Refusal } from './refusals.ts'

const SHORTEST = 8000
const LONGEST = 15_000
const ROLE_DETECTION = 3000
const DAILY_ERASES = 20
export const AWAITING_ROLES = 0

const FAILURE = {
  code: 'PROVIDER_TIMEOUT',
  message: '处理超时，积分已退回，可以重试',
  messageEn: 'Processing timed out. Your credits were returned. You can run it again.',
  category: 'PROVIDER',
  retryable: true,
  userActionRequired: false,
  specificMessage: true,
}

const asksToFail = ({ asset, text }: TaskPlan) => `${asset?.name} ${text}`.includes('[fail]')

/** Paid work: charged once, then run by the clock until it has a result or has failed. */
export class Tasks {
  readonly all = new Map<number, Task>()
  #requests = new Map<string, number>()

  constructor(
    private readonly clock: TaskClock,
    private readonly credits: Credits,
    private readonly userOf: (id: number) => User | undefined,
    private readonly nextId: () => number,
    /** Gives a finished task its result. */
    private readonly finish: (task: Task, user: User) => void,
  ) {}

  of(user: User) {
    return [...this.all.values()]
      .filter((task) => task.owner === user.id)
      .toSorted((a, b) => b.createTime - a.createTime || b.id - a.id)
  }

  get(user: User, id: number) {
    const task = this.all.get(id)
    if (task?.owner !== user.id) throw new Refusal('notFound')
    return task
  }

  /** The task that a request id once started, also when it was deleted since. */
  byRequest(user: User, requestId: string) {
    return this.#requests.get(`${user.id} ${requestId}`)
  }

  /**
   * Accepts paid work. A request id that was accepted before gives its first task, whatever else the request holds;
   * only a new one is checked, priced and charged.
   */
  submit(user: User, order: Input, plan: () => TaskPlan) {
    const requestId = order.text('requestId', { max: 64, pattern: /^[\w-]+$/ })
    const known = this.byRequest(user, requestId)
    if (known) return known
    const authorized = order.whole('authorizedCredits')
    const accepted = plan()
    if (accepted.cost > authorized) throw new Refusal('priceRaised', { cost: accepted.cost })
    const task = this.create(user, accepted, requestId)
    if (!accepted.waitsForRoles) this.#pay(user, task)
    this.all.set(task.id, task)
    this.#requests.set(`${user.id} ${requestId}`, task.id)
    return task.id
  }

  create(user: User, plan: TaskPlan, requestId: string): Task {
    return {
      id: this.nextId(),
      owner: user.id,
      requestId,
      plan,
      status: 0,
      startedAt: this.clock.now(),
      length: plan.waitsForRoles
        ? ROLE_DETECTION
        : (plan.runMs ?? SHORTEST + Math.random() * (LONGEST - SHORTEST)),
      attempts: 1,
      createTime: Date.now(),
      groupId: plan.asset?.groupId,
      seconds: Number(plan.asset?.timeSpan ?? 0),
      format: plan.asset?.format ?? '',
      sourceFileId: plan.asset?.fileId,
    }
  }

  /** Puts a work of the past on record, paid for and with its outcome. */
  record(user: User, plan: TaskPlan, createTime: number, status: number, castStatus?: number) {
    const task = this.create(user, plan, '')
    Object.assign(task, { createTime, status, castStatus })
    if (!plan.waitsForRoles) this.credits.charge(user, plan.cost, task, createTime)
    if (status === 1) this.finish(task, user)
    if (status === 2) {
      task.failure = { ...FAILURE }
      this.credits.refund(user, task, createTime + LONGEST)
    }
    this.all.set(task.id, task)
    return task
  }

  /** Runs a failed task again, at its first price; asked twice, it runs once. */
  retry(user: User, id: number) {
    const task = this.get(user, id)
    if (task.status === 0 && task.attempts > 1) return task.id
    if (task.status < 2) throw new Refusal('taskNotFailed')
    if (!task.plan.waitsForRoles) this.#pay(user, task)
    this.#restart(task)
    return task.id
  }

  /** Takes the price of a task that has its roles now, and lets it run on. */
  confirmRoles(user: User, task: Task, cost: number) {
    this.credits.charge(user, cost, task)
    Object.assign(task, { castStatus: 1, startedAt: this.clock.now(), length: SHORTEST })
  }

  /** Gives up a task that waits for its roles; it was never paid. */
  cancelRoles(user: User, id: number) {
    const task = this.get(user, id)
    if (task.castStatus !== AWAITING_ROLES) throw new Refusal('rolesNotOpen')
    Object.assign(task, { status: 4, castStatus: 3 })
  }

  /** Looks for the speakers once more, after the time to name them ran out or the task was given up. */
  detectRoles(user: User, id: number) {
    const task = this.get(user, id)
    if (task.castStatus !== 2 && task.castStatus !== 3) throw new Refusal('rolesNotOpen')
    this.#restart(task)
  }

  remove(user: User, id: number) {
    const task = this.get(user, id)
    if (!this.deletable(task)) throw new Refusal('taskRunning')
    this.all.delete(id)
  }

  deletable(task: Task) {
    return task.status !== 0 || task.castStatus === AWAITING_ROLES
  }

  /** Whole percent; a running task never shows 100. */
  progress(task: Task) {
    if (task.status !== 0) return task.status === 1 ? 100 : 0
    if (task.castStatus === AWAITING_ROLES) return 30
    return Math.min(99, Math.max(0, Math.floor(((this.clock.now() - task.startedAt) / task.length) * 100)))
  }

  /** Ends every task whose time has come. */
  settle() {
    for (const task of this.all.values()) {
      if (!this.#isDue(task)) continue
      const user = this.userOf(task.owner)
      if (!user) continue
      if (task.plan.waitsForRoles && task.castStatus === undefined) task.castStatus = AWAITING_ROLES
      else if (task.attempts === 1 && asksToFail(task.plan)) this.#fail(task, user)
      else {
        this.finish(task, user)
        task.status = 1
      }
    }
  }

  erasesLeft(user: User) {
    const today = serviceDay(Date.now())
    if (user.eraseDay !== today) Object.assign(user, { eraseDay: today, eraseUses: 0 })
    return Math.max(0, DAILY_ERASES - user.eraseUses)
  }

  #isDue({ status, castStatus, startedAt, length }: Task) {
    return status === 0 && castStatus !== AWAITING_ROLES && this.clock.now() - startedAt >= length
  }

  #restart(task: Task) {
    const fresh = { status: 0, castStatus: undefined, failure: undefined }
    Object.assign(task, fresh, { startedAt: this.clock.now(), attempts: task.attempts + 1 })
  }

  #pay(user: User, task: Task) {
    const erases = task.plan.taskType === ERASE
    if (erases && this.erasesLeft(user) === 0) throw new Refusal('noFreeUses')
    this.credits.charge(user, task.plan.cost, task)
    if (erases) user.eraseUses++
  }

  #fail(task: Task, user: User) {
    task.status = 2
    task.failure = { ...FAILURE }
    this.credits.refund(user, task)
    if (task.plan.taskType === ERASE && this.erasesLeft(user) < DAILY_ERASES) user.eraseUses--
  }
}
