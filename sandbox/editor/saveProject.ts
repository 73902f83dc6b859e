import type { AudioBlocks, SubtitleRow } from '../../src/services/editor/project.ts'
import { everyField } from '../everyField.ts'
import { Input } from '../Input.ts'
import type { User } from '../records.ts'
import type { Sandbox } from '../Sandbox.ts'
import type { Project } from './Project.ts'
import { savedPlan } from './savedPlan.ts'
import { withVoiceNames } from './voiceNames.ts'

const LISTS = ['subtitleInfo', 'videoClipInfo', 'textOverlayInfo'] as const
const RECORDS = ['destTrackInfo', 'bgmMapInfo', 'srtJsonInfo', 'compositeProgressInfo'] as const
const CHOICES = ['originalLang', 'translateOriginLang', 'destLang', 'timbre', 'singleSliceType'] as const
const ANY_TEXT = { min: 0, max: Infinity }

/** Stores what the editor sends; a project with a plan gets a new one. */
export function saveProject(sandbox: Sandbox, user: User, project: Project, request: Input) {
  for (const name of LISTS) if (!Array.isArray(jsonOf(request, name))) request.refuse(name)
  for (const name of RECORDS) new Input({ [name]: jsonOf(request, name) }).record(name)
  const rows = jsonOf(request, 'subtitleInfo') as SubtitleRow[]
  const tracks = jsonOf(request, 'destTrackInfo') as AudioBlocks
  for (const row of rows) checkRow(new Input(row))
  const cueIds = rows.flatMap((row) => row.cueId ?? [])
  if (new Set(cueIds).size < cueIds.length) request.refuse('subtitleInfo')
  const plan =
    project.hasPlan && savedPlan(project.expectedPlan(request).manifest, rows, tracks, sandbox.nextId)

  for (const name of [...LISTS, ...RECORDS])
    Object.assign(project.fields, { [name]: JSON.stringify(jsonOf(request, name), everyField) })
  for (const name of CHOICES) Object.assign(project.fields, { [name]: request.fields[name] })
  if (plan) project.commit(withVoiceNames(sandbox, user, plan))
  // Or the recognised lines would come back in place of the deleted rows.
  if (rows.length === 0) project.fields.originalRtasrInfo = '[]'
  project.edited = true
}

function jsonOf(request: Input, name: string): unknown {
  const text = request.text(name, ANY_TEXT)
  try {
    return JSON.parse(text)
  } catch {
    return request.refuse(name)
  }
}

function checkRow(row: Input) {
  row.whole('eg', { min: row.whole('bg') + 1 })
  row.text('originalText', ANY_TEXT)
  row.text('targetText', ANY_TEXT)
}
