import { markRaw } from 'vue'
import type { PlatformAdapter } from '@/platform/types'
import { isUuid4 } from '@/platform/uuid4'
import { deepCopy } from '@/session/jsonValues'
import { draftPlace } from '@/session/StoredOrder'
import { isCredits } from '@/session/valueChecks'
import type { CanvasDraft, PendingCanvasRun } from './canvasRecords'

export const runsPath = (canvasId: string) => `/canvas/${canvasId}/runs`
export const partialRunsPath = (canvasId: string) => `/canvas/${canvasId}/partial-runs`

export const pendingKey = (canvasId: string) => `canvas-pending:${canvasId}`

export function isPendingRun(
  { canvasId, version, endpoint = '', request, authorizedCredits }: Partial<PendingCanvasRun>,
  openId: string,
) {
  return (
    canvasId === openId &&
    // The endpoint is sent as a path, with the user's credential.
    [runsPath(openId), partialRunsPath(openId)].includes(endpoint) &&
    isUuid4(request?.idempotencyKey) &&
    Number.isSafeInteger(version) &&
    isCredits(authorizedCredits)
  )
}

/** What the device keeps of the user's canvases, by canvas id. */
export class CanvasDrafts {
  /** Drafts that found the storage full. They last until the page is closed or the session ends. */
  readonly #unstored = new Map<string, CanvasDraft>()

  constructor(
    private readonly platform: PlatformAdapter,
    private readonly owner: () => number,
  ) {
    markRaw(this)
  }

  draft(canvasId: string) {
    const draft = this.#unstored.get(canvasId) ?? (this.#place(canvasId).load() as CanvasDraft | undefined)
    const nodes = draft?.graph?.nodes
    const isDraft = Array.isArray(nodes) && nodes.every((node) => typeof node?.key === 'string')
    return isDraft && typeof draft?.name === 'string' ? draft : undefined
  }

  /** False when the device could not take it. */
  storeDraft(canvasId: string, draft: CanvasDraft) {
    try {
      this.#place(canvasId).store(draft)
      this.#unstored.delete(canvasId)
      return true
    } catch {
      this.#unstored.set(canvasId, deepCopy(draft))
      return false
    }
  }

  removeDraft(canvasId: string) {
    this.#unstored.delete(canvasId)
    this.#place(canvasId).remove()
  }

  removeAll(canvasId: string) {
    this.removeDraft(canvasId)
    draftPlace(this.platform, this.owner(), pendingKey(canvasId)).remove()
  }

  clear() {
    this.#unstored.clear()
  }

  /** The canvas that was never saved has no id; each user has one. */
  #place(canvasId: string) {
    return draftPlace(this.platform, this.owner(), `canvas:${canvasId || 'new'}`)
  }
}
