import { Model } from '@/session/Model'
import type { EditorProject } from '../project'

const MOST_STEPS = 60

/** The project as it was before each step, and after each undone one; the newest last. */
export class History extends Model {
  undoStack: EditorProject[] = []
  redoStack: EditorProject[] = []

  record(before: EditorProject) {
    this.undoStack = [...this.undoStack, before].slice(-MOST_STEPS)
    this.redoStack = []
  }

  clear() {
    this.undoStack = []
    this.redoStack = []
  }
}
