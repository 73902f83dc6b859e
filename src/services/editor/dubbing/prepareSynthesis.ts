import type { EditorSession } from '../EditorSession'
import { findRowAgain, isSubtitleOnlyTask } from '../projectValues'
import { rowFailure } from '../rowFailure'
import { saveIfDirty } from '../session/saving'
import { stillToDub } from './knownDubs'
import { legacySynthesisRequest } from './legacyRequests'
import { manifestRequests } from './manifestRequests'
import type { SynthesisBatch, SynthesisRequest } from './synthesis'

/** Makes the requests that voice one row again, for the user to confirm. */
export async function prepareSynthesis(editor: EditorSession, index: number) {
  const before = editor.editableProject
  const project = await savedProject(editor)
  if (!before || !project) return
  const { requests, count } = usableRequests(editor, findRowAgain(before, index, project))
  const open = stillToDub(editor, requests)
  // A dubbed row is asked for because the user wants it anew.
  editor.synthesis = { requests: open.length > 0 ? open : requests, count }
}

/** The same for every pending row that can be dubbed; audio that rows share is asked for once. */
export async function preparePendingSynthesis(editor: EditorSession) {
  const project = await savedProject(editor)
  if (!project) return
  editor.synthesis = null
  const pending = editor.pendingAudioIndices
  const byAudio = new Map<string | undefined, SynthesisRequest>()
  const failures: string[] = []
  for (const index of pending) {
    try {
      for (const request of usableRequests(editor, index).requests) {
        const audio = request.manifestRunContext?.audioRunId ?? request._legacy?.key
        if (!byAudio.has(audio)) byAudio.set(audio, request)
      }
    } catch (error) {
      const isBlank = !project.rows[index]!.targetText.trim()
      failures.push(rowFailure(isBlank ? 'editor.noTextToDub' : error, index))
    }
  }
  const all = [...byAudio.values()]
  const open = stillToDub(editor, all)
  // Rows that share their audio with an empty one stay due, though they are dubbed, unless the whole dub is stale.
  const areDubbed = failures.length > 0 && !project.staleAudio
  const requests = open.length > 0 || areDubbed ? open : all
  if (requests.length > 0) editor.synthesis = { requests, count: pending.length - failures.length, failures }
  else if (failures.length > 0) throw new Error(failures[0])
}

/** The service voices what it has, so edits are saved first. */
async function savedProject(editor: EditorSession) {
  const valid = editor.follow()
  const project = editor.editableProject
  if (!project || isSubtitleOnlyTask(project.task)) return null
  return (await saveIfDirty(editor)) && valid() ? editor.project : null
}

/** What the user confirmed, for the project as it is now: each answer moves it on. Fails when it would be something else. */
export function renewed(editor: EditorSession, approved: SynthesisRequest): SynthesisRequest {
  try {
    const requests = rowsToAsk(editor, approved).flatMap((index) => requestsOf(editor, index).requests)
    const fresh = requests.find((request) => shown(request) === shown(approved))
    if (fresh) {
      const { manifestRunContext, placementContext, _legacy } = fresh
      return { ...approved, manifestRunContext, placementContext, _legacy }
    }
  } catch {
    // Its rows can't be dubbed together any more.
  }
  throw new Error('EDITOR_DRAFT_CONFLICT')
}

/** The indices of rows that a request can be made from again, beginning with the first that it voices. */
export function rowsToAsk(editor: EditorSession, { _legacy, manifestRunContext }: SynthesisRequest) {
  const { rows } = editor.project!
  const texts = manifestRunContext?.translationTexts ?? {}
  const showsPart = (index: number) => rows[index]!.translationUnitIds?.some((id) => id in texts)
  return _legacy?.rows.slice(0, 1) ?? [...rows.keys()].filter(showsPart)
}

/** What the user confirmed of a request, and the state that it was confirmed for. */
function shown({ manifestRunContext: run, _legacy: target, ...request }: SynthesisRequest) {
  const audio = run ? [run.audioRunId, run.translationTexts] : [target?.rows, target?.cueIds]
  const state = request._approvedRunHash ?? request._approvedPendingUnit
  return JSON.stringify([request.text, request.timbre, request.language, audio, state])
}

function usableRequests(editor: EditorSession, index: number) {
  const batch = requestsOf(editor, index)
  if (batch.requests.length === 0) throw new Error('EDITOR_AUDIO_RELATION_MISSING')
  if (batch.requests.some(({ text }) => !text)) throw new Error('videoEditor.noValidSubtitlesToCompose')
  if (batch.requests.some(({ timbre }) => !timbre)) throw new Error('videoEditor.pleaseSelectTimbre')
  return batch
}

function requestsOf(editor: EditorSession, index: number): SynthesisBatch {
  const project = editor.project!
  const row = project.rows[index]
  if (!row) throw new Error('videoEditor.subtitleOps.subtitleNotFound')
  return project.manifest
    ? manifestRequests(project, project.manifest, row)
    : legacySynthesisRequest(editor, project, index)
}
