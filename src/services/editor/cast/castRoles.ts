import type { VoiceRecord } from '@/session/records'
import type { CastRole, CastSegment, SavedRole } from './records'

/** How much of a role's speech a clone is made from, in milliseconds. */
export const CLONE_MS = { least: 5000, most: 30_000 }
export const LONGEST_ROLE_NAME = 64
const HIGH_CONFIDENCE = 0.7

/** What a role holds in place of a voice while that is still to be cloned. */
export const NEW_CLONE = {
  voiceMode: 'CLONE_THIS',
  timbreId: null,
  timbreName: null,
  timbreNameEn: null,
  auditionUrl: null,
  timbreSource: 1,
  usableForDestLang: true,
} as const

let lastKey = 0

export function nextRoleKey() {
  return `r_${++lastKey}`
}

/** Keys of an earlier run are never given out again. */
export function reserveRoleKeys(keys: string[]) {
  for (const key of keys) lastKey = Math.max(lastKey, Number(/^r_(\d+)$/.exec(key)?.[1] ?? 0))
}

export function roleFromServer(saved: Omit<SavedRole, 'id'> & { id: number | null }): CastRole {
  const timbreId = saved.timbreId ?? null
  return {
    key: nextRoleKey(),
    id: saved.id,
    name: saved.name,
    gender: saved.gender ?? null,
    voiceMode: timbreId === null ? 'SYSTEM' : 'EXISTING',
    timbreId,
    timbreName: saved.timbreName ?? null,
    timbreNameEn: saved.timbreNameEn ?? null,
    auditionUrl: saved.auditionUrl ?? null,
    timbreSource: saved.timbreSource ?? null,
    usableForDestLang: saved.usableForDestLang !== false,
    cloneSourceSpeaker: null,
    cloneSampleIndices: [],
  }
}

/** A role's voice as a record of the catalogue, taken to speak the language. */
export function voiceOfRole(role: CastRole, language: string): VoiceRecord {
  return {
    id: String(role.timbreId),
    name: role.timbreName ?? role.name,
    nameEn: role.timbreNameEn,
    auditionUrl: role.auditionUrl,
    langName: '',
    supportedLanguages: [language],
    type: role.timbreSource ?? 0,
  }
}

export function totalMs(segments: CastSegment[]) {
  return segments.reduce((sum, { bg, eg }) => sum + Math.max(0, eg - bg), 0)
}

export function isCloneLength(ms: number) {
  return ms >= CLONE_MS.least && ms <= CLONE_MS.most
}

export function isHighConfidence(confidence: number | null | undefined) {
  return (confidence ?? 0) >= HIGH_CONFIDENCE
}
