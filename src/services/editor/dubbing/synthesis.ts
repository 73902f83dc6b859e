import type { SynthesisResult } from './dubbingOrder'
import type { PlacementContext } from './legacyRequests'

/** Which run to voice, and against which state of the plan. */
export interface ManifestRunContext {
  /** The service answers and charges one id once. The request gets it when it is confirmed. */
  operationId: string
  expectedProjectRevision: number
  expectedManifestSha256: string
  /** A run's id, or "new:" and the id of a translation unit that no run voices yet. */
  audioRunId: string
  /** By translation unit id. */
  translationTexts: Record<string, string>
}

/** Where the app puts the new audio of a legacy project. */
export interface LegacyTarget {
  /** The voice block to fill, and those that it takes the place of as well. */
  key: string
  replaced: string[]
  /** The indices of the rows that the audio covers, their ids, and their span in ms. */
  rows: number[]
  cueIds: string[]
  start: number
  end: number
}

/** One request for new audio. Fields that begin with "_" stay on the device. */
export interface SynthesisRequest {
  text: string
  timbre: string
  language: string
  /** The time that the audio should fill. */
  durationMs: number
  manifestRunContext?: ManifestRunContext
  placementContext?: PlacementContext
  _legacy?: LegacyTarget
  /** The run's state when the user was shown the request. */
  _approvedRunHash?: string
  /** The file of the run's audio at that time. */
  _previousAsset?: number
  /** JSON of the id, revision and text that a unit without a run had then. */
  _approvedPendingUnit?: string
}

/** Requests that wait for the user's confirmation. */
export interface SynthesisBatch {
  requests: SynthesisRequest[]
  /** The rows or units that they cover. */
  count: number
  /** Why other rows can't be dubbed; each message tells its row. */
  failures?: string[]
}

/** A confirmed request, kept on the device until its result is part of the project. */
export interface PendingSynthesis extends SynthesisRequest {
  /** Legacy: it may have reached the service, and is never sent again. */
  _attempted?: boolean
  /** Legacy: what the device alone calls it. */
  requestId?: string
  _result?: SynthesisResult
  /** The audio is made but has no place yet. */
  _fitPending?: boolean
}
