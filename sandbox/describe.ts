import type { AssetRecord, WorkRecord } from '../src/session/records.ts'
import { SPEECH_TASKS } from '../src/session/taskTypes.ts'
import { serviceTime } from './clock.ts'
import type { Asset, Task, User } from './records.ts'
import type { ServiceLanguage } from './refusals.ts'
import type { Sandbox } from './Sandbox.ts'

const PRODUCTS: Record<number, string> = {
  15: 'FACE_SWAP',
  19: 'HEAD_SWAP',
  25: 'HEAD_SWAP',
  26: 'PERSON_SWAP',
  20: 'VIDEO_GENERATION',
}

export const productOf = (task: Task) => task.plan.product ?? PRODUCTS[task.plan.taskType] ?? ''

/** A task as the client lists and shows it. */
export function describeTask(
  sandbox: Sandbox,
  user: User,
  task: Task,
  language: ServiceLanguage = 'zh',
): WorkRecord {
  const { plan } = task
  const failure =
    task.failure && language === 'en' ? { ...task.failure, message: task.failure.messageEn! } : task.failure
  const isSpeech = SPEECH_TASKS.includes(plan.taskType)
  const record: WorkRecord = {
    id: task.id,
    assetId: plan.asset?.id ?? 0,
    assetName: isSpeech ? '' : plan.name,
    taskType: plan.taskType,
    status: task.status,
    progress: sandbox.tasks.progress(task),
    timeSpan: task.seconds ? String(task.seconds) : null,
    createTime: serviceTime(task.createTime),
    errorMessage: failure?.message ?? null,
    coverS3Id: task.coverFileId ?? (plan.asset && sandbox.covers.of(user, plan.asset)) ?? null,
    originalFileS3Id: task.sourceFileId ?? null,
    destFileS3Id: task.resultFileId ?? null,
    deletable: sandbox.tasks.deletable(task),
    format: task.format || null,
    projectId: task.groupId ?? null,
    textPreview: plan.text?.trim().slice(0, 60) ?? null,
    destRtasrInfo: isSpeech ? plan.text : null,
    castStatus: task.castStatus ?? null,
    failureInfo: failure ?? null,
    workMode: plan.workMode ?? null,
  }
  for (const { describe } of sandbox.features) Object.assign(record, describe?.(sandbox, task, user))
  return record
}

export function describeAsset(
  sandbox: Sandbox,
  user: User,
  asset: Asset,
  language?: ServiceLanguage,
): AssetRecord {
  const tasks = sandbox.tasks.of(user).filter((task) => task.plan.asset?.id === asset.id)
  return {
    id: asset.id,
    name: asset.name,
    kind: asset.kind,
    format: asset.format,
    timeSpan: asset.timeSpan,
    size: asset.size,
    originalFileS3Id: asset.fileId,
    createTime: serviceTime(asset.createTime),
    taskCount: tasks.length,
    projectId: asset.groupId,
    mediaInnerParam: JSON.stringify(mediaDescription(asset)),
    recentTasks: tasks.slice(0, 3).map((task) => describeTask(sandbox, user, task, language)),
  }
}

/** Some readers look at the top, others into the streams. */
function mediaDescription({ kind, media, timeSpan }: Asset) {
  const { width, height, codec, sampleRate } = media
  const video = { codec_type: 'video', codec_name: codec, width, height }
  const audio = { codec_type: 'audio', codec_name: kind === 'audio' ? codec : 'aac', sample_rate: sampleRate }
  const streams = [...(kind === 'audio' ? [] : [video]), ...(sampleRate ? [audio] : [])]
  return { width, height, codec, sampleRate, streams, format: { duration: timeSpan } }
}
