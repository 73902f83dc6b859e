import type { AudioBlocks } from '../../src/services/editor/project.ts'
import { ROLE_TRANSLATION, SUBTITLE_TRANSLATION } from '../../src/session/taskTypes.ts'
import type { Task, User } from '../records.ts'
import type { Sandbox } from '../Sandbox.ts'
import { translate } from '../speech/translate.ts'
import { SYSTEM_VOICES } from '../voices/systemVoices.ts'
import { recordTake, softBackground } from './audio.ts'
import { firstPlan, legacyDub, type DubbedLine } from './firstDub.ts'
import { Project } from './Project.ts'
import type { ProjectFields, ProjectShape, Take } from './records.ts'
import { languagesOf, spreadSentences } from './script.ts'
import { withVoiceNames } from './voiceNames.ts'

const TAIL_MS = 3000
const HELD_RANGE_MS = 2000
const TAIL_TRANSITION_MS = 400
/** A longer video repeats its background. */
const LONGEST_BACKGROUND_MS = 600_000
/** Of the picture's shorter side, within what the editor offers. */
const FONT_SHARE = 0.062
const LARGEST_FONT = 70

/** A finished translation as the editor first sees it. */
export function newProject(sandbox: Sandbox, user: User, task: Task, shape: ProjectShape) {
  const sourceMs = Math.round(task.seconds * 1000)
  const duration = sourceMs + (shape.tail ? TAIL_MS : 0)
  const languages = languagesOf(task)
  const { detectedLang, destLang } = languages
  const voiceIds = voiceIdsOf(task, destLang)
  const script = task.castLines ?? spreadSentences(duration, detectedLang, voiceIds, shape.rows)
  const lines = script.map((line) => ({ ...line, translation: translate(line.text, detectedLang, destLang) }))
  const { videoWidth, videoHeight, ...picture } = pictureOf(sandbox, user, task)
  const fields: ProjectFields = {
    ...languages,
    translateOriginLang: languages.originalLang,
    anFileS3Id: task.resultFileId,
    sourceDurationMs: sourceMs,
    ...picture,
    ...tailOf(shape, sourceMs),
  }
  const project = new Project(fields, duration)

  if (task.plan.taskType === SUBTITLE_TRANSLATION) {
    fields.wavInfo = JSON.stringify({ videoWidth, videoHeight })
    fields.originalRtasrInfo = JSON.stringify(lines.map(({ bg, eg, text }) => ({ bg, eg, result: text })))
    fields.destRtasrInfo = JSON.stringify(
      lines.map(({ bg, eg, translation }) => ({ bg, eg, result: translation })),
    )
    return project
  }

  const backgroundId = softBackground(sandbox, user, Math.min(duration, LONGEST_BACKGROUND_MS))
  fields.wavInfo = JSON.stringify({ videoWidth, videoHeight, originBackgroundWavS3Id: backgroundId })
  fields.bgmMapInfo = JSON.stringify(backgroundBlocks(backgroundId, duration))
  fields.timbre = task.plan.taskType === ROLE_TRANSLATION ? 'VOICE_CLONE' : voiceIds[0]
  const takes = new Map<string, Take>()
  const dubbed = lines.map((line, index): DubbedLine => {
    const said = `${line.timbreId} ${line.translation}`
    if (index < (shape.ownFiles ?? Infinity) || !takes.has(said)) {
      takes.set(said, recordTake(sandbox, user, line.translation, line.timbreId))
    }
    return { ...line, take: takes.get(said)! }
  })
  if (shape.legacy) Object.assign(fields, legacyDub(dubbed))
  else project.commit(withVoiceNames(sandbox, user, firstPlan(task.id, dubbed)))
  return project
}

/** The ordered voice; else the first that speaks the language, and for several speakers a second one. */
function voiceIdsOf({ plan }: Task, language: string) {
  const speakers = SYSTEM_VOICES.filter((voice) => voice.supportedLanguages.includes(language)).map(
    ({ id }) => id,
  )
  if (plan.taskType === ROLE_TRANSLATION) return speakers.slice(0, 2)
  const ordered = plan.params.timbre as string | number | undefined
  return ordered ? [String(ordered)] : speakers.slice(0, 1)
}

function pictureOf({ files }: Sandbox, user: User, task: Task) {
  const video = files.find(user, task.resultFileId ?? 0)
  const { width = 1280, height = 720, codec = 'h264' } = video ? files.factsOf(video) : {}
  const bitRate = video && Math.round((8 * video.size) / task.seconds)
  const stream = {
    codec_type: 'video',
    codec_name: codec,
    width,
    height,
    avg_frame_rate: '30/1',
    bit_rate: bitRate,
  }
  const subtitles = {
    open: task.plan.params.burnSubtitle !== 0,
    // Above where most videos have subtitles of their own.
    frame: { x: 0.05, y: 0.7, w: 0.9, h: 0.14 },
    originalFrame: { x: 0.05, y: 0.58, w: 0.9, h: 0.14 },
    style: { fontSize: Math.min(LARGEST_FONT, Math.round(FONT_SHARE * Math.min(width, height))) },
  }
  return {
    videoWidth: width,
    videoHeight: height,
    mediaInnerParam: JSON.stringify({ streams: [stream] }),
    srtJsonInfo: JSON.stringify(subtitles),
  }
}

function tailOf({ tail }: ProjectShape, sourceMs: number): ProjectFields {
  if (!tail) return {}
  return {
    outputDurationMs: sourceMs + TAIL_MS,
    tailExtended: true,
    tailVisualMode: tail,
    tailVisualSourceBgMs: Math.max(0, sourceMs - HELD_RANGE_MS),
    tailVisualSourceEgMs: sourceMs,
    tailTransitionMs: TAIL_TRANSITION_MS,
  }
}

function backgroundBlocks(fileId: number, duration: number) {
  const ttsDuration = Math.min(duration, LONGEST_BACKGROUND_MS)
  const blocks: AudioBlocks = {}
  for (let bg = 0; bg < duration; bg += ttsDuration) {
    const eg = Math.min(duration, bg + ttsDuration)
    blocks[`background-${bg}`] = { bg, eg, destTrackS3Id: fileId, ttsDuration, volume: 1, children: [] }
  }
  return blocks
}
