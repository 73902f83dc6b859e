import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

const FACE_LABELS = { face: 'startFace', head: 'startHead', person: 'startPerson' }
const TOOL_LABELS: Record<string, string> = { erase: 'startErase', lip: 'startLip' }

/** The one form that the video tools share. Its sources, price and options are the classes beside this one. */
export class Create extends Feature {
  readonly page: PageRules = {
    title: () => this.app.toolName,
    enter: (way) => {
      const { quotes, sources } = this.app
      // The quote tells the balance too, which may have been topped up meanwhile.
      if (way === 'back' && !sources.locked) void quotes.estimate()
    },
    signedIn: () => this.app.sources.load(),

    pickers: () => {
      const { state, taskVoice } = this.app
      return [
        [state.regionOpen, () => (state.regionOpen = false)],
        [state.voicePickerOpen, taskVoice.closePicker],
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

    openTool: async (tool) => {
      const { navigation, quotes, sources, state, tools } = this.app
      if (!(await tools.freeWorkbench())) return
      state.selectedTool = tool
      quotes.resetQuote()
      navigation.go('create')
      if (this.app.requireSignIn()) await sources.load()
    },

    submission: () => {
      const { message, models, quotes, state, t, toolName } = this.app
      const count = models.batch.assets.length
      const videos =
        count > 1 ? message('common.projectEntry.pickedTitle', { count }) : models.flow.video?.name
      return {
        tool: toolName,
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
      const { lipAudio, quotes, sources } = this.app
      if (sources.locked) return
      if (tool.key === 'lip' && assets[0]?.kind === 'audio') return lipAudio.use(assets[0])
      sources.useVideos(assets)
      await quotes.estimate()
    },
  }

  #submitLabel() {
    const { faceMode, selectedTool } = this.app.state
    const { cast, translationMode } = this.app.models.taskForm
    if (selectedTool.key !== 'translate') return TOOL_LABELS[selectedTool.key] ?? FACE_LABELS[faceMode]
    return cast && translationMode === 'dub-multi' ? 'startCast' : 'startTranslate'
  }
}
