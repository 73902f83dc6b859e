import { ServiceError } from '@/platform/ServiceError'
import { uuid4 } from '@/platform/uuid4'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { OpenOrder } from '@/session/OpenOrder'
import { orderKey } from '@/session/SentOrders'
import type { PendingSynthesis } from './synthesis'

/** The service has made the audio, but found no place for it. */
const AWAITS_PLACEMENT = 211407

const PLAN_RESULT = ['editorManifestV2', 'subtitleInfoJson', 'destTrackInfoJson', 'regeneratedRunId'] as const

/** With a plan, the service has applied the result and tells what it has changed; else the app gets a file to place. */
export interface SynthesisResult extends Partial<Record<(typeof PLAN_RESULT)[number], unknown>> {
  s3Id?: number
  audioDurationMs?: number
  placementResolution?: unknown
}

/** The paid order of new audio. It outlasts a visit to its task, so that a late answer is noted too: it is paid for. */
export function dubbingOrder(library: AccountLibrary, taskId: number) {
  const order: OpenOrder<PendingSynthesis> = new OpenOrder<PendingSynthesis>(library, {
    draftKey: () => `editor-synthesis:${taskId}`,
    isWhole: ({ manifestRunContext, _legacy }) => Boolean(manifestRunContext ?? _legacy),
    idOf: ({ manifestRunContext, requestId = '' }) => manifestRunContext?.operationId ?? requestId,
    paid({ text, timbre, language, durationMs, manifestRunContext: context, placementContext }) {
      const body = { text, timbre, language, durationMs, manifestRunContext: context, placementContext }
      async function send() {
        try {
          const path = `/task/${taskId}/compose-segment`
          const result = await library.api<SynthesisResult | null>(path, 'POST', body)
          // Asked again, the service may have more to say.
          if (!result || (context && !PLAN_RESULT.every((field) => result[field])))
            throw new Error('EDITOR_SYNTHESIS_INCOMPLETE')
          // The plan is read again anyway, and would crowd the device's paid records.
          const { s3Id, audioDurationMs, placementResolution } = result
          order.update({ _result: { s3Id, audioDurationMs, placementResolution } })
        } catch (error) {
          if (!(error instanceof ServiceError && error.code === AWAITS_PLACEMENT)) throw error
          order.update({ _fitPending: true })
          // No refusal: the audio is made and paid.
          throw Object.assign(new Error(error.message), { code: error.code })
        }
        return taskId
      }
      // The service gives a legacy request no id: nobody can ask for it, and each time that it is sent is an order of its own.
      if (!context) return { key: uuid4(), send, find: async () => 0 }
      const { audioRunId, expectedManifestSha256 } = context
      return { key: orderKey('dubbing', taskId, audioRunId, text, timbre, expectedManifestSha256), send }
    },
  })
  return order
}
