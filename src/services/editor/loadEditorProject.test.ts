import { expect, test } from 'vitest'
import { deepCopy } from '@/session/jsonValues'
import { testEditor } from '@/testing/testEditor'
import { pendingRows, projectRelations } from './audio/projectRelations'
import { clampFrame, followFrame } from './frameGeometry'
import { textItems } from './job/textItems'
import { loadEditorProject } from './loadEditorProject'
import { resolveManifestSpeechRange } from './manifestProjection'
import type { AudioBlock, EditorProject, EditorTask } from './project'
import { trackFileId, videoFileId } from './projectValues'
import { hasStaleAudio } from './rowText'
import { DEFAULT_SUBTITLE_STYLE } from './textStyles'

const sample = (await testEditor({ rows: 2 }, { editor: undefined })).editor.project!

const load = (fields: Partial<EditorTask>) => loadEditorProject({ ...sample.task, ...fields }, 1920, 1080)

function partsOfPlan({ rows, tracks, manifest }: EditorProject) {
  const { fitRecord, audioRuns, subtitleCues } = manifest!
  return {
    rows,
    tracks,
    plan: manifest!,
    fit: fitRecord!,
    run: audioRuns[0]!,
    cue: subtitleCues[0]!,
    block: tracks['run:run-0']!,
  }
}

/** The sample's task after something was done to its plan, rows or blocks. */
function loadAfter(damage: (parts: ReturnType<typeof partsOfPlan>) => unknown) {
  const parts = partsOfPlan(deepCopy(sample))
  damage(parts)
  return load({ editorManifestV2: parts.plan, subtitleInfo: parts.rows, destTrackInfo: parts.tracks })
}

test.each<[string, Parameters<typeof loadAfter>[0]]>([
  ['identity is invalid', ({ plan }) => (plan.manifestSha256 = 'A'.repeat(64))],
  ['identity is invalid', ({ plan }) => plan.taskId++],
  ['fit state is missing', ({ plan }) => delete plan.fitRecord],
  ['fit lifecycle is invalid', ({ fit }) => Object.assign(fit, { lifecycle: 'DONE' })],
  ['finalized fit is incomplete', ({ fit }) => delete fit.placementOutcomeJson],
  ['dirty fit claims a decision', ({ fit }) => (fit.lifecycle = 'DIRTY')],
  [
    'pending fit is incomplete',
    ({ fit }) => Object.assign(fit, { lifecycle: 'ACTION_PENDING', actionPayloadJson: '{}' }),
  ],
  ['subtitle projection is incomplete', ({ rows }) => (rows[1] = rows[0]!)],
  ['subtitle relation does not match its cue', ({ rows }) => rows[0]!.sourceUnitIds!.push('other')],
  ['cue is missing from compatibility projection', ({ rows }) => rows.pop()],
  ['audio projection is missing stable IDs', ({ block }) => (block.bindingIds = [])],
  [
    'audio asset identity does not match',
    ({ block }) => Object.assign(block, { destTrackS3Id: `${block.destTrackS3Id}` }),
  ],
  ['binding projection is missing or duplicated', ({ tracks, block }) => (tracks.copy = block)],
  ['binding is missing from compatibility projection', ({ tracks }) => delete tracks['run:run-0']],
  ['text reference is missing', ({ plan }) => plan.sourceUnits.pop()],
  ['run-0 has a missing TranslationUnit', ({ run }) => run.orderedTranslationUnitIds.push('other')],
  ['run-0 has no source anchor', ({ plan }) => (plan.translationUnits[0]!.sourceUnitIds = [])],
  ['run-0 has divergent rendered timing', ({ run }) => run.timelineStartMs++],
])('a damaged plan is refused: %s', (message, damage) => expect(() => loadAfter(damage)).toThrow(message))

test('texts and times come from the plan, unless the user set the times', () => {
  const { rows, tracks } = loadAfter(({ rows: saved, plan, cue, run }) => {
    for (const row of saved) Object.assign(row, { bg: 1, eg: 2, targetText: 'other' })
    Object.assign(plan, { schemaVersion: 2, fitRecord: undefined })
    Object.assign(run, { masterDurationMs: 1001, uniformSpeed: 2 })
    cue.timingUserEdited = true
  })
  expect(rows).toEqual([{ ...sample.rows[0], bg: 1, eg: 2, timingUserEdited: true }, sample.rows[1]])
  expect(tracks['run:run-0']!.playingDuration).toBe(501)
})

test('a row that two runs speak lasts from the first to the last', () => {
  const audioRuns = sample.manifest!.audioRuns.map((run, index) => ({
    ...run,
    timelineStartMs: [1000, 5000][index]!,
    uniformSpeed: index + 1,
    bindings: [{ ...run.bindings[0]!, bindingId: `${index}`, audioEndMs: 500 * (index + 1) }],
  }))
  expect(resolveManifestSpeechRange({ audioRuns }, ['0', '1'])).toMatchObject({ bgMs: 1000, egMs: 5500 })
  expect(resolveManifestSpeechRange({ audioRuns }, ['0', 'unknown'])).toBeUndefined()
})

const voicedBy = (voiceId: number) => loadAfter(({ run }) => (run.voiceConfigSnapshot = [{ voiceId }]))

test('a row that was dubbed in another voice needs dubbing', () => {
  expect(hasStaleAudio(load({ timbre: 456 }))).toBe(true)
  expect(hasStaleAudio(load({ timbre: 'VOICE_CLONE' }))).toBe(false)
  expect([Number(sample.task.timbre), 8].map((id) => hasStaleAudio(voicedBy(id)))).toEqual([false, true])
})

test('every row needs dubbing when the service calls the whole dub stale', () => {
  const stale = load({ editorManifestStaleAudio: true })
  expect(pendingRows(stale, () => projectRelations(stale))).toEqual([0, 1])
})

test.each<[Partial<EditorTask>, string]>([
  [{ status: 2 }, 'EDITOR_TASK_UNAVAILABLE'],
  [{ taskType: 12 }, 'EDITOR_TASK_UNAVAILABLE'],
  [{ anFileS3Id: 0, originalFileS3Id: 0 }, 'videoEditor.loadErrors.fileMissing'],
  [{ sourceDurationMs: 0, timeSpan: '' }, 'EDITOR_DURATION_INVALID'],
])('a task with %o does not open', (fields, message) => expect(() => load(fields)).toThrow(message))

test('older and looser records are read', () => {
  expect(load({ taskType: '1', sourceDurationMs: 0, timeSpan: '0.75', outputDurationMs: 10 }).duration).toBe(
    750,
  )
  expect(load({ editorManifestV2: 'null' }).manifest).toBeNull()
  expect(load({ srtJsonInfo: { style: { fontSizeRatio: 0.02 } } }).config.style.fontSize).toBeCloseTo(44.06)
  expect(videoFileId({ ...sample.task, needLipSync: '1', lipSyncVisualS3Id: 0, anFileS3Id: '7' })).toBe(7)
  const segments = [{ segmentS3Id: '5' }]
  expect(
    [{ segments }, { segments, destTrackS3Id: 0 }].map((block) => trackFileId(block as AudioBlock)),
  ).toEqual([5, 0])
  const backgrounds = (backgroundMp3Volume: number) =>
    Object.keys(load({ bgmMapInfo: { 77: {} }, wavInfo: { backgroundMp3Volume, backgroundMp3S3Id: 77 } }).bgm)
  expect([-50, -60].map(backgrounds)).toEqual([['77'], []])
})

test('a null is read like a value that is missing', () => {
  const style = { color: null, stroke: { color: null } }
  const project = load({
    editorManifestV2: 'null',
    bgmMapInfo: 'null',
    subtitleInfo: [{ bg: 0, eg: 900, originalText: null, targetText: null, ttsText: null }],
    srtJsonInfo: { style },
    textOverlayInfo: [{ text: 'Hi', timeRange: [0, 900], frame: { x: 0, y: 0, w: 1, h: 1 }, style }],
  })
  expect([project.bgm, hasStaleAudio(project)]).toEqual([{}, false])
  expect(textItems(project)).toMatchObject([{ text: 'Hi', color: '#ffd400ff', strokeColor: '#7a2e00ff' }])
  expect(project.config.style).toEqual(DEFAULT_SUBTITLE_STYLE)
})

test.each([
  ['none', undefined, undefined, [96, 720, 1728, 90]],
  ['a tiny one at the origin', [0, 0, 50, 20], undefined, [96, 720, 1728, 90]],
  ['one stuck in the corner', [1900, 10, 20, 20], undefined, [96, 720, 1728, 90]],
  ['one past the edge', [1800, 900, 400, 100], undefined, [1520, 900, 400, 100]],
  ['a low one that stands on its bottom', [100, 800, 800, 30], 'bottom', [100, 785, 800, 45]],
  ['one in fractions', [0.05, 0.7, 0.9, 0.1], undefined, [96, 756, 1728, 108]],
])('a saved caption box is made usable: %s', (_, box, verticalAlign, pixels) => {
  const frame = box && { x: box[0], y: box[1], w: box[2], h: box[3] }
  const { x, y, w, h } = load({ srtJsonInfo: { frame, style: { verticalAlign } } }).config.frame
  expect([x * 1920, y * 1080, w * 1920, h * 1080].map(Math.round)).toEqual(pixels)
})

test('a dragged box stays inside the video and large enough', () => {
  const box = { x: 0.9, y: 0.99, w: 0.5, h: 0.01 }
  expect(clampFrame(box, 1920, 1080)).toEqual({ x: 0.5, y: 1 - 45 / 1080, w: 0.5, h: 45 / 1080 })
  expect(clampFrame(box, 80, 40)).toEqual({ x: 0, y: 0, w: 1, h: 1 })
  expect(() => clampFrame(box, 0, 40)).toThrow('EDITOR_RANGE_INVALID')
})

const box = ([y, h]: readonly [number, number]) => ({ x: 0.1, y, w: 0.8, h })

test.each([
  ['goes up with it', 0.55, [0.7, 0.1], [0.5, 0.1], 0.35],
  ['goes below it where there is no room above', 0.55, [0.7, 0.1], [0, 0.1], 0.15],
  ['gives way to a taller one', 0.15, [0, 0.1], [0, 0.3], 0.35],
  ['comes free of one that covered it', 0, [0, 1], [0.4, 0.2], 0.3],
] as const)('beside the translation’s box, the original subtitle %s', (_, y, before, after, newY) => {
  expect(followFrame(box([y, 0.1]), box(before), box(after)).y).toBeCloseTo(newY)
})
