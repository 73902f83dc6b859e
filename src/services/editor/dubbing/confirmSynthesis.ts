import { inOneTab } from '@/session/inOneTab'
import { isRefusal } from '@/session/isRefusal'
import { messageOf } from '@/session/messageOf'
import type { OpenOrder } from '@/session/OpenOrder'
import type { EditorSession, Valid } from '../EditorSession'
import { trackFileId } from '../projectValues'
import { rowFailure } from '../rowFailure'
import { setAside } from '../session/drafts'
import { nextVersion } from '../session/projectVersions'
import { checkUnchangedOnService, reloadProject, sendProject } from '../session/saving'
import { LEGACY_SPEED_RANGE } from '../speedRanges'
import { applyLegacySynthesisResult } from './applyLegacySynthesisResult'
import { rememberGivenUp } from './knownDubs'
import { answeredRun } from './manifestRequests'
import { renewed, rowsToAsk } from './prepareSynthesis'
import type { PendingSynthesis, SynthesisRequest } from './synthesis'

const CONFLICT = 'EDITOR_DRAFT_CONFLICT'
/** Trying again can't help. */
const FINAL_FAILURES = [CONFLICT, 'EDITOR_SYNTHESIS_INCOMPLETE', 'videoEditor.alignment.noAvailableDuration']

/** Sends confirmed requests one after another; the first failure ends the batch. */
export async function confirmSynthesis(editor: EditorSession, requests: SynthesisRequest[]) {
  if (!editor.editable || requests.length === 0) return
  const valid = editor.follow()
  editor.synthesis = null
  editor.batchingSynthesis = true
  try {
    const lock = `wembix-dubbing:${editor.ownerId}:${editor.taskId}`
    if (!(await inOneTab(lock, () => sendEach(editor, requests, valid)))) throw new Error(CONFLICT)
    if (valid() && !editor.uncertain) tellHurried(editor, requests)
  } finally {
    if (valid()) editor.batchingSynthesis = false
    refreshCredits(editor)
  }
}

async function sendEach(editor: EditorSession, requests: SynthesisRequest[], valid: Valid) {
  for (const approved of requests) {
    // Or the service would charge again for what another tab has dubbed meanwhile.
    if (approved._legacy) await checkUnchangedOnService(editor, valid)
    if (!valid() || editor.uncertain) return
    // What another tab has left open comes first.
    editor.dubbingOrder!.restore()
    editor.uncertain = editor.pendingSynthesis !== null
    if (editor.uncertain) return
    const request = renewed(editor, approved)
    const row = rowsToAsk(editor, request)[0]!
    const tellRow = (error: unknown) => {
      throw isRefusal(error) ? new Error(rowFailure(error, row)) : error
    }
    await settle(editor, (order) => order.submit((requestId) => withId(request, requestId)).catch(tellRow))
  }
}

function withId(request: SynthesisRequest, requestId: string): PendingSynthesis {
  const { manifestRunContext: context } = request
  if (!context) return { ...request, _attempted: true, requestId }
  return { ...request, manifestRunContext: { ...context, operationId: requestId } }
}

/** Nothing is lost when a voice needs more time than it has, but the user has to know. */
function tellHurried(editor: EditorSession, requests: SynthesisRequest[]) {
  const dubbed = requests.flatMap(({ _legacy }) => _legacy?.rows[0] ?? [])
  const hurried = dubbed.find((row) => editor.cueAudioSettings(row)?.speed === LEGACY_SPEED_RANGE.max)
  if (hurried !== undefined) throw new Error(rowFailure('editor.voiceHurried', hurried))
}

/** Nobody waits for it: the balance shows on other pages only. */
function refreshCredits({ library }: EditorSession) {
  library.account().catch(() => {})
}

/** Takes an order from wherever it stands to a reloaded project. */
async function settle(editor: EditorSession, ask: (order: OpenOrder<PendingSynthesis>) => Promise<unknown>) {
  const order = editor.dubbingOrder!
  const sameTask = editor.follow()
  try {
    await editor.changeService(async (valid) => {
      if (!order.pending?._result) await ask(order)
      if (order.pending?._legacy) await placeLegacyAudio(editor, order.pending, valid)
      const reloaded = await reloadProject(editor, valid)
      if (!reloaded) return
      editor.showSaved(reloaded)
      editor.removeDraft()
      setAside(editor, editor.draftsAside, reloaded)
      editor.history.clear()
      close(editor)
    })
  } catch (error) {
    // The service has refused it, and so changed nothing.
    if (sameTask() && !order.pending) close(editor)
    throw error
  }
}

function close(editor: EditorSession) {
  editor.dubbingOrder?.drop()
  editor.recoveryFailed = editor.mayGiveUp = editor.uncertain = false
  editor.error = ''
}

/** Saves the new audio into what the service has by now, unless an earlier attempt has. */
async function placeLegacyAudio(editor: EditorSession, pending: PendingSynthesis, valid: Valid) {
  const result = pending._result!
  const stored = await reloadProject(editor, valid)
  if (!stored || Object.values(stored.tracks).some((block) => trackFileId(block) === result.s3Id)) return
  editor.showSaved(stored)
  const request = renewed(editor, pending)
  const withAudio = nextVersion(stored, (copy) => applyLegacySynthesisResult(copy, request, result))
  await sendProject(editor, withAudio)
}

/** Asks for the pending request's outcome again, and applies it. */
export const recoverSynthesis = (editor: EditorSession) => attempt(editor, () => settle(editor, askAgain))

async function askAgain(order: OpenOrder<PendingSynthesis>) {
  if (order.pending?._attempted) throw new Error('EDITOR_LEGACY_SYNTHESIS_UNKNOWN')
  await order.sendAgain()
}

/** Finds a place for audio that the service made but could not place, and then settles its request. */
export const recoverSynthesisFit = (editor: EditorSession) =>
  attempt(editor, async (pending) => {
    if (!pending._fitPending) return
    editor.pause()
    const reloaded = await editor.whileBusy((valid) => reloadProject(editor, valid))
    if (!reloaded) return
    if (!reloaded.manifest || !answeredRun(reloaded.manifest, pending)) throw new Error(CONFLICT)
    editor.showSaved(reloaded)
    editor.uncertain = false
    editor.alignAudio()
    if (await editor.save()) await settle(editor, askAgain)
  })

async function attempt(editor: EditorSession, recover: (pending: PendingSynthesis) => Promise<void>) {
  const pending = editor.pendingSynthesis
  if (!pending || editor.busy || !editor.project || !editor.owned) return
  const valid = editor.follow()
  try {
    await recover(pending)
    refreshCredits(editor)
  } catch (error) {
    if (valid() && editor.pendingSynthesis) {
      editor.lock(error)
      editor.recoveryFailed = true
      const isPaid = pending._result ?? pending._fitPending
      editor.mayGiveUp = !isPaid || isRefusal(error) || FINAL_FAILURES.includes(messageOf(error))
    }
    throw error
  }
}

/** Gives up a legacy request that has no result. Should it have one after all, it is never applied. */
export function closeLegacySynthesis(editor: EditorSession) {
  const { dubbingOrder: order, pendingSynthesis: pending } = editor
  if (!order || !pending?._legacy || pending._result || editor.busy) return
  // The request of an earlier visit or of another tab may have been answered while the notice was up.
  order.clear()
  order.restore()
  const stored = order.pending
  if (!stored || (stored.requestId === pending.requestId && !stored._result)) close(editor)
}

/** Drops a record that can't be settled. The project may be out of date, so it stays locked until it is opened again. */
export function giveUpSynthesis(editor: EditorSession) {
  const pending = editor.pendingSynthesis
  if (!pending || !editor.mayGiveUp || editor.busy) return
  close(editor)
  editor.uncertain = true
  if (pending.manifestRunContext) rememberGivenUp(editor, pending)
}
