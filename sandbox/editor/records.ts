import type { AudioRun, ManifestV2 } from '../../src/services/editor/manifest.ts'
import type { AudioBlocks, EditorTask, SubtitleRow } from '../../src/services/editor/project.ts'

/** How a project differs from that of an ordinary task. */
export interface ProjectShape {
  /** It was dubbed before there were plans. */
  legacy?: boolean
  /** The dub outlasts the video, and this fills the picture meanwhile. */
  tail?: 'FREEZE_LAST_FRAME' | 'HOLD_STABLE_RANGE'
  rows?: number
  /** Only so many rows have a voice file of their own; later ones share one where they say the same. */
  ownFiles?: number
}

export interface Run extends AudioRun {
  /** What its audio says, which an edit of its units leaves behind. */
  spokenText: string
}

export interface Manifest extends ManifestV2 {
  audioRuns: Run[]
}

/** A dubbing plan with its rows, and the blocks whose volumes and fades go with its runs. */
export interface Plan {
  manifest: Manifest
  rows: SubtitleRow[]
  tracks: AudioBlocks
}

/** A plan as a task's record carries it. */
export type PlanTexts = Record<'editorManifestV2' | 'subtitleInfo' | 'destTrackInfo', string>

/** What the editor reads of a task beside the fields of every work. */
export type ProjectFields = Omit<EditorTask, 'id' | 'taskType' | 'status' | keyof PlanTexts> &
  Partial<PlanTexts>

/** A voice file and what it says. */
export interface Take {
  fileId: number
  sha256: string
  durationMs: number
  text: string
  timbre: string
}
