import { isRefusal } from '@/session/isRefusal'
import { takeOverMix } from '../audioBlocks'
import { rememberDubs } from '../dubbing/knownDubs'
import { editorConfigPayload, payloadText } from '../editorConfigPayload'
import type { EditorSession, Valid } from '../EditorSession'
import { loadEditorProject } from '../loadEditorProject'
import type { ManifestV2 } from '../manifest'
import type { EditorProject } from '../project'
import { speaksItsText } from '../rowText'
import { persist } from './drafts'
import { draftOf, type EditorDraft } from './editorDraft'
import { ensureMedia } from './media'
import { editableParts, taskChoices } from './projectVersions'

const CONFLICT = 'EDITOR_DRAFT_CONFLICT'

/** The edits of each save, by the last step of the history before it. An undo to there takes them from the service again. */
const savedDrafts = new WeakMap<EditorProject, EditorDraft>()
/** What the service had with each plan that an undo has left, as the text of the save payload. */
const savedTexts = new WeakMap<ManifestV2, string>()

export async function sendProject({ library, taskId }: EditorSession, project: EditorProject) {
  await library.api(`/task/${taskId}/editor-config`, 'PUT', editorConfigPayload(project))
}

/** The project as the service has it now; none when the session has moved on. */
export async function reloadProject(editor: EditorSession, valid: Valid) {
  if (!valid() || !editor.project) return undefined
  const { width, height } = editor.project
  const task = await editor.fetchTask()
  return valid() ? loadEditorProject(task, width, height) : undefined
}

/** Requests for a project without a plan name no revision, so only the app can tell that they come from a stale copy. */
export async function checkUnchangedOnService(editor: EditorSession, valid: Valid) {
  const stored = await reloadProject(editor, valid)
  if (!stored || payloadText(stored) === editor.saved) return
  editor.lock(CONFLICT)
  throw new Error(CONFLICT)
}

/** Saves the project and goes on with what the service made of it. */
export async function save(editor: EditorSession) {
  const project = editor.editableProject
  if (!project) return false
  const due = editor.pendingAudioIndices
  return await editor.changeService(async (valid) => {
    if (!project.manifest) await checkUnchangedOnService(editor, valid)
    if (!valid()) return false
    rememberDubs(editor)
    await sendProject(editor, withDueRows(project, due))
    const reloaded = await reloadProject(editor, valid)
    if (!reloaded) return false
    const before = editor.history.undoStack.at(-1)
    if (before && !savedDrafts.has(before)) {
      // A redo across a save edits another plan than the one that an undo leads back to.
      const undone = before.manifest === project.manifest
      savedDrafts.set(before, { ...draftOf(project, editor.saved), undone })
    }
    editor.showSaved(reloaded)
    editor.removeDraft()
    return true
  })
}

/** The service ties rows and voices anew to its plan, after which nobody could tell who shared audio with a changed row. */
function withDueRows(project: EditorProject, due: number[]): EditorProject {
  if (!project.manifest || due.length === 0) return project
  const rows = project.rows.map((row, index) =>
    due.includes(index) && speaksItsText(project, row) ? { ...row, ttsText: '' } : row,
  )
  return { ...project, rows }
}

/** False when there was something to save and the save did not run to its end. */
export const saveIfDirty = async (editor: EditorSession) => !editor.dirty || (await save(editor))

/** Takes one step through the history. Across a save, the service first goes back to the plan of that time. */
export async function restoreHistory(editor: EditorSession, from: EditorProject[], to: EditorProject[]) {
  const present = editor.editableProject
  const snapshot = from.at(-1)
  if (!present || !snapshot) return
  if (present.manifest) savedTexts.set(present.manifest, editor.saved)
  const valid = editor.follow()
  editor.pause()
  const restored =
    present.manifest &&
    snapshot.manifest &&
    present.manifest.projectRevision !== snapshot.manifest.projectRevision
      ? await restoreRevision(editor, present.manifest, snapshot)
      : revived(snapshot, present)
  if (!restored || !valid()) return
  from.pop()
  to.push(present)
  // The way back leads across the same save.
  const savedDraft = savedDrafts.get(snapshot)
  if (savedDraft) savedDrafts.set(present, savedDraft)
  editor.showEdited(restored)
}

function revived(snapshot: EditorProject, { task, manifest }: EditorProject): EditorProject {
  return { ...snapshot, task: { ...task, ...taskChoices(snapshot.task) }, manifest }
}

/** What a redo leads to, as edits of the plan that it brings back. */
function redoneDraft({ history }: EditorSession, snapshot: EditorProject): EditorDraft | undefined {
  const base = history.redoStack.includes(snapshot) && savedTexts.get(snapshot.manifest!)
  return base ? { ...draftOf(snapshot, base), undone: false } : undefined
}

function restoreRevision(editor: EditorSession, present: ManifestV2, snapshot: EditorProject) {
  const draft = savedDrafts.get(snapshot) ?? redoneDraft(editor, snapshot)
  // Whoever leaves before the end can restore it. All that can be unsaved here is an earlier undo.
  if (draft) persist(editor, draft)
  rememberDubs(editor)
  return editor.changeService(async (valid) => {
    try {
      await editor.library.api(`/task/${editor.taskId}/editor-manifest/restore`, 'POST', {
        expectedProjectRevision: present.projectRevision,
        expectedManifestSha256: present.manifestSha256,
        targetProjectRevision: snapshot.manifest?.projectRevision,
      })
    } catch (error) {
      // Nothing was taken back, and the draft would later go over what another tab has saved.
      if (draft && valid() && isRefusal(error)) editor.persist()
      throw error
    }
    const reloaded = await reloadProject(editor, valid)
    if (!reloaded) return undefined
    const restored = samePlan(reloaded, snapshot)
      ? revived(snapshot, reloaded)
      : aroundPlan(reloaded, snapshot)
    if (editor.available) await ensureMedia(editor, valid, restored)
    if (valid()) editor.saved = payloadText(reloaded)
    return restored
  })
}

/** The snapshot's rows and voices were edited on this very plan, so what was not saved of them still fits it. */
function samePlan(first: EditorProject, second: EditorProject) {
  return contentOf(first) === contentOf(second)
}

/** Rows and voices as the service has them, and all that the plan does not know from the snapshot. */
function aroundPlan(reloaded: EditorProject, snapshot: EditorProject): EditorProject {
  const tracks = structuredClone(reloaded.tracks)
  takeOverMix(tracks, snapshot.tracks)
  return { ...reloaded, ...editableParts(snapshot), rows: reloaded.rows, tracks }
}

function contentOf({ manifest }: EditorProject) {
  return JSON.stringify([
    manifest?.sourceUnits,
    manifest?.translationUnits,
    manifest?.subtitleCues,
    manifest?.audioRuns,
  ])
}
