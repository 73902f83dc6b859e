import type { PlatformAdapter } from '@/platform/types'
import { segmentFingerprint } from './castDerived'
import { NEW_CLONE, nextRoleKey, reserveRoleKeys } from './castRoles'
import type { CastEdits, CastRole } from './records'

const VERSION = 2

/** The unconfirmed work on one episode, as the device keeps it. */
interface CastDraft extends Omit<CastEdits, 'segments'> {
  version: number
  taskId: number
  /** The scan that the work was done on. */
  fingerprint: ReturnType<typeof segmentFingerprint>
  /** By sentence index. */
  segmentTexts: Record<number, string | null>
  /** Milliseconds since 1970. */
  savedAt: number
}

/** The draft of one user's cast of one task. A device without room costs the draft, never the edit. */
export function castDraftStore(platform: PlatformAdapter, owner: number, taskId: number) {
  const key = `cast:${taskId}`

  function save({ roles, bindings, overrides, segments }: CastEdits, revision: string) {
    const draft: CastDraft = {
      version: VERSION,
      taskId,
      fingerprint: segmentFingerprint(segments, revision),
      // An address expires.
      roles: roles.map((role) => ({ ...role, auditionUrl: null })),
      bindings,
      overrides,
      segmentTexts: Object.fromEntries(segments.map(({ index, text }) => [index, text ?? ''])),
      savedAt: Date.now(),
    }
    quietly(() => platform.storeDraft?.(owner, key, draft))
  }

  /** What the draft makes of the cast that was just loaded; nothing when there is none that fits it whole. */
  function restore(loaded: CastEdits, revision: string) {
    const draft = platform.loadDraft?.(owner, key) as CastDraft | null | undefined
    if (draft === undefined) return undefined
    const edits = draft && fits(draft, loaded, revision) ? applied(draft, loaded) : undefined
    if (!edits) clear()
    return edits
  }

  function clear() {
    quietly(() => platform.removeDraft?.(owner, key))
  }

  /** What the device holds now; it changes with every edit, in whichever tab. */
  const text = () => JSON.stringify(platform.loadDraft?.(owner, key) ?? null)

  return { save, restore, clear, text }
}

function fits(
  { version, fingerprint, roles, ...maps }: CastDraft,
  { segments }: CastEdits,
  revision: string,
) {
  const now = Object.entries(segmentFingerprint(segments, revision))
  return (
    version === VERSION &&
    now.every(([field, value]) => Object(fingerprint)[field] === value) &&
    Array.isArray(roles) &&
    roles.every((role) => typeof role?.key === 'string' && typeof role.name === 'string') &&
    [maps.bindings, maps.overrides, maps.segmentTexts].every(isTextMap)
  )
}

function isTextMap(map: unknown) {
  const values = Object.values(map ?? {})
  return (
    typeof (map ?? {}) === 'object' && values.every((value) => value === null || typeof value === 'string')
  )
}

function applied(draft: CastDraft, loaded: CastEdits): CastEdits {
  const bindings = draft.bindings ?? {}
  const overrides = draft.overrides ?? {}
  const texts = draft.segmentTexts ?? {}
  // Also the keys of roles that are gone: a sentence bound to one must not fall to the next new role.
  const keys = [...draft.roles.map(({ key }) => key), ...Object.values(bindings), ...Object.values(overrides)]
  reserveRoleKeys(keys.filter((key) => key !== null))
  const savedSince = loaded.roles.filter(({ id }) => !draft.roles.some((role) => role.id === id))
  return {
    roles: [
      ...draft.roles.flatMap((role) => merged(normalizeCastRole(role), loaded.roles) ?? []),
      ...savedSince.map((role) => ({ ...role, key: nextRoleKey() })),
    ],
    bindings,
    overrides,
    segments: loaded.segments.map((segment) =>
      segment.index in texts ? { ...segment, text: texts[segment.index] ?? '' } : segment,
    ),
  }
}

/** A saved role is as the service has it, but for a voice chosen here. It is gone when the service no longer has it. */
function merged(stored: CastRole, savedRoles: CastRole[]): CastRole | undefined {
  if (stored.id === null) return stored
  const saved = savedRoles.find(({ id }) => id === stored.id)
  if (!saved) return undefined
  const { key, cloneSampleIndices, voiceMode } = stored
  if (voiceMode === 'CLONE_THIS') return { ...saved, ...NEW_CLONE, key, cloneSampleIndices }
  if (stored.chosenHere) return { ...stored, name: saved.name, gender: saved.gender }
  return { ...saved, key, cloneSampleIndices }
}

function normalizeCastRole(role: CastRole): CastRole {
  return {
    ...role,
    id: role.id ?? null,
    timbreId: role.timbreId ?? null,
    timbreNameEn: role.timbreNameEn ?? null,
    cloneSampleIndices: Array.isArray(role.cloneSampleIndices) ? role.cloneSampleIndices : [],
    // Older drafts don't say it, but a voice of the library can only have been chosen here.
    chosenHere: role.chosenHere ?? (role.voiceMode === 'SYSTEM' && Boolean(role.timbreId)),
  }
}

function quietly(write: () => void) {
  try {
    write()
  } catch {
    // The cast on the screen is whole all the same.
  }
}
