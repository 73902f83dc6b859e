import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import type { GenerationModel } from '@/services/generation/records'
import type { AccountLibrary } from '@/session/AccountLibrary'
import type { NodeParams } from '../canvasRecords'
import { normalizeNodeParams } from '../nodeParams'
import { changeParam } from './changeParam'
import { paramForm, type CanvasParamSource, type VideoMethod } from './paramForm'
import { listVideoModels } from './promptLimits'
import { normalizeVideoParams, resetVideoParams, withMethod } from './videoParams'

/**
 * The model of one step's form. It never writes the step: every change goes to `onChange` as a whole new set, and a set
 * that equals the present one does not go at all.
 */
export function useCanvasParams(
  source: () => CanvasParamSource,
  library: AccountLibrary,
  onChange: (params: NodeParams) => void,
) {
  const videoGenModels = shallowRef<GenerationModel[]>([])
  const videoCatalogLoading = ref(false)
  const form = computed(() => paramForm(source(), videoGenModels.value))
  let alive = true
  onScopeDispose(() => (alive = false))

  function emit(params: NodeParams) {
    if (JSON.stringify(params) !== JSON.stringify(form.value.params)) onChange(params)
  }

  function keepInOrder() {
    const { capability, intent, params, isImage } = form.value
    if (!capability) return
    const filled = normalizeNodeParams(capability, intent, params)
    // One image is neither a set nor a choice.
    if (isImage && Number(filled.imageCount) === 1) delete filled.outputMode
    emit(filled)
  }

  async function loadVideoModels() {
    videoCatalogLoading.value = true
    const models = await listVideoModels(library, form.value.intent).catch(() => [])
    videoCatalogLoading.value = false
    if (!alive || !models.length) return
    videoGenModels.value = models
    emit(normalizeVideoParams(form.value, form.value.params))
  }

  watch(() => JSON.stringify(form.value.params), keepInOrder, { immediate: true })
  if (form.value.isVideo) void loadVideoModels()

  return {
    form,
    videoCatalogLoading,
    update: (key: string, value: unknown) => emit(changeParam(form.value, key, value)),
    /** A library voice by its id, or "VOICE_CLONE". */
    setVoice: (timbre: string) => emit({ ...form.value.params, timbre, soundCloneId: undefined }),
    changeVideoGenerationMethod(method: VideoMethod) {
      const { models, params } = form.value
      if (models.length) emit(resetVideoParams(form.value, withMethod(params, method)))
    },
  }
}
