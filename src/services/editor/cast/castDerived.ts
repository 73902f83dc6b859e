import { isCloneLength, totalMs } from './castRoles'
import type { CastEdits, CastPayload, CastRole, CastSegment } from './records'

export function roleByKey({ roles }: CastEdits, key: string | null | undefined) {
  return roles.find((role) => role.key === key)
}

/** A sentence follows its speaker, unless it was given a role of its own. */
export function resolveRoleKey({ overrides, bindings }: CastEdits, { index, speaker }: CastSegment) {
  return overrides[index] || bindings[speaker] || null
}

export function resolveRole(cast: CastEdits, segment: CastSegment) {
  return roleByKey(cast, resolveRoleKey(cast, segment))
}

/** The roles that speak at least one sentence. */
export function usedRoles(cast: CastEdits) {
  const keys = new Set(cast.segments.map((segment) => resolveRoleKey(cast, segment)))
  return cast.roles.filter(({ key }) => keys.has(key))
}

export function cloneCandidatesForRole(cast: CastEdits, key: string) {
  return cast.segments.filter((segment) => resolveRoleKey(cast, segment) === key && segment.eg > segment.bg)
}

/** Those of some sentences that a clone of the role can be made from, each once, in the order given. */
export function cloneSamplesOf(cast: CastEdits, key: string, indices: number[]) {
  const candidates = new Map(cloneCandidatesForRole(cast, key).map((segment) => [segment.index, segment]))
  return [...new Set(indices)].flatMap((index) => candidates.get(index) ?? [])
}

/** A sample whose sentence went to another role no longer counts. */
export function validCloneSampleIndices(cast: CastEdits, { key, cloneSampleIndices }: CastRole) {
  return cloneSamplesOf(cast, key, cloneSampleIndices).map(({ index }) => index)
}

export function roleHasVoice(cast: CastEdits, role: CastRole) {
  if (role.voiceMode !== 'CLONE_THIS') return role.timbreId !== null && role.usableForDestLang
  return isCloneLength(totalMs(cloneSamplesOf(cast, role.key, role.cloneSampleIndices)))
}

/** The other roles that have a voice. */
export function voicedRolesBeside({ roles }: CastEdits, key: string) {
  return roles.filter((role) => role.key !== key && role.timbreId !== null)
}

export function excludeIdsForRole(cast: CastEdits, key: string) {
  return voicedRolesBeside(cast, key).map(({ timbreId }) => String(timbreId))
}

/** Tells one scan of an episode from another. */
export function segmentFingerprint(segments: CastSegment[], revision: string) {
  return { count: segments.length, firstBg: segments[0]?.bg ?? 0, lastEg: segments.at(-1)?.eg ?? 0, revision }
}

export function buildPayload(cast: CastEdits, revision: string): CastPayload {
  const { count, ...span } = segmentFingerprint(cast.segments, revision)
  return {
    roles: usedRoles(cast).map((role) => {
      const { key, id, name, gender, voiceMode, timbreId } = role
      const voice =
        voiceMode === 'CLONE_THIS'
          ? { cloneSampleIndices: validCloneSampleIndices(cast, role) }
          : { timbreId }
      return { key, id, name, gender, voiceMode, ...voice }
    }),
    segments: cast.segments.map((segment) => ({
      index: segment.index,
      roleKey: resolveRoleKey(cast, segment) ?? '',
      text: segment.text ?? '',
    })),
    fingerprint: { segmentCount: count, ...span },
  }
}
