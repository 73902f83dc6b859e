import type { Task, User } from '../records.ts'
import { Refusal } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { withoutFinalMarks } from './translate.ts'

/** The assets that were made of results: one a task, with a file of its own, so that either can be deleted. */
export class ResultAssets {
  readonly #assetIds = new Map<number, number>()

  constructor(private readonly sandbox: Sandbox) {}

  of(user: User, { id, plan, resultFileId, seconds }: Task) {
    const { files, library } = this.sandbox
    const existing = library.assets.get(this.#assetIds.get(id) ?? 0)
    if (existing) return existing
    if (!resultFileId) throw new Refusal('resultNotReady')
    const { format, data } = files.get(user, resultFileId)
    const name = `${withoutFinalMarks(plan.name)}.${format}`
    const asset = library.addAsset(user, files.share(user, name, format, data!), name, seconds)
    this.#assetIds.set(id, asset.id)
    return asset
  }
}
