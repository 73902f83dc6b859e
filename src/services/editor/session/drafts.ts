import { markRaw } from 'vue'
import { uuid4 } from '@/platform/uuid4'
import type { EditorSession, Valid } from '../EditorSession'
import type { EditorProject } from '../project'
import { draftOf, isDraft, showsTheSame, withDraft, type EditorDraft } from './editorDraft'
import { mergeDraft } from './mergeDraft'
import { nextVersion } from './projectVersions'

export interface StoredDraft extends EditorDraft {
  key: string
}

/** The task's drafts on the device, the newest first. There are several when it was edited in several tabs. */
export async function storedDrafts(editor: EditorSession, valid: Valid): Promise<StoredDraft[]> {
  const stored = await editor.platform.readLargeDrafts?.(
    editor.ownerId,
    `${editor.draftKey()}:`,
    () => valid() && (editor.draftFailed = true),
  )
  return (stored ?? [])
    .flatMap(([key, draft]) => (isDraft(draft) ? markRaw({ ...draft, key }) : []))
    .toSorted((first, second) => second.editedAt - first.editedAt)
}

/** Goes on with the newest draft that fits the saved project. The others wait until the user restores or discards them. */
export function resumeDrafts(editor: EditorSession, drafts: StoredDraft[]) {
  const saved = editor.project!
  // An open re-dub is settled on the project that it was asked for.
  const resumed = editor.pendingSynthesis ? undefined : drafts.find(({ base }) => base === editor.saved)
  if (resumed) {
    editor.show(withDraft(saved, resumed))
    editor.storedDraftKey = resumed.key
  }
  const others = drafts.filter((draft) => draft !== resumed)
  setAside(editor, others, saved)
}

const merged = (project: EditorProject, draft: EditorDraft) =>
  nextVersion(project, (copy) => mergeDraft(copy, draft))

/** Offers the drafts that add anything to the project, and removes the others. */
export function setAside(editor: EditorSession, drafts: StoredDraft[], saved: EditorProject) {
  const shown = editor.project!
  editor.draftsAside = []
  for (const draft of drafts) {
    const kept = withDraft(saved, draft)
    // The first is what a save leaves behind whose end the user did not see, the last an undo that never arrived.
    const addsNothing =
      showsTheSame(kept, saved) ||
      showsTheSame(merged(shown, draft), shown) ||
      (draft.undone && showsTheSame(merged(kept, draftOf(saved, draft.base)), saved))
    if (addsNothing) remove(editor, draft.key)
    else editor.draftsAside.push(draft)
  }
}

/**
 * Each state goes under a key of its own and removes only the state that it was made from. So no tab can overwrite or
 * remove edits that it has not seen. The edit stands also when the device can't keep it.
 */
export function persist(editor: EditorSession, draft?: EditorDraft) {
  if (!editor.project || !editor.owned) return
  const key = `${editor.draftKey()}:${uuid4()}`
  try {
    editor.platform.storeDraft?.(editor.ownerId, key, draft ?? draftOf(editor.project, editor.saved))
  } catch {
    editor.draftFailed = true
    return
  }
  removeDraft(editor)
  editor.storedDraftKey = key
}

export function removeDraft(editor: EditorSession) {
  if (editor.storedDraftKey) remove(editor, editor.storedDraftKey)
  editor.storedDraftKey = ''
}

/** Adds the edits of the first draft that was set aside, as one step that can be undone. */
export function restoreDraft(editor: EditorSession) {
  const [draft] = editor.draftsAside
  if (!draft || !editor.editable) return
  editor.change((project) => mergeDraft(project, draft))
  discardDraft(editor)
}

export function discardDraft(editor: EditorSession) {
  const draft = editor.draftsAside.shift()
  if (draft) remove(editor, draft.key)
}

function remove({ platform, ownerId }: EditorSession, key: string) {
  platform.removeDraft?.(ownerId, key)
}
