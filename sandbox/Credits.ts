import { serviceDay, serviceTime } from './clock.ts'
import type { LedgerEntry, Task, User } from './records.ts'
import { Refusal } from './refusals.ts'

export const DAILY_CREDITS = 20
const STARTING_CREDITS = 2000

/** One ledger; every balance is the sum of its entries. */
export class Credits {
  readonly entries: LedgerEntry[] = []

  constructor(private readonly nextId: () => number) {}

  of(user: User) {
    return this.entries.filter((entry) => entry.owner === user.id)
  }

  balance(user: User) {
    let total = 0
    let plan = 0
    for (const entry of this.of(user)) {
      total += entry.amount
      plan += entry.planAmount
    }
    return { total, plan, packs: total - plan }
  }

  welcome(user: User, time = Date.now()) {
    this.#add(user, { type: 'grant', amount: STARTING_CREDITS, planAmount: 0, title: '新用户积分', time })
  }

  checkedIn(user: User) {
    const today = serviceDay(Date.now())
    return this.of(user).some((entry) => entry.type === 'checkin' && entry.time.startsWith(today))
  }

  checkIn(user: User, time = Date.now()) {
    if (this.checkedIn(user)) throw new Refusal('checkedIn')
    this.#add(user, { type: 'checkin', amount: DAILY_CREDITS, planAmount: 0, title: '每日签到', time })
  }

  /** Credits that were bought or given, into the plan's or the packs'. */
  raise(user: User, type: 'purchase' | 'grant', amount: number, into: 'plan' | 'packs', title: string) {
    this.#add(user, { type, amount, planAmount: into === 'plan' ? amount : 0, title })
  }

  charge(user: User, cost: number, task: Task, time = Date.now()) {
    this.spend(user, cost, task.plan.name, { task, time })
  }

  /** The plan's credits go first. */
  spend(user: User, cost: number, title: string, occasion: { task?: Task; time?: number } = {}) {
    const balance = this.balance(user)
    if (cost > balance.total) throw new Refusal('creditsShort', { cost })
    const planAmount = -Math.min(cost, Math.max(0, balance.plan))
    this.#add(user, { type: 'charge', amount: -cost, planAmount, title, ...occasion })
    return this.entries.at(-1)!
  }

  /** Gives back a part of a charge, shared between plan and packs as the charge was. */
  giveBack(user: User, charge: LedgerEntry, amount: number) {
    if (amount <= 0) return
    const planAmount = Math.floor((amount * charge.planAmount) / charge.amount)
    this.#add(user, { type: 'refund', amount, planAmount, title: charge.title })
  }

  /** Gives back what a failed task took, to where it came from. */
  refund(user: User, task: Task, time = Date.now()) {
    const taken = this.entries.filter((entry) => entry.taskId === task.id)
    const amount = -taken.reduce((sum, entry) => sum + entry.amount, 0)
    const planAmount = -taken.reduce((sum, entry) => sum + entry.planAmount, 0)
    if (amount > 0) this.#add(user, { type: 'refund', amount, planAmount, title: task.plan.name, task, time })
  }

  #add(
    user: User,
    entry: Pick<LedgerEntry, 'type' | 'amount' | 'planAmount' | 'title'> & { task?: Task; time?: number },
  ) {
    const { task, time = Date.now(), ...rest } = entry
    this.entries.push({
      id: this.nextId(),
      owner: user.id,
      time: serviceTime(time),
      ...rest,
      balance: this.balance(user).total + entry.amount,
      taskId: task?.id ?? null,
      taskType: task?.plan.taskType ?? null,
    })
  }
}
