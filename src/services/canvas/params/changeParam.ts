/*
 * Works out a step's next parameters when one field is edited, together with the fields that must
 * follow it. The edit goes into a copy, so `form.params` stays as it was and the caller has to
 * store the result. `form` still describes the step before the edit, which is why the helpers are
 * given the new parameters as well.
 */
import { sourceLanguageOf, targetLanguagesExcept, TRANSLATE_CAPABILITIES } from '@/i18n/translationLanguages'
import type { NodeParams } from '../canvasRecords'
import { MOST_PRO_IMAGES } from './paramFields'
import { PRO_IMAGE_MODEL, type ParamForm } from './paramForm'
import { findResolutionOption, resetVideoParams } from './videoParams'

/** The parameters after one field has changed, with what depends on that field. An empty value takes its key away. */
export function changeParam(form: ParamForm, key: string, value: unknown): NodeParams {
  const params = { ...form.params, [key]: value }
  if (value == null || value === '') delete params[key]

  if (key === 'genModel' && form.isVideo) return resetVideoParams(form, params)
  if (key === 'genModel' && form.isImage) return fitImageModel(params)
  if (key === 'resolution') {
    // A duration that the new resolution also offers is kept, otherwise the first one offered is
    // taken.
    const durations = (form.isVideo && findResolutionOption(form.model, value)?.durations) || []
    return {
      ...params,
      duration: durations.find((seconds) => seconds === Number(params.duration)) ?? durations[0],
    }
  }
  const isSource = key === 'originalLang' || key === 'sourceLang'
  return isSource && TRANSLATE_CAPABILITIES.has(form.capability) ? avoidSameLanguage(params) : params
}

function fitImageModel(params: NodeParams) {
  const wanted = Number(params.imageCount)
  // A count that is no positive whole number becomes 1. A count of 12 turns into 9 for the pro
  // model and stays 12 for another.
  const count = Number.isInteger(wanted) && wanted > 0 ? wanted : 1
  return params.genModel === PRO_IMAGE_MODEL
    ? { ...params, imageCount: Math.min(count, MOST_PRO_IMAGES), resolution: '1k' }
    : { ...params, imageCount: count, resolution: '2k' }
}

function avoidSameLanguage(params: NodeParams) {
  const source = sourceLanguageOf(params)
  const same = typeof params.destLang === 'string' && params.destLang.toLowerCase() === source
  return same ? { ...params, destLang: targetLanguagesExcept([source])[0] } : params
}
