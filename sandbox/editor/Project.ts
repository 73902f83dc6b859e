import type { Input } from '../Input.ts'
import { Refusal } from '../refusals.ts'
import { readPlan, writePlan } from './planTexts.ts'
import type { Plan, PlanTexts, ProjectFields } from './records.ts'
import { NO_PROJECT, STALE_PLAN } from './refusals.ts'

/** What the editor works on of one finished task. */
export class Project {
  /** The task's finished video no longer shows it. */
  edited = false
  /** Dubbings that were charged, by operation id; one has no answer while its audio awaits a place. */
  readonly operations = new Map<string, { runId: string; answer?: object }>()
  /** Every state of the plan; revision 1 is the first. */
  readonly #revisions: PlanTexts[] = []

  constructor(
    readonly fields: ProjectFields,
    /** Of the output, in ms. */
    readonly duration: number,
  ) {}

  get hasPlan() {
    return this.#revisions.length > 0
  }

  /** A copy of the present plan, to read or to work on. */
  plan(revision = this.#revisions.length) {
    const texts = this.#revisions[revision - 1]
    if (!texts) throw new Refusal(this.hasPlan ? 'notFound' : NO_PROJECT)
    return readPlan(texts)
  }

  /** The present plan, when it is the one that the request was made against. */
  expectedPlan(request: Input) {
    const plan = this.plan()
    const { expectedProjectRevision, expectedManifestSha256 } = request.fields
    const { projectRevision, manifestSha256 } = plan.manifest
    if (expectedProjectRevision !== projectRevision || expectedManifestSha256 !== manifestSha256) {
      throw new Refusal(STALE_PLAN)
    }
    return plan
  }

  /** Makes a plan the present one, under the next revision. */
  commit(plan: Plan) {
    const texts = writePlan(plan, this.#revisions.length + 1)
    this.edited ||= this.hasPlan
    this.#revisions.push(texts)
    Object.assign(this.fields, texts)
  }
}
