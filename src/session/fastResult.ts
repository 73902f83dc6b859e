import type { HttpMethod, RequestBody } from '@/platform/types'
import { messageOf } from './messageOf'
import type { DownloadPlan } from './records'

const EDITOR_REQUIRED = 'WEB_EDITOR_REQUIRED'

/** The finished file lacks later edits, and only the editor can make a new one. */
export const needsEditor = (error: unknown) => messageOf(error) === EDITOR_REQUIRED

interface Gateway {
  api: <T>(path: string, method?: HttpMethod, body?: RequestBody) => Promise<T>
}

/** Address and name of a result that the service holds ready; anything that still has to be rendered is refused. */
export async function fastResult(service: Gateway, taskId: number) {
  const plan = await service.api<DownloadPlan>(`/task/${taskId}/download-plan`)
  const { mode, fastDownloadAvailable, requiresRender, requiresClientFreshnessCheck, destFileS3Id } = plan
  const ready = mode === 'fast' && fastDownloadAvailable && !requiresRender && !requiresClientFreshnessCheck
  if (!ready || !destFileS3Id) throw new Error(EDITOR_REQUIRED)
  const body = { fileIds: [destFileS3Id], filename: plan.fileName }
  const urls = await service.api<Record<string, string> | null>('/file/create/temporary/urls', 'POST', body)
  const url = urls?.[String(destFileS3Id)]
  if (!url) throw new Error('RESULT_NOT_READY')
  return { url, name: plan.fileName ?? '' }
}
