import type { VoiceRecord } from '../../src/session/records.ts'
import type { StoredFile } from '../records.ts'
import type { Names } from '../Seed.ts'

export const [MALE, FEMALE] = [1, 2]
export const [SYSTEM, CLONED, DESIGNED] = [0, 1, 3]
export const [USABLE, TRAINING, FAILED] = [0, 2, 3]

/** A voice as the service keeps it: its record, and what the record doesn't tell. */
export interface Voice extends VoiceRecord {
  supportedLanguages: string[]
  /** How high it speaks, in hertz. */
  pitch: number
  /** What a listener hears of it; without one, a greeting in the voice. */
  sample?: StoredFile
  /** Why it could not be made. */
  failure?: Names
}

/** A voice that a user has cloned or designed. */
export interface OwnVoice extends Voice {
  owner: number
  timbreUserId: number
  /** The project whose role it was cloned for; such a voice is not listed among the user's own. */
  groupId?: number
  /** Milliseconds since 1970. */
  createTime: number
  /** When its training began, by the task clock; absent once its sample is made. */
  trainingSince?: number
}

/** How many voices a user may make, and has made. Deleting a voice gives no slot back. */
export interface VoiceSlots {
  plan: number
  packs: number
  used: number
}
