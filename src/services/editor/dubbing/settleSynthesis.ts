import { ServiceError } from '@/platform/ServiceError'
import { isRefusal } from '@/session/isRefusal'
import { orderKey } from '@/session/SentOrders'
import { draftPlace, StoredOrder } from '@/session/StoredOrder'
import type { EditorSession, Valid } from '../EditorSession'
import { trackFileId } from '../projectValues'
import { setAside } from '../session/drafts'
import { nextVersion } from '../session/projectVersions'
import { reloadProject, sendProject } from '../session/saving'
import { applyLegacySynthesisResult } from './applyLegacySynthesisResult'
import { renewed } from './prepareSynthesis'
import type { PendingSynthesis, SynthesisRequest, SynthesisResult } from './synthesis'

/** The service has made the audio, but found no place for it. */
const AWAITS_PLACEMENT = 211407

const PLAN_RESULT = ['editorManifestV2', 'subtitleInfoJson', 'destTrackInfoJson', 'regeneratedRunId'] as const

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

export function closeRecord(editor: EditorSession, pending: PendingSynthesis) {
  synthesisRecord(editor).remove(pending)
  editor.pendingSynthesis = null
  editor.recoveryFailed = editor.mayGiveUp = editor.uncertain = false
  editor.error = ''
}

/** Nobody waits for it: the balance shows on other pages only. */
export function refreshCredits({ library }: EditorSession) {
  library.account().catch(() => {})
}

/** Takes the pending request from wherever it stands to a reloaded project. */
export async function settleSynthesis(editor: EditorSession) {
  const pending = editor.pendingSynthesis
  if (!pending || editor.busy || !editor.project || !editor.owned) return
  const sameTask = editor.follow()
  const settling = editor.changeService(async (valid) => {
    const result = pending._result ?? (await send(editor, pending))
    if (pending._legacy) await placeLegacyAudio(editor, pending, result, valid)
    const reloaded = await reloadProject(editor, valid)
    if (!reloaded) return
    editor.showSaved(reloaded)
    editor.removeDraft()
    setAside(editor, editor.draftsAside, reloaded)
    editor.history.clear()
    closeRecord(editor, pending)
  })
  await settling.catch((error: unknown) => {
    // The service has refused it, and so changed nothing.
    if (sameTask() && !synthesisRecord(editor).latest(pending)) closeRecord(editor, pending)
    throw error
  })
}

/** The answer is noted on the device also when the user has left meanwhile: it is paid for. */
async function send(editor: EditorSession, pending: PendingSynthesis) {
  const { library, taskId } = editor
  const { text, timbre, language, durationMs, manifestRunContext, placementContext } = pending
  const record = synthesisRecord(editor)
  const note = (answer: Partial<PendingSynthesis>) => record.update(Object.assign(pending, answer))
  const free = () => record.remove(pending)
  const compose = async () => {
    const body = { text, timbre, language, durationMs, manifestRunContext, placementContext }
    try {
      const result = await library.api<SynthesisResult | null>(
        `/task/${taskId}/compose-segment`,
        'POST',
        body,
      )
      note({ _result: receiptOf(pending, result) })
    } catch (error) {
      if (!(error instanceof ServiceError && error.code === AWAITS_PLACEMENT)) throw error
      note({ _fitPending: true })
      // No refusal: the audio is made and paid.
      throw Object.assign(new Error(error.message), { code: error.code })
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
  return pending._result!
}

/** The very same audio, of the same state of the plan. */
export function dubbingKey(taskId: number, { manifestRunContext: context, text, timbre }: SynthesisRequest) {
  return orderKey('dubbing', taskId, context?.audioRunId, text, timbre, context?.expectedManifestSha256)
}

/** The plan is read again anyway, and would crowd the device's paid records. */
function receiptOf(
  { manifestRunContext }: PendingSynthesis,
  result: SynthesisResult | null,
): SynthesisResult {
  // Asked again, the service may have more to say.
  if (!result || (manifestRunContext && !PLAN_RESULT.every((field) => result[field])))
    throw new Error('EDITOR_SYNTHESIS_INCOMPLETE')
  const { s3Id, audioDurationMs, placementResolution } = result
  return { s3Id, audioDurationMs, placementResolution }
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
  const request = renewed(editor, pending)
  await sendProject(
    editor,
    nextVersion(stored, (copy) => applyLegacySynthesisResult(copy, request, result)),
  )
}
