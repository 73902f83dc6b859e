import { inOneTab } from '@/session/inOneTab'
import type { EditorSession, Valid } from '../EditorSession'
import { rowFailure } from '../rowFailure'
import { checkUnchangedOnService } from '../session/saving'
import { LEGACY_SPEED_RANGE } from '../speedRanges'
import { renewed } from './prepareSynthesis'
import {
  dubbingKey,
  refreshCredits,
  settleSynthesis,
  synthesisRecord,
  takeUpSynthesis,
} from './settleSynthesis'
import type { PendingSynthesis, SynthesisRequest } from './synthesis'

/** Sends confirmed requests one after another; the first failure ends the batch. */
export async function confirmSynthesis(editor: EditorSession, requests: SynthesisRequest[]) {
  if (!editor.editable || requests.length === 0) return
  const valid = editor.follow()
  editor.synthesis = null
  editor.batchingSynthesis = true
  try {
    const lock = `wembix-dubbing:${editor.ownerId}:${editor.taskId}`
    if (!(await inOneTab(lock, () => sendEach(editor, requests, valid))))
      throw new Error('EDITOR_DRAFT_CONFLICT')
    if (valid() && !editor.uncertain) tellHurried(editor, requests)
  } finally {
    if (valid()) editor.batchingSynthesis = false
    refreshCredits(editor)
  }
}

/** Nothing is lost when a voice needs more time than it has, but the user has to know. */
function tellHurried(editor: EditorSession, requests: SynthesisRequest[]) {
  const dubbed = requests.flatMap(({ _legacy }) => _legacy?.rows[0] ?? [])
  const hurried = dubbed.find((row) => editor.cueAudioSettings(row)?.speed === LEGACY_SPEED_RANGE.max)
  if (hurried !== undefined) throw new Error(rowFailure('editor.voiceHurried', hurried))
}

async function sendEach(editor: EditorSession, requests: SynthesisRequest[], valid: Valid) {
  for (const approved of requests) {
    // Or the service would charge again for what another tab has dubbed meanwhile.
    if (approved._legacy) await checkUnchangedOnService(editor, valid)
    if (!valid() || editor.uncertain) return
    takeUpSynthesis(editor)
    if (editor.pendingSynthesis) return
    const request = await orderOf(editor, renewed(editor, approved))
    if (!valid()) return
    synthesisRecord(editor).store(request)
    editor.pendingSynthesis = request
    await settleSynthesis(editor)
  }
}

/** Asked for again, work that was given up without an answer keeps its id, so that the two can't both be charged. */
async function orderOf(
  { library, taskId }: EditorSession,
  request: SynthesisRequest,
): Promise<PendingSynthesis> {
  const { manifestRunContext: context } = request
  if (!context) return { ...request, _attempted: true }
  const operationId = await library.paid.begin({ key: dubbingKey(taskId, request) })
  return { ...request, manifestRunContext: { ...context, operationId } }
}
