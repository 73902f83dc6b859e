import { isRefusal } from '@/session/isRefusal'
import { messageOf } from '@/session/messageOf'
import type { EditorSession } from '../EditorSession'
import { reloadProject } from '../session/saving'
import { rememberGivenUp } from './knownDubs'
import { answeredRun } from './manifestRequests'
import { closeRecord, refreshCredits, settleSynthesis, synthesisRecord } from './settleSynthesis'
import type { PendingSynthesis } from './synthesis'

const CONFLICT = 'EDITOR_DRAFT_CONFLICT'
const DEFINITE_FAILURES = [
  CONFLICT,
  'EDITOR_SYNTHESIS_INCOMPLETE',
  'videoEditor.alignment.noAvailableDuration',
]

/** Asks for the pending request's outcome again, and applies it. */
export const recoverSynthesis = (editor: EditorSession) =>
  attempt(editor, async ({ _attempted, _result }) => {
    // Without a request id it would be charged again.
    if (_attempted && !_result) throw new Error('EDITOR_LEGACY_SYNTHESIS_UNKNOWN')
    await settleSynthesis(editor)
  })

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
    if (await editor.save()) await settleSynthesis(editor)
  })

async function attempt(editor: EditorSession, recover: (pending: PendingSynthesis) => Promise<void>) {
  const pending = editor.pendingSynthesis
  if (!pending || editor.busy || !editor.project) return
  const valid = editor.follow()
  try {
    await recover(pending)
    refreshCredits(editor)
  } catch (error) {
    if (valid() && editor.pendingSynthesis) {
      editor.lock(error)
      editor.recoveryFailed = true
      editor.mayGiveUp = mayGiveUp(error, pending)
    }
    throw error
  }
}

/** Nothing that is paid is lost by it, or trying again can't help. */
const mayGiveUp = (error: unknown, { _fitPending, _result }: PendingSynthesis) =>
  isRefusal(error) || DEFINITE_FAILURES.includes(messageOf(error)) || !(_result ?? _fitPending)

/** Gives up a legacy request that has no result. Should it have one after all, it is never applied. */
export function closeLegacySynthesis(editor: EditorSession) {
  const pending = editor.pendingSynthesis
  if (!pending?._legacy || pending._result || editor.busy) return
  // The request of an earlier visit or of another tab may have been answered while the notice was up.
  const stored = synthesisRecord(editor).latest(pending)
  if (stored?._result) editor.pendingSynthesis = stored
  else closeRecord(editor, pending)
}

/** Drops a record that can't be settled. The project may be out of date, so it stays locked until it is opened again. */
export function giveUpSynthesis(editor: EditorSession) {
  const pending = editor.pendingSynthesis
  if (!pending || !editor.mayGiveUp || editor.busy) return
  closeRecord(editor, pending)
  editor.uncertain = true
  if (pending.manifestRunContext) rememberGivenUp(editor, pending)
}
