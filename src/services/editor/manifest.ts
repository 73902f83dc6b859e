/** A recognised sentence of the source video. */
export interface SourceUnit {
  sourceUnitId: string
  sourceText: string
  sourceBgMs: number
  sourceEgMs: number
}

export interface TranslationUnit {
  translationUnitId: string
  translatedText: string
  sourceUnitIds: string[]
  revision?: number | null
}

/** A slice of a unit's text in UTF-16 code units; all of it without offsets. */
export interface TextRef {
  entityId: string
  charStart?: number | null
  charEnd?: number | null
}

/** A subtitle row as the service sees it. */
export interface ManifestCue {
  cueId: string
  sourceRefs: TextRef[]
  translationRefs: TextRef[]
  timingUserEdited?: boolean | null
}

/** Where a translation is spoken within its run's audio. */
export interface AudioBinding {
  bindingId: string
  translationUnitId: string
  audioStartMs: number
  audioEndMs: number
  /** 0 to 1. */
  alignmentConfidence: number
}

/** One synthesised voice file and where it plays. */
export interface AudioRun {
  runId: string
  assetS3Id: number
  assetSha256: string
  orderedTranslationUnitIds: string[]
  bindings: AudioBinding[]
  timelineStartMs: number
  uniformSpeed: number
  /** The natural length of the audio. */
  masterDurationMs: number
  manualPlacement?: boolean | null
  /** Changes whenever the run was voiced again. */
  runStateHash: string
  /** JSON of one voice record or a list of them, each naming its voice by `timbreId`, `timbre` or `voiceId`. */
  voiceConfigSnapshot?: string | object | null
}

export interface RunPlacement {
  /** "audio-run:" and the run's id. */
  itemId: string
  startMs: number
  speed: number
  occupiedMs: number
}

/** Whether the service has found every run a place. */
export interface FitRecord {
  lifecycle: 'FINALIZED' | 'DIRTY' | 'ACTION_PENDING'
  /** "SOLVED" once decided. */
  decisionStatus?: string | null
  /** JSON of `{ placements: RunPlacement[] }`. */
  placementOutcomeJson?: string | null
  actionPayloadJson?: string | null
}

/** The service's dubbing plan. The editor never changes it: a new one comes with every reload. */
export interface ManifestV2 {
  schemaVersion: number
  taskId: number
  /** Goes back with every change, beside the digest, so that the service can refuse a stale one. */
  projectRevision: number
  manifestSha256: string
  placementPolicy?: string | null
  placementPolicyVersion?: string | null
  /** Required from schema 3 on. */
  fitRecord?: FitRecord | null
  sourceUnits: SourceUnit[]
  translationUnits: TranslationUnit[]
  subtitleCues: ManifestCue[]
  audioRuns: AudioRun[]
}
