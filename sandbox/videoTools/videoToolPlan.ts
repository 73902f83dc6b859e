/*
 * Turns the fields of a video task into a plan, checking them one after another and stopping at
 * the first that doesn't fit. The task type decides what else must be there: two different
 * languages for a translation, a stored picture for a face swap. The clip's own length and two
 * flags then go into the price, and the raw fields travel on as `params`.
 */
import { FACE_SWAP, ROLE_TRANSLATION, TRANSLATIONS } from '../../src/session/taskTypes.ts'
import type { Input } from '../Input.ts'
import type { TaskPlan, User } from '../records.ts'
import { Refusal } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { isPricedVideoTask, videoPrice } from './prices.ts'

/** What a video tool is asked to do, with the price that a quote of the same options gives. */
export function videoToolPlan(sandbox: Sandbox, user: User, task: Input): TaskPlan {
  const taskType = task.whole('taskType')
  if (!isPricedVideoTask(taskType)) return task.refuse('taskType')
  const asset = sandbox.library.asset(user, task.id('assetId'))
  if (asset.kind !== 'video') return task.refuse('assetId')
  if (
    TRANSLATIONS.includes(taskType) &&
    task.text('originalLang', { max: 32 }) === task.text('destLang', { max: 32 })
  ) {
    throw new Refusal('sameLanguage')
  }
  if (task.has('projectId')) sandbox.library.group(user, task.id('projectId'))
  if (taskType === FACE_SWAP) {
    const portrait = sandbox.files.get(user, task.id('imageS3Id'))
    if (!portrait.data || portrait.kind !== 'image') return task.refuse('imageS3Id')
  }
  if (task.has('audioAssetId') && sandbox.library.asset(user, task.id('audioAssetId')).kind !== 'audio') {
    return task.refuse('audioAssetId')
  }
  // A flag counts only if it converts to 1: "1" and 1 switch it on, while an absent one becomes
  // NaN and stays off.
  const { cost } = videoPrice({
    taskType,
    seconds: Number(asset.timeSpan),
    subtitleRemoval: Number(task.fields.subtitleRemoval) === 1,
    lipSync: Number(task.fields.needLipSync) === 1,
  })
  const waitsForRoles = taskType === ROLE_TRANSLATION
  return { taskType, name: asset.name, cost, asset, params: task.fields, waitsForRoles }
}
