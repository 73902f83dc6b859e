import { errorText } from '@/app/errorText'
import { localizedMessage, type Locale } from '@/i18n/texts'
import type { GenerationStore } from '@/services/generation/GenerationStore'
import { promptLimit } from '@/services/generation/modelRules'
import { maxReferenceImages, ofKind, ReferenceRefusal } from '@/services/generation/referenceRules'
import { messageOf } from '@/session/messageOf'

const GENERATION_ERROR_KEYS: Record<string, string> = {
  PROMPT_REQUIRED: 'imageGeneration.needPrompt',
  REFERENCE_REQUIRED: 'videoGeneration.needReferenceMaterial',
  INVALID_MODEL_SETTINGS: 'videoGeneration.modelIncompatibleMode',
  REFERENCE_LIMIT: 'videoGeneration.mobile.referenceLimits',
  QUOTE_UNAVAILABLE: 'common.submitCostUnknown',
  QUOTE_CHANGED: 'common.submitCostUnknown',
  TASK_RUNNING: 'myProjects.detail.taskRecord.deleteBlockedRunning',
}

/** A failure of the generation screen in words; `name` is that of the reference it is about. */
export function failureText(failure: string, locale: Locale, name = '') {
  if (Object.hasOwn(GENERATION_ERROR_KEYS, failure))
    return localizedMessage(GENERATION_ERROR_KEYS[failure]!, locale)
  if (failure.startsWith('videoGeneration.')) return localizedMessage(failure, locale, { name }).trim()
  return errorText(failure, locale)
}

/** What keeps the form from being submitted; empty when nothing does. */
export function invalidReason(form: GenerationStore, locale: Locale) {
  try {
    form.validate()
    return ''
  } catch (error) {
    const failure = messageOf(error)
    const text = (key: string, n?: number) => localizedMessage(`videoGeneration.${key}`, locale, { n })
    const mostImages = maxReferenceImages(form.spec)
    if (failure === 'PROMPT_REQUIRED' && form.prompt.trim()) return text('promptOverLimit', promptLimit(form))
    if (failure === 'REFERENCE_REQUIRED' && form.mobileMode === 'frames') return text('needFirstFrame')
    if (failure === 'REFERENCE_LIMIT') {
      if (ofKind(form.references, 'image').length > mostImages)
        return text('referenceImageCountLimitError', mostImages)
      return text('referenceCountError', form.maxReferences)
    }
    return failureText(failure, locale, error instanceof ReferenceRefusal ? error.assetName : '')
  }
}
