import { ServiceError } from '@/platform/ServiceError'
import { isRefusal } from '@/session/isRefusal'
import { messageOf } from '@/session/messageOf'
import type { EditorSession } from '../EditorSession'
import type { EditorProject } from '../project'
import { rowNeedsDubbing } from '../rowText'
import { reloadProject } from '../session/saving'
import { rememberGivenUp } from './knownDubs'
import { holdsTexts } from './manifestRequests'
import { synthesisRecord } from './pendingSynthesis'
import { AWAITS_PLACEMENT, closeRecord, refreshCredits, settleSynthesis } from './settleSynthesis'
import type { ManifestRunContext, PendingSynthesis } from './synthesis'

const CONFLICT = 'EDITOR_DRAFT_CONFLICT'
const DEFINITE_FAILURES = [
  CONFLICT,
  'EDITOR_SYNTHESIS_INCOMPLETE',
  'EDITOR_AUDIO_RELATION_MISSING',
  'videoEditor.alignment.noAvailableDuration',
]

/** Asks for the pending request's outcome again, and applies it. */
export const recoverSynthesis = (editor: EditorSession) => attempt(editor, () => settleSynthesis(editor))

/** Finds a place for audio that the service made but could not place, and then settles its request. */
export async function recoverSynthesisFit(editor: EditorSession) {
  const pending = editor.pendingSynthesis
  if (!pending?._fitPending || editor.busy || !editor.project) return
  const valid = editor.follow()
  await attempt(editor, async () => {
    const context = pending.manifestRunContext
    if (!context) throw new Error(CONFLICT)
    editor.pause()
    const reloaded = await editor.whileBusy(() => reloadProject(editor, valid))
    if (!reloaded || !valid()) return
    if (!awaitsPlacement(reloaded, context)) throw new Error(CONFLICT)
    editor.showSaved(reloaded)
    editor.uncertain = false
    editor.alignAudio()
    if (await editor.save()) await settleSynthesis(editor)
  })
}

/** Rows that other runs speak may well be pending: the batch ended before their turn. */
function awaitsPlacement(project: EditorProject, { audioRunId, translationTexts }: ManifestRunContext) {
  const { manifest, rows } = project
  const undubbed = rows.some(
    ({ audioRunIds }, index) =>
      audioRunIds?.length === 1 && audioRunIds[0] === audioRunId && rowNeedsDubbing(project, index),
  )
  if (!manifest || undubbed) return false
  return manifest.audioRuns.some((run) => run.runId === audioRunId) && holdsTexts(manifest, translationTexts)
}

async function attempt(editor: EditorSession, recover: () => Promise<void>) {
  const valid = editor.follow()
  try {
    await recover()
    refreshCredits(editor)
  } catch (error) {
    if (valid() && editor.pendingSynthesis) {
      editor.lock(error)
      editor.recoveryFailed = true
      editor.mayGiveUp = mayGiveUp(error, editor.pendingSynthesis)
    }
    throw error
  }
}

/** Nothing that is paid is lost by it, or trying again can't help. */
function mayGiveUp(error: unknown, { _fitPending, _result }: PendingSynthesis) {
  const refused = isRefusal(error) && !(error instanceof ServiceError && error.code === AWAITS_PLACEMENT)
  return refused || DEFINITE_FAILURES.includes(messageOf(error)) || !(_result ?? _fitPending)
}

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
  if (!editor.pendingSynthesis || !editor.mayGiveUp || editor.busy) return
  synthesisRecord(editor).remove(editor.pendingSynthesis)
  if (editor.pendingSynthesis.manifestRunContext) rememberGivenUp(editor, editor.pendingSynthesis)
  editor.pendingSynthesis = null
  editor.recoveryFailed = editor.mayGiveUp = false
}
