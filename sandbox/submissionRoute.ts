import type { Input } from './Input.ts'
import type { TaskPlan, User } from './records.ts'
import { bodyOf, ok, type ServiceContext, userOf } from './replies.ts'
import type { Sandbox } from './Sandbox.ts'

/** Answers an order with the id of its task. An order that is known already is not planned again. */
export function submissionRoute(sandbox: Sandbox, plan: (user: User, order: Input) => TaskPlan) {
  return async (context: ServiceContext) => {
    const user = userOf(context)
    const order = await bodyOf(context)
    const taskId = sandbox.tasks.submit(user, order, () => plan(user, order))
    return ok(context, taskId)
  }
}
