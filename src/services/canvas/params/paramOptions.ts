/*
 * Builds the labelled choices of a parameter field. `selectOptions` takes the values from
 * `ownOptions`, which looks at the step's languages, image model or video model, and turns to the
 * schema's enum only when that gives undefined; `optionLabel` then names each value. Because
 * choices depend on other parameters, they have to be worked out again whenever the form changes.
 * Video methods are listed separately, by what the loaded models support.
 */
import type { Translate } from '@/i18n/texts'
import {
  CANVAS_TARGET_LANGUAGES,
  canvasLanguageName,
  sourceLanguageOf,
  targetLanguagesExcept,
} from '@/i18n/translationLanguages'
import { knownText, type ParamEntry } from './paramFields'
import type { ParamForm, VideoMethod } from './paramForm'
import { modelsFor, supportsMethod } from './videoParams'

export interface ParamOption {
  label: string
  value: unknown
}

const SPOKEN_LANGUAGES = ['auto', 'zh', ...CANVAS_TARGET_LANGUAGES]
const LANGUAGE_KEYS = ['originalLang', 'sourceLang', 'destLang', 'lang']
/**
 * For a video step these come from the model list and not from the schema.
 */
const MODEL_CHOICES = ['genModel', 'resolution', 'duration', 'aspectRatio']

const FIXED_OPTIONS: Record<string, unknown[]> = {
  originalLang: SPOKEN_LANGUAGES,
  sourceLang: SPOKEN_LANGUAGES,
  lang: SPOKEN_LANGUAGES,
  subtitleRemoval: [1, 2],
  emotion: ['auto', 'neutral', 'happy', 'sad', 'angry', 'surprised'],
  textNormalization: ['auto', 'on', 'off'],
}

/** By key and value. */
const OPTION_LABELS: Record<string, string> = {
  'genModel seedream_5_lite': 'canvas.param.imageModelLite',
  'genModel seedream_5_pro': 'canvas.param.imageModelPro',
  'genMode 0': 'canvas.param.textToVideo',
  'genMode 1': 'canvas.param.referenceToVideo',
  'referenceMode first_last': 'canvas.param.firstLastFrames',
  'referenceMode omni': 'canvas.param.omniReference',
  'aspectRatio adaptive': 'videoGeneration.aspectRatioAdaptive',
  'subtitleRemoval 1': 'canvas.param.eraseAuto',
  'subtitleRemoval 2': 'canvas.param.eraseManual',
}

/**
 * The order here is the order in which the methods are offered.
 */
const METHOD_LABELS: [VideoMethod, string][] = [
  ['text', 'canvas.param.textToVideo'],
  ['first_last', 'canvas.param.firstLastFrames'],
  ['omni', 'canvas.param.omniReference'],
]

/** The values of a choice, as far as they don't come from the schema. */
function ownOptions(form: ParamForm, key: string): unknown[] | undefined {
  const { params, model } = form
  // The source language is left out, so a step can't be set to translate into the language it
  // starts from.
  if (key === 'destLang') return targetLanguagesExcept([sourceLanguageOf(params)])
  if (key === 'resolution' && form.isImage) return form.isProImage ? ['1k', '2k'] : ['2k', '4k']
  // Undefined and an empty list differ here. Undefined lets `selectOptions` use the schema's enum,
  // while an empty list, such as that of a video model not yet loaded, stays empty and disables
  // the select.
  if (!form.isVideo || !MODEL_CHOICES.includes(key)) return FIXED_OPTIONS[key]
  if (key === 'genModel') return modelsFor(form, form.method).map(({ code }) => code)
  if (key === 'aspectRatio') return model?.aspectRatios ?? []
  const options = model?.resolutionOptions ?? []
  if (key === 'resolution') return options.map(({ resolution }) => resolution)
  // Durations belong to a resolution, so a stored resolution that the model doesn't offer leaves
  // no duration to choose.
  return options.find(({ resolution }) => resolution === params.resolution)?.durations ?? []
}

/** The labelled values of a field; none for a field that is no choice. */
export function selectOptions(
  form: ParamForm,
  { key, schema }: ParamEntry,
  translate: Translate,
  locale: string,
) {
  // `??` keeps an empty list of our own. With `||` a video step would offer the schema's values
  // while its models are missing.
  const values = ownOptions(form, key) ?? (schema.enum?.length ? schema.enum : undefined)
  return values?.map((value): ParamOption => ({
    value,
    label: optionLabel(form, key, String(value), translate, locale),
  }))
}

/** What a video step can choose is known from the list of models alone. */
export const isVideoSelectDisabled = (form: ParamForm, key: string) =>
  form.isVideo && !ownOptions(form, key)?.length

export function videoMethodOptions({ models }: ParamForm, translate: Translate) {
  // With no models loaded all three methods are offered; otherwise a method needs at least one
  // model that supports it.
  return METHOD_LABELS.filter(
    ([method]) => !models.length || models.some((model) => supportsMethod(model, method)),
  ).map(([value, labelKey]) => ({ value, label: translate(labelKey) }))
}

function optionLabel(form: ParamForm, key: string, value: string, translate: Translate, locale: string) {
  if (LANGUAGE_KEYS.includes(key)) {
    return value === 'auto' ? translate('canvas.param.autoDetect') : canvasLanguageName(value, locale)
  }
  if (form.isImage && key === 'resolution') return imageResolutionLabel(form, value, translate)
  if (form.isImage && key === 'aspectRatio' && value === 'adaptive')
    return translate('canvas.param.imageAspectRatioAdaptive')
  // The value arrives as text, so the number 1 and the text '1' find the same label:
  // `subtitleRemoval 1` in both cases.
  const labelKey = OPTION_LABELS[`${key} ${value}`]
  if (labelKey) return translate(labelKey)
  if (key === 'duration') return translate('videoGeneration.durationSeconds', { n: value })
  if (key === 'emotion' || key === 'textNormalization') return translate(`canvas.param.${key}.${value}`)
  if (key !== 'genModel') return value
  // A model without a translated name shows the name from the list, and its bare code if it isn't
  // listed or that name is empty.
  const listed = form.models.find(({ code }) => code === value)
  return knownText(`videoGeneration.models.${value}.name`, translate) ?? (listed?.displayName || value)
}

function imageResolutionLabel({ catalogEntry, params }: ParamForm, resolution: string, translate: Translate) {
  const label = translate(`canvas.param.imageResolution${resolution}`)
  const model = typeof params.genModel === 'string' ? params.genModel : 'seedream_5_lite'
  const credits = catalogEntry?.imageResolutionCredits?.[model]?.[resolution]
  // Testing for a number keeps a price of 0 visible; only a missing price leaves the plain label.
  return typeof credits === 'number'
    ? translate('canvas.param.imageResolutionWithPrice', { label, credits })
    : label
}
