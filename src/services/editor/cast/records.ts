/** The service sends a saved role's voice as a number or a text; one chosen on the device is a text. */
export type VoiceId = string | number
/** A voice of the library, a new clone from the role's own sentences, or a voice that a role already has. */
export type VoiceMode = 'SYSTEM' | 'CLONE_THIS' | 'EXISTING'

export interface CastSegment {
  /** The sentence's number, from 0. */
  index: number
  /** The `speaker` of the cluster that it was heard in. */
  speaker: string
  /** Start and end in milliseconds. */
  bg: number
  eg: number
  text: string
}

/** One speaker that the service heard. */
export interface CastCluster {
  speaker: string
  /** Sentences. */
  count: number
  /** The saved role that sounds like this speaker. */
  suggestedRoleId?: number | null
  /** How sure that is, 0 to 1. */
  confidence?: number | null
  clipUrl?: string | null
  clipDurationMs?: number | null
}

/** A role that the project keeps for all its episodes. */
export interface SavedRole {
  id: number
  name: string
  /** 1 male, 2 female. */
  gender?: number | null
  timbreId?: VoiceId | null
  timbreName?: string | null
  timbreNameEn?: string | null
  auditionUrl?: string | null
  /** The `type` of its voice; 1 for a clone. */
  timbreSource?: number | null
  usableForDestLang?: boolean | null
}

/** What the service found in an episode. */
export interface CastDetail {
  /** 0 awaiting the roles, 1 confirmed, 2 expired, 3 cancelled. */
  castStatus: number
  /** Changes with every scan. */
  castRevision?: string | null
  projectName?: string | null
  projectId?: number | null
  durationMs?: number | null
  videoUrl?: string | null
  destLang?: string | null
  /** Credits for each new clone. */
  cloneVoiceUnitPrice: number
  cloneVoiceRetentionDays?: number | null
  segments: CastSegment[]
  clusters: CastCluster[]
  roles: SavedRole[]
}

/** A role as the user edits it. */
export interface CastRole extends Required<Omit<SavedRole, 'id'>> {
  /** What bindings and overrides call it by. */
  key: string
  /** None for a role that was added on the device. */
  id: number | null
  voiceMode: VoiceMode
  usableForDestLang: boolean
  /** Reserved. */
  cloneSourceSpeaker: null
  /** The sentences that a clone is made from. */
  cloneSampleIndices: number[]
  /** The user chose the voice in this episode. */
  chosenHere?: boolean
}

/** All that the user can change. */
export interface CastEdits {
  roles: CastRole[]
  /** The role key of each speaker. */
  bindings: Record<string, string | null>
  /** Another role key for one sentence, by its index. */
  overrides: Record<number, string | null>
  segments: CastSegment[]
}

/** Credits. */
export interface CastQuote {
  baseCharge: number
  newCloneCount: number
  cloneVoiceUnitPrice: number
  cloneVoiceCharge: number
  totalCharge: number
}

type RoleVoice = { cloneSampleIndices: number[] } | { timbreId: VoiceId | null }

/** What is quoted and confirmed. Two payloads are the same when their JSON texts are. */
export interface CastPayload {
  roles: (Pick<CastRole, 'key' | 'id' | 'name' | 'gender' | 'voiceMode'> & RoleVoice)[]
  segments: { index: number; roleKey: string; text: string }[]
  fingerprint: { segmentCount: number; firstBg: number; lastEg: number; revision: string }
}
