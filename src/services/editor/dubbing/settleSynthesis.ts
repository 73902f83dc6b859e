import { ServiceError } from '@/platform/ServiceError'
import { isRefusal } from '@/session/isRefusal'
import { orderKey } from '@/session/SentOrders'
import type { EditorSession, Valid } from '../EditorSession'
import { trackFileId } from '../projectValues'
import { setAside } from '../session/drafts'
import { nextVersion } from '../session/projectVersions'
import { reloadProject, sendProject } from '../session/saving'
import { applyLegacySynthesisResult } from './applyLegacySynthesisResult'
import { renewLegacyRequest } from './legacyRequests'
import { synthesisRecord } from './pendingSynthesis'
import type { PendingSynthesis, SynthesisResult } from './synthesis'

/** The service has made the audio, but found no place for it. */
export const AWAITS_PLACEMENT = 211407

const PLAN_RESULT = ['editorManifestV2', 'subtitleInfoJson', 'destTrackInfoJson', 'regeneratedRunId'] as const

/** Takes the pending request from wherever it stands to a reloaded project. Only a refusal ends its record too. */
export async function settleSynthesis(editor: EditorSession) {
  const pending = editor.pendingSynthesis
  if (!pending || editor.busy || !editor.project || !editor.owned) return
  const sameTask = editor.follow()
  let refused = false
  const settling = editor.changeService(async (valid) => {
    const result = pending._result ?? (await send(editor, pending, () => (refused = true)))
    if (!valid()) return
    if (pending._legacy) await placeLegacyAudio(editor, pending, result, valid)
    else if (!PLAN_RESULT.every((field) => result[field])) throw new Error('EDITOR_SYNTHESIS_INCOMPLETE')

    const reloaded = await reloadProject(editor, valid)
    if (!reloaded) return
    editor.showSaved(reloaded)
    editor.removeDraft()
    setAside(editor, editor.draftsAside, reloaded)
    editor.history.clear()
    closeRecord(editor, pending)
  })
  await settling.catch((error: unknown) => {
    if (refused && sameTask()) closeRecord(editor, pending)
    throw error
  })
}

/** Nobody waits for it: the balance shows on other pages only. */
export function refreshCredits({ library }: EditorSession) {
  library.account().catch(() => {})
}

export function closeRecord(editor: EditorSession, pending: PendingSynthesis) {
  synthesisRecord(editor).remove(pending)
  editor.pendingSynthesis = null
  editor.recoveryFailed = editor.mayGiveUp = false
  editor.uncertain = false
  editor.error = ''
}

/** The answer is noted on the device also when the user has left meanwhile: it is paid for. */
async function send(editor: EditorSession, pending: PendingSynthesis, refused: () => void) {
  const { library, taskId } = editor
  const record = synthesisRecord(editor)
  const note = (answer: Partial<PendingSynthesis>) => record.update(Object.assign(pending, answer))
  const free = () => {
    record.remove(pending)
    refused()
  }
  if (pending._legacy) {
    // Only the device knows whether another tab has sent it, or has settled it already.
    const stored = record.latest(pending)
    if (pending._attempted || !stored || stored._attempted) throw new Error('EDITOR_LEGACY_SYNTHESIS_UNKNOWN')
    record.store({ ...pending, _attempted: true })
    pending._attempted = true
  }
  const { text, timbre, language, durationMs, manifestRunContext, placementContext } = pending
  const body = { text, timbre, language, durationMs, manifestRunContext, placementContext }
  const path = `/task/${taskId}/compose-segment`
  let failure: unknown
  const compose = async () => {
    try {
      const result = receiptOf(await library.api<SynthesisResult | null>(path, 'POST', body))
      note({ _result: result })
    } catch (error) {
      if (!(error instanceof ServiceError) || error.code !== AWAITS_PLACEMENT) throw error
      note({ _fitPending: true })
      failure = error
    }
    return taskId
  }
  if (manifestRunContext) {
    const order = { key: dubbingKey(taskId, pending), send: compose }
    await library.paid.send(manifestRunContext.operationId, order, free)
  } else {
    await compose().catch((error: unknown) => {
      if (isRefusal(error)) free()
      throw error
    })
  }
  if (failure) throw failure
  return pending._result!
}

/** The very same audio, of the same state of the plan. */
export function dubbingKey(taskId: number, { manifestRunContext: context, text, timbre }: PendingSynthesis) {
  return orderKey('dubbing', taskId, context?.audioRunId, text, timbre, context?.expectedManifestSha256)
}

/** The plan is read again anyway, and a whole one would crowd the device's paid records: only that it came is kept. */
function receiptOf(result: SynthesisResult | null): SynthesisResult {
  // Asked again, the service may have more to say.
  if (!result) throw new Error('EDITOR_SYNTHESIS_INCOMPLETE')
  const { s3Id, audioDurationMs, placementResolution } = result
  const received = PLAN_RESULT.filter((field) => result[field]).map((field) => [field, true])
  return { s3Id, audioDurationMs, placementResolution, ...Object.fromEntries(received) }
}

/** Saves the new audio into what the service has by now, unless an earlier attempt has. */
async function placeLegacyAudio(
  editor: EditorSession,
  pending: PendingSynthesis,
  result: SynthesisResult,
  valid: Valid,
) {
  const stored = await reloadProject(editor, valid)
  if (!stored || Object.values(stored.tracks).some((block) => trackFileId(block) === result.s3Id)) return
  editor.showSaved(stored)
  const request = renewLegacyRequest(editor, stored, pending)
  if (!request?._legacy) throw new Error('EDITOR_DRAFT_CONFLICT')
  const target = request._legacy
  await sendProject(
    editor,
    nextVersion(stored, (copy) => applyLegacySynthesisResult(copy, request, target, result)),
  )
}
