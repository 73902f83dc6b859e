import { draftPlace, StoredOrder } from '@/session/StoredOrder'
import type { EditorSession } from '../EditorSession'
import type { PendingSynthesis } from './synthesis'

/** The record of a task's open request. It outlasts the session, so that a late answer still finds it. */
export const synthesisRecord = ({ platform, ownerId, taskId }: EditorSession) =>
  new StoredOrder<PendingSynthesis>(
    draftPlace(platform, ownerId, `editor-synthesis:${taskId}`),
    ({ manifestRunContext, _legacy }) => manifestRunContext ?? _legacy,
    ({ manifestRunContext, text, timbre, _legacy }) =>
      manifestRunContext?.operationId ?? JSON.stringify([text, timbre, _legacy]),
  )
