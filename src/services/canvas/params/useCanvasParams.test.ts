/*
 * Runs the parameter form against a signed-in test app and checks which fields it shows, how one
 * change carries over to other parameters, and what is stored in the end. `newStep` adds a step to
 * a new canvas and `formOf` opens a form on it. Updates are written back to the canvas, so the
 * tests read the node's stored parameters and not a copy held by the form. Some corrections happen
 * only after a tick, which is why a few tests wait for `nextTick` before they look.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { localizedMessage } from '@/i18n/texts'
import { signedInApp } from '@/testing/testApp'
import { fromTemplate } from '@/testing/testCanvas'
import type { CanvasModel } from '../CanvasModel'
import { CANVAS_TEMPLATES } from '../canvasTemplates'
import { enteredNumber, paramEntries } from './paramFields'
import { selectOptions } from './paramOptions'
import { useCanvasParams } from './useCanvasParams'
import { supportsMethod } from './videoParams'

/**
 * Stands in for a component: the effect scope gives the composable's watchers an owner, and
 * `updateParams` closes the loop by storing each change on the node.
 */
async function formOf(canvas: CanvasModel, key: string, wiredArgumentKeys: string[] = []) {
  const { data } = canvas.nodes.find(({ id }) => id === key)!
  const catalogEntry = canvas.catalogByKey.get(data.capability!)
  const model = effectScope().run(() =>
    useCanvasParams(
      () => ({ catalogEntry, intent: data.intent, params: data.params!, wiredArgumentKeys }),
      canvas.library,
      (params) => canvas.updateParams(key, params),
    ),
  )!
  // Until the models are loaded, the form finds no model, and a video step would have no
  // resolutions or durations to choose from.
  await vi.waitUntil(() => !model.videoCatalogLoading.value, { interval: 1 })
  const entry = (field: string) => paramEntries(model.form.value).find((shown) => shown.key === field)!
  return {
    ...model,
    entry,
    // A function, so that a test sees the parameters as they are after its latest update.
    params: () => data.params,
    fields: () =>
      paramEntries(model.form.value)
        .map((shown) => shown.key)
        .join(' '),
    labels: (field: string) =>
      selectOptions(
        model.form.value,
        entry(field),
        (text, values) => localizedMessage(text, 'en-US', values),
        'en-US',
      )!.map(({ label }) => label),
  }
}

async function newStep(capability: string, intent?: string, wiredArgumentKeys?: string[]) {
  const { canvas } = (await signedInApp()).app.models
  await canvas.list()
  canvas.newCanvas('test')
  return formOf(canvas, canvas.addCapability(capability, intent)!, wiredArgumentKeys)
}

// Opening a form may fill in or correct parameters. Had a template a value that the form changes,
// merely looking at a step would mark the canvas as unsaved.
test.each(CANVAS_TEMPLATES.map(({ key }) => key))(
  'looking at the steps of %s leaves it saved',
  async (key) => {
    const user = await signedInApp()
    const canvas = await fromTemplate(user.app, user, key)
    await canvas.save()
    for (const { id, data } of canvas.nodes) if (data.capability) await formOf(canvas, id)
    expect(canvas.dirty).toBe(false)
  },
)

// The expected text holds the keys in display order. The third row shows that a wired reference
// loses its field, and the last that a step can have no fields at all.
test.each([
  ['image.generate', 'create', [], 'genModel resolution imageCount aspectRatio prompt'],
  ['video.generate', 'create', [], 'genModel prompt referenceAssetIds resolution duration aspectRatio'],
  ['video.generate', 'create', ['referenceAssetIds'], 'genModel prompt resolution duration aspectRatio'],
  ['video.generate', 'restyle', [], 'genModel prompt resolution duration aspectRatio'],
  ['video.translate', undefined, [], 'originalLang destLang timbre burnSubtitle'],
  ['audio.tts', undefined, [], 'lang timbre text emotion textNormalization'],
  ['video.face_swap', undefined, [], ''],
])('%s %s, fed %j, shows: %s', async (capability, intent, wired, fields) =>
  expect((await newStep(capability, intent, wired)).fields()).toBe(fields),
)

// Neither missing modes nor a mode without reference modes may be read as support for mixed
// references.
test.each([null, ['i2v']])('a video model of the modes %j, and no reference modes, takes none', (modes) => {
  const model = { code: 'new', displayName: 'New', modes, referenceModes: null }
  expect(supportsMethod(model, 'omni')).toBe(false)
})

test('a video step stays one that its model can make', async () => {
  const form = await newStep('video.generate')
  form.update('referenceAssetIds', [1])
  // The new model brings its own resolution, duration and ratio, while the reference added before
  // the switch has to survive it.
  form.update('genModel', 'minimax_h3')
  expect(form.params()).toMatchObject({
    resolution: '768P',
    duration: 5,
    aspectRatio: '16:9',
    referenceAssetIds: [1],
  })

  form.changeVideoGenerationMethod('first_last')
  expect(form.params()).toMatchObject({ genModel: 'minimax_h3', aspectRatio: 'adaptive' })
  // The ratio has no field here because it follows the first frame, and the mixed references give
  // way to the two frames.
  expect(form.fields()).toBe('genModel prompt refImageAssetId endFrameAssetId resolution duration')

  form.update('genModel', 'hailuo_2_3_fast')
  form.update('duration', 10)
  form.update('resolution', '1080P')
  // This model offers no 10 seconds at 1080P, so the duration falls back to the first one listed
  // there, which is 5.
  expect(form.params()!.duration).toBe(5)

  form.update('refImageAssetId', 1)
  form.changeVideoGenerationMethod('text')
  await nextTick()
  const defaults = { genModel: 'seedance_2_0', resolution: '480p', duration: 4, aspectRatio: '16:9' }
  // `toEqual` compares the whole object but ignores undefined values, so it fails if the first
  // frame or the reference mode is still set after the switch to text.
  expect(form.params()).toEqual({ genMode: 0, ...defaults })
})

test('an image step follows the limits and prices of its model', async () => {
  const form = await newStep('image.generate')
  form.update('imageCount', 12)
  form.update('outputMode', 'set')
  form.update('genModel', 'seedream_5_pro')
  // Changing to the pro model cuts 12 images to 9 and resets the resolution to 1k, but leaves the
  // image set as it is.
  expect(form.params()).toMatchObject({ imageCount: 9, resolution: '1k', outputMode: 'set' })
  expect(form.labels('resolution')[0]).toMatch(/^Standard 1K · \d+ credits/)
  const entered = ['3.7', '50', '-1', 'abc', ''].map((text) =>
    enteredNumber(form.form.value, form.entry('imageCount'), text),
  )
  // In order: rounded down, cut to the pro limit, raised to the minimum, and twice nothing because
  // the text is no number.
  expect(entered).toEqual([3, 9, 1, undefined, undefined])
  form.update('imageCount', 1)
  await nextTick()
  // `changeParam` leaves `outputMode` alone; it goes after the tick, once the count is down to a
  // single image.
  expect(form.params()).not.toHaveProperty('outputMode')
})

test('a step never translates into the language that it starts from', async () => {
  const form = await newStep('video.translate')
  form.update('originalLang', 'en')
  // The target was `en` by default, so choosing `en` as the source moves it to `es`, the first
  // language left of the 11 still offered.
  expect([form.params()!.destLang, form.labels('destLang').length]).toEqual(['es', 11])
})
