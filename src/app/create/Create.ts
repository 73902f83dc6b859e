import type { VideoTool } from '@/services/tasks/TaskForm'
import { LIP_AUDIO_LIMIT, PORTRAIT_LIMIT } from '@/session/mediaConstraints'
import type { AssetKind } from '@/session/records'
import { ROLE_TRANSLATION } from '@/session/taskTypes'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

const FACE_LABELS = { face: 'startFace', head: 'startHead', person: 'startPerson' }

/** The one form that the video tools share. Its sources, price and options are the classes beside this one. */
export class Create extends Feature {
  readonly page: PageRules = {
    title: () => this.app.t(this.app.models.taskForm.tool),
    enter: (way) => {
      const { quotes, sources } = this.app
      // The quote tells the balance too, which may have been topped up meanwhile.
      if (way === 'back' && !sources.locked) void quotes.estimate()
    },
    signedIn: () => this.app.sources.load(),

    pickers: () => {
      const { places, state } = this.app
      return [
        [state.regionOpen, () => (state.regionOpen = false)],
        [state.voicePickerOpen, places.closeVoices],
      ]
    },

    sheets: () => {
      const { state } = this.app
      return [
        [state.submitConfirm, () => (state.submitConfirm = false)],
        [state.languagePicker, () => (state.languagePicker = '')],
      ]
    },

    leave: () => (this.app.state.submitConfirm = false),

    openTool: async ({ key }) => {
      const { models, navigation, quotes, sources, tools } = this.app
      if (!tools.freeWorkbench()) return
      models.taskForm.tool = key as VideoTool
      quotes.resetQuote()
      navigation.go('create')
      if (this.app.requireSignIn()) await sources.load()
    },

    submission: () => {
      const { message, models, quotes, state, t } = this.app
      const count = models.batch.assets.length
      const videos =
        count > 1 ? message('common.projectEntry.pickedTitle', { count }) : models.flow.video?.name
      return {
        tool: t(models.taskForm.tool),
        subject: videos ?? '',
        credits: state.quote?.cost,
        pricing: state.quoteLoading,
        label: t(this.#submitLabel()),
        ready: quotes.canSubmit,
        submit: quotes.submit,
        confirm: quotes.confirmSubmit,
      }
    },

    useAssets: async (assets, tool) => {
      const { places, sources } = this.app
      if (sources.locked) return
      if (tool.key === 'lip' && assets[0]?.kind === 'audio') return places.selectLipAudio(assets)
      await sources.useVideos(assets)
    },
  }

  /** What the open library picker offers, and who takes it. */
  get picker() {
    const { places, sources, state } = this.app
    if (state.assetPicker === 'image') return { constraint: PORTRAIT_LIMIT, onSelect: places.selectPortrait }
    if (state.assetPicker === 'audio') return { constraint: LIP_AUDIO_LIMIT, onSelect: places.selectLipAudio }
    const { videoConstraint: constraint, videoMaxCount: maxCount } = sources
    return { constraint, maxCount, onSelect: sources.selectVideoAssets }
  }

  pickLibrary = (kind: AssetKind) => {
    if (this.app.requireSignIn()) this.app.state.assetPicker = kind
  }

  #submitLabel() {
    const { faceMode, taskType, tool } = this.app.models.taskForm
    if (tool === 'face') return FACE_LABELS[faceMode]
    if (tool === 'translate') return taskType === ROLE_TRANSLATION ? 'startCast' : 'startTranslate'
    return tool === 'erase' ? 'startErase' : 'startLip'
  }
}
