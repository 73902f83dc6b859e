import { ServiceError } from '@/platform/ServiceError'
import { isRefusal } from '@/session/isRefusal'
import { orderKey } from '@/session/SentOrders'
import { draftPlace, StoredOrder } from '@/session/StoredOrder'
import type { EditorSession } from '../EditorSession'
import { PLAN_RESULT, type PendingSynthesis, type SynthesisRequest, type SynthesisResult } from './synthesis'

/** The service has made the audio, but found no place for it. */
const AWAITS_PLACEMENT = 211407

/** The record of a task's open request. It outlasts the session, so that a late answer still finds it. */
export const synthesisRecord = ({ platform, ownerId, taskId }: EditorSession) =>
  new StoredOrder<PendingSynthesis>(
    draftPlace(platform, ownerId, `editor-synthesis:${taskId}`),
    ({ manifestRunContext, _legacy }) => manifestRunContext ?? _legacy,
    ({ manifestRunContext, text, timbre, _legacy }) =>
      manifestRunContext?.operationId ?? JSON.stringify([text, timbre, _legacy]),
  )

/** Takes up what an earlier visit or another tab has left open. Nothing can be edited until it is settled. */
export function takeUpSynthesis(editor: EditorSession) {
  editor.pendingSynthesis = synthesisRecord(editor).load() ?? null
  editor.uncertain = editor.pendingSynthesis !== null
}

/** Asked for again, work that was given up without an answer keeps its id, so that the two can't both be charged. */
export async function orderOf(editor: EditorSession, request: SynthesisRequest): Promise<PendingSynthesis> {
  const { manifestRunContext: context } = request
  if (!context) return { ...request, _attempted: true }
  const operationId = await editor.library.paid.begin({ key: keyOf(editor, request) })
  return { ...request, manifestRunContext: { ...context, operationId } }
}

export function closeRecord(editor: EditorSession, pending: PendingSynthesis) {
  synthesisRecord(editor).remove(pending)
  editor.pendingSynthesis = null
  editor.recoveryFailed = editor.mayGiveUp = editor.uncertain = false
  editor.error = ''
}

/** Sends the request and notes the answer on the device, also when the user has left meanwhile: it is paid for. */
export async function sendPending(editor: EditorSession, pending: PendingSynthesis) {
  const { library, taskId } = editor
  const { text, timbre, language, durationMs, manifestRunContext, placementContext } = pending
  const body = { text, timbre, language, durationMs, manifestRunContext, placementContext }
  const record = synthesisRecord(editor)
  const note = (answer: Partial<PendingSynthesis>) => record.update(Object.assign(pending, answer))
  const free = () => record.remove(pending)
  const send = async () => {
    try {
      const result = await library.api<SynthesisResult | null>(
        `/task/${taskId}/compose-segment`,
        'POST',
        body,
      )
      // Asked again, the service may have more to say.
      if (!result || (manifestRunContext && !PLAN_RESULT.every((field) => result[field])))
        throw new Error('EDITOR_SYNTHESIS_INCOMPLETE')
      // The plan is read again anyway, and would crowd the device's paid records.
      const { s3Id, audioDurationMs, placementResolution } = result
      note({ _result: { s3Id, audioDurationMs, placementResolution } })
    } catch (error) {
      if (!(error instanceof ServiceError && error.code === AWAITS_PLACEMENT)) throw error
      note({ _fitPending: true })
      // No refusal: the audio is made and paid.
      throw Object.assign(new Error(error.message), { code: error.code })
    }
    return taskId
  }
  if (manifestRunContext) {
    const order = { key: keyOf(editor, pending), send }
    return library.paid.send(manifestRunContext.operationId, order, free)
  }
  return send().catch((error: unknown) => {
    if (isRefusal(error)) free()
    throw error
  })
}

/** The very same audio, of the same state of the plan. */
function keyOf({ taskId }: EditorSession, { manifestRunContext: context, text, timbre }: SynthesisRequest) {
  return orderKey('dubbing', taskId, context?.audioRunId, text, timbre, context?.expectedManifestSha256)
}
