import type { SubtitleRow } from '../../src/services/editor/project.ts'
import type { Input } from '../Input.ts'
import type { Task, User } from '../records.ts'
import { Refusal } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { canSpeak, Voices } from '../voices/Voices.ts'
import { recordTake } from './audio.ts'
import { pendingFit, solvedFit } from './planTexts.ts'
import type { Project } from './Project.ts'
import type { Manifest, Plan, Run, Take } from './records.ts'
import { AWAITS_PLACEMENT, DUBBING_FAILED, STALE_PLAN, VOICE_UNUSABLE } from './refusals.ts'
import { runOf, speedToFit, spokenTextOf } from './runs.ts'
import { withVoiceNames } from './voiceNames.ts'

const LETTERS_PER_CREDIT = 10
const NEW_RUN = 'new:'
/** A run plays up to this fast to stay within its rows; beyond it, it takes the pause after them. */
const BRISK = 1.2
/** What would have to play faster is spoken faster in the first place. */
const FASTEST = 3

/** Makes new audio for a row, and charges for it. */
export function composeSegment(sandbox: Sandbox, user: User, task: Task, project: Project, request: Input) {
  const context = project.hasPlan ? request.record('manifestRunContext') : undefined
  const operationId = context?.text('operationId', { max: 64 }) ?? ''
  if (project.operations.has(operationId)) return answerOf(project, operationId)

  const text = request.text('text', { max: 5000 })
  const timbre = request.text('timbre')
  request.number('durationMs', { min: 1 })
  const usable =
    timbre === 'VOICE_CLONE' || canSpeak(sandbox.part(Voices).find(user, timbre), request.text('language'))
  if (!usable) throw new Refusal(VOICE_UNUSABLE)
  if (text.includes('[fail]')) throw new Refusal(DUBBING_FAILED)
  const order = context && runOrder(project.expectedPlan(context), context)
  sandbox.credits.charge(user, Math.ceil(text.length / LETTERS_PER_CREDIT), task)

  const record = (speed?: number) => recordTake(sandbox, user, text, timbre, speed)
  if (!order) {
    const { fileId, durationMs } = record()
    return { s3Id: fileId, audioDurationMs: durationMs }
  }

  const { plan, units, old, rows } = order
  const room = roomFor(plan.manifest, old, rows, project.duration)
  const { take, speed } = fittedTake(record, room)
  const run = runOf(old?.runId ?? `run-${sandbox.nextId()}`, units, take, room.start, speed)
  putRun(plan.manifest, { ...run, manualPlacement: old?.manualPlacement ?? false })
  markDubbed(plan.manifest, rows, timbre)
  const awaitsPlace = old && text.includes('[fit]')
  plan.manifest.fitRecord = awaitsPlace ? pendingFit(run.runId) : solvedFit(plan.manifest.audioRuns)
  project.commit(withVoiceNames(sandbox, user, plan))
  project.operations.set(operationId, { runId: run.runId })
  return answerOf(project, operationId)
}

function fittedTake(record: (speed?: number) => Take, { start, end, limit }: ReturnType<typeof roomFor>) {
  const natural = record()
  const needed = speedToFit(natural.durationMs, limit - start)
  const take = needed > FASTEST ? record(needed / BRISK) : natural
  const withinRows = Math.min(BRISK, speedToFit(take.durationMs, end - start))
  return { take, speed: Math.max(withinRows, speedToFit(take.durationMs, limit - start)) }
}

/** An operation that has its answer keeps it, whatever has become of the plan since. */
function answerOf(project: Project, operationId: string) {
  const operation = project.operations.get(operationId)!
  if (operation.answer) return operation.answer
  if (project.plan().manifest.fitRecord?.lifecycle === 'ACTION_PENDING') throw new Refusal(AWAITS_PLACEMENT)
  const { editorManifestV2, subtitleInfo, destTrackInfo } = project.fields
  operation.answer = {
    editorManifestV2,
    subtitleInfoJson: subtitleInfo,
    destTrackInfoJson: destTrackInfo,
    regeneratedRunId: operation.runId,
  }
  return operation.answer
}

/** The run that a request names, with its units and the rows that show them. */
function runOrder(plan: Plan, context: Input) {
  const { audioRuns } = plan.manifest
  const runId = context.text('audioRunId')
  const old = audioRuns.find((run) => run.runId === runId)
  if (!old && !runId.startsWith(NEW_RUN)) context.refuse('audioRunId')
  const unitIds = old?.orderedTranslationUnitIds ?? [runId.slice(NEW_RUN.length)]
  const units = unitsOf(plan.manifest, unitIds)
  const texts = context.record('translationTexts').fields
  const voicedTwice = !old && audioRuns.some((run) => run.orderedTranslationUnitIds.includes(unitIds[0]!))
  const otherText = units.some((unit) => texts[unit.translationUnitId] !== unit.translatedText)
  if (units.length < unitIds.length || voicedTwice || otherText) throw new Refusal(STALE_PLAN)
  const rows = plan.rows.filter((row) => row.translationUnitIds?.some((id) => unitIds.includes(id)))
  if (rows.length === 0) throw new Refusal(STALE_PLAN)
  return { plan, old, units, rows }
}

function unitsOf({ translationUnits }: Manifest, ids: string[]) {
  return ids.flatMap((id) => translationUnits.find((unit) => unit.translationUnitId === id) ?? [])
}

/** Where a run starts, where its rows end, and how long it may go on, in ms. */
function roomFor({ audioRuns }: Manifest, old: Run | undefined, rows: SubtitleRow[], duration: number) {
  const sharesRows = rows.some((row) => row.audioRunIds?.some((id) => id !== old?.runId))
  const followsRows =
    !old || (!old.manualPlacement && !sharesRows && rows.some((row) => row.timingUserEdited))
  const start = followsRows ? Math.min(...rows.map((row) => row.bg)) : old.timelineStartMs
  const later = audioRuns.filter((run) => run !== old && run.timelineStartMs > start)
  const next = Math.min(duration, ...later.map((run) => run.timelineStartMs))
  const end = Math.min(duration, Math.max(...rows.map((row) => row.eg)))
  return followsRows ? { start, end, limit: Math.max(end, next) } : { start, end: next, limit: next }
}

function putRun(manifest: Manifest, run: Run) {
  const others = manifest.audioRuns.filter(({ runId }) => runId !== run.runId)
  manifest.audioRuns = [...others, run].toSorted((a, b) => a.timelineStartMs - b.timelineStartMs)
}

/** A row that several runs speak is dubbed once the last of them is. */
function markDubbed(manifest: Manifest, rows: SubtitleRow[], timbre: string) {
  const isSpoken = (unitId: string) => {
    const run = manifest.audioRuns.find((one) => one.orderedTranslationUnitIds.includes(unitId))
    return run && run.spokenText === spokenTextOf(unitsOf(manifest, run.orderedTranslationUnitIds))
  }
  for (const row of rows) {
    row.timbre = timbre
    if (row.translationUnitIds?.every(isSpoken)) row.ttsText = row.targetText
  }
}
