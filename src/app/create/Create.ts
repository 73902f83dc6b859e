import type { FaceMode, VideoTool } from '@/services/tasks/TaskForm'
import { LIP_AUDIO_LIMIT, PORTRAIT_LIMIT } from '@/session/mediaConstraints'
import type { AssetKind } from '@/session/records'
import { ERASE, FACE_SWAP, HEAD_SWAP, LIP_SYNC, PERSON_SWAP, ROLE_TRANSLATION } from '@/session/taskTypes'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

/** What the button that starts a task says; the others translate. */
const LABELS: Record<number, string> = {
  [ERASE]: 'startErase',
  [LIP_SYNC]: 'startLip',
  [FACE_SWAP]: 'startFace',
  [HEAD_SWAP]: 'startHead',
  [PERSON_SWAP]: 'startPerson',
  [ROLE_TRANSLATION]: 'startCast',
}

/** The one form that the video tools share. Its sources, price and options are the classes beside this one. */
export class Create extends Feature {
  readonly page: PageRules = {
    title: () => this.app.t(this.app.models.taskForm.tool),
    enter: (way) => {
      const { quotes, sources } = this.app
      // The quote tells the balance too, which may have been topped up meanwhile.
      if (way === 'back' && !sources.locked) void quotes.estimate()
    },
    // Whoever was short of credits may have bought some on the website.
    shown: () => {
      const { quotes, sources, state } = this.app
      if (state.quote && state.quoteError && !sources.locked) return quotes.estimate()
    },
    signedIn: () => this.app.sources.load(),

    pickers: () => [
      [this.app.state.regionOpen, () => (this.app.state.regionOpen = false)],
      [this.app.state.voicePickerOpen, this.app.places.closeVoices],
    ],

    sheets: () => [
      [this.app.state.submitConfirm, () => (this.app.state.submitConfirm = false)],
      [this.app.state.languagePicker, () => (this.app.state.languagePicker = '')],
    ],

    leave: () => (this.app.state.submitConfirm = false),

    openTool: async ({ key }) => {
      const { models, navigation, quotes, runner, sources, tools } = this.app
      if (!tools.freeWorkbench()) return
      const { batch, flow } = models
      const [video] = batch.assets
      // A speech has taken its place in the record.
      if (video && !flow.recovery?.assetId) void runner.runAction(() => flow.useAsset(video))
      models.taskForm.tool = key as VideoTool
      quotes.resetQuote()
      navigation.go('create')
      if (this.app.requireSignIn()) await sources.load()
    },

    submission: () => {
      const { message, models, quotes, state, t } = this.app
      const { faceMode, isGenerated, optionKeys, taskType, tool } = models.taskForm
      const name = isGenerated ? message(`modal.faceSwap.${faceMode}Mode`) : t(tool)
      const count = models.batch.assets.length
      const videos =
        count > 1 ? message('common.projectEntry.pickedTitle', { count }) : models.flow.video?.name
      return {
        tool: [name, ...optionKeys.map(t)].join(' · '),
        subject: videos ?? '',
        // An order that another tab has left open takes the place of the videos.
        credits: models.flow.video && state.quote?.cost,
        pricing: state.quoteLoading,
        label: t(LABELS[taskType] ?? 'startTranslate'),
        ready: quotes.canSubmit,
        submit: quotes.submit,
        confirm: quotes.confirmSubmit,
      }
    },

    useAssets: async (assets, tool) => {
      const { places, sources } = this.app
      if (sources.locked) return
      if (tool.key === 'lip' && assets[0]?.kind === 'audio') await places.selectLipAudio(assets)
      else await sources.selectVideoAssets(assets)
    },
  }

  /** What the open library picker offers, and who takes it. */
  get picker() {
    const { places, sources, state } = this.app
    const { selectVideoAssets, videoConstraint, videoMaxCount } = sources
    if (state.assetPicker === 'image') return { constraint: PORTRAIT_LIMIT, onSelect: places.selectPortrait }
    if (state.assetPicker === 'audio') return { constraint: LIP_AUDIO_LIMIT, onSelect: places.selectLipAudio }
    return { constraint: videoConstraint, maxCount: videoMaxCount, onSelect: selectVideoAssets }
  }

  setFaceMode = async (mode: FaceMode) => {
    const { models, quotes, sources } = this.app
    const { personSwap, taskForm } = models
    if (sources.locked) return
    // Each mode asks for a consent of its own.
    if (mode !== taskForm.faceMode) taskForm.portraitAgreed = false
    taskForm.faceMode = mode
    if (mode !== 'face') personSwap.mode = mode
    await quotes.estimate()
  }

  pickLibrary = (kind: AssetKind) => {
    if (this.app.requireSignIn()) this.app.state.assetPicker = kind
  }
}
