import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

/** The one form that the video tools share. Its sources, price and options are the classes beside this one. */
export class Create extends Feature {
  readonly page: PageRules = {
    title: () => this.app.toolName,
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

    useAssets: async (assets, tool) => {
      const { lipAudio, quotes, sources } = this.app
      if (sources.locked) return
      if (tool.key === 'lip' && assets[0]?.kind === 'audio') return lipAudio.use(assets[0])
      sources.useVideos(assets)
      await quotes.estimate()
    },
  }
}
