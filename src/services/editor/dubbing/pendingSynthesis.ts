import type { EditorSession } from '../EditorSession'
import type { PendingSynthesis } from './synthesis'

/** Whose record, and of which task. It outlasts the session, so that a late answer still finds its record. */
type RecordPlace = Pick<EditorSession, 'platform' | 'ownerId' | 'taskId'>

export const placeOf = ({ platform, ownerId, taskId }: RecordPlace): RecordPlace => ({
  platform,
  ownerId,
  taskId,
})

const keyOf = ({ taskId }: RecordPlace) => `editor-synthesis:${taskId}`

export function storedSynthesis(place: RecordPlace) {
  const record = Object(place.platform.loadDraft?.(place.ownerId, keyOf(place))) as PendingSynthesis
  return record.manifestRunContext || record._legacy ? record : null
}

/** Fails when the device has no room, which has to stop the request. */
export function storeSynthesis(place: RecordPlace, record: PendingSynthesis) {
  place.platform.storeDraft?.(place.ownerId, keyOf(place), record)
}

/** Notes what the service answered, unless the record is gone or another tab's by now. */
export function noteAnswer(place: RecordPlace, record: PendingSynthesis) {
  try {
    if (storedState(place, record)) storeSynthesis(place, record)
  } catch {
    // It is paid for: the session goes on with the answer, with or without room on the device.
  }
}

export function removeSynthesis(place: RecordPlace, record: PendingSynthesis) {
  if (storedState(place, record)) place.platform.removeDraft?.(place.ownerId, keyOf(place))
}

/** The record as the device has it now; none when it is gone or another has taken its place. */
export function storedState(place: RecordPlace, record: PendingSynthesis) {
  const stored = storedSynthesis(place)
  return stored && identityOf(stored) === identityOf(record) ? stored : null
}

function identityOf({ manifestRunContext, text, timbre, _legacy }: PendingSynthesis) {
  return manifestRunContext?.operationId ?? JSON.stringify([text, timbre, _legacy])
}
