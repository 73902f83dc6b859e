import type { HttpMethod, RequestBody } from '@/platform/types'
import type { DownloadPlan } from './records'

type Api = (path: string, method?: HttpMethod, body?: RequestBody) => Promise<unknown>

/** Address and name of a result that the service holds ready; anything that still has to be rendered is refused. */
export async function fastResult(taskId: number, api: Api) {
  const plan = (await api(`/task/${taskId}/download-plan`)) as DownloadPlan
  const { mode, fastDownloadAvailable, requiresRender, requiresClientFreshnessCheck, destFileS3Id } = plan
  const ready = mode === 'fast' && fastDownloadAvailable && !requiresRender && !requiresClientFreshnessCheck
  if (!ready || !destFileS3Id) throw new Error('WEB_EDITOR_REQUIRED')
  const body = { fileIds: [destFileS3Id], filename: plan.fileName }
  const urls = (await api('/file/create/temporary/urls', 'POST', body)) as Record<string, string> | null
  const url = urls?.[String(destFileS3Id)]
  if (!url) throw new Error('RESULT_NOT_READY')
  return { url, name: plan.fileName }
}
