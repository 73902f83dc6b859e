import type { EditorSession } from '../EditorSession'
import type { EditorProject } from '../project'
import { findRowAgain, isSubtitleOnlyTask, taskWideVoice } from '../projectValues'
import { rowFailure } from '../rowFailure'
import { voiceOfRow } from '../rowText'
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
  const { requests, count } = batchOf(editor, project, findRowAgain(before, index, project))
  editor.synthesis = { requests: stillToDub(editor, requests), count }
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
      for (const request of batchOf(editor, project, index).requests) {
        const audio = request.manifestRunContext?.audioRunId ?? request._legacy?.key
        if (!byAudio.has(audio)) byAudio.set(audio, request)
      }
    } catch (error) {
      const isBlank = !project.rows[index]!.targetText.trim()
      failures.push(rowFailure(isBlank ? 'editor.noTextToDub' : error, index))
    }
  }
  const requests = stillToDub(editor, [...byAudio.values()])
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

function batchOf(editor: EditorSession, project: EditorProject, index: number): SynthesisBatch {
  const { task, manifest, rows } = project
  const row = rows[index]
  if (!row) throw new Error('videoEditor.subtitleOps.subtitleNotFound')
  if (!manifest) return legacySynthesisRequest(editor, project, index)
  const timbre = taskWideVoice(task) || voiceOfRow(project, row)
  if (!timbre) throw new Error('videoEditor.pleaseSelectTimbre')
  return manifestRequests(manifest, row, { timbre, language: task.destLang ?? '' })
}
