import { Canvases } from '../canvas/Canvases.ts'
import type { CanvasGraph, GraphNode, LaunchItem } from '../canvas/records.ts'
import type { ServiceEvent } from '../eventStream.ts'
import { everyField } from '../everyField.ts'
import { imagePlan, videoPlan } from '../generation/plans.ts'
import { Input } from '../Input.ts'
import type { Asset, TaskPlan } from '../records.ts'
import type { Sandbox } from '../Sandbox.ts'
import { speechPlan } from '../speech/routes.ts'
import { videoToolPlan } from '../videoTools/videoToolPlan.ts'
import { SYSTEM_VOICES } from '../voices/systemVoices.ts'
import { addRow, addToolRow, type Conversation } from './Conversations.ts'
import { redoOf } from './launches.ts'
import { WORDS } from './words.ts'

const SHOT = { genModel: 'seedance_2_0', resolution: '480p', duration: 6, aspectRatio: '9:16' }
const TARGETS: [RegExp, string][] = [
  [/日[语文]|japanese/i, 'ja'],
  [/中文|汉语|chinese/i, 'zh'],
]

/** The agent's answer to one message. Its words are scripted and picked by key words; what it proposes is real. */
export class Turn {
  readonly events: ServiceEvent[] = []

  constructor(
    private readonly sandbox: Sandbox,
    private readonly conversation: Conversation,
    private readonly text: string,
    private readonly assets: Asset[],
  ) {}

  answer() {
    const { conversation, text } = this
    const intents: [RegExp, () => void][] = [
      [/重做|\bredo\b/i, () => this.#offerRedo()],
      [/一键成片|镜头.*旁白|one-click|shots.*voice-over/i, () => this.#offerPlan()],
      [/素材库|\blibrary\b/i, () => this.#showLibrary()],
      [/换脸|swap/i, () => this.#offerFaceSwap()],
      [/擦除|erase/i, () => this.#offerOnVideo('video.erase', { taskType: 12, subtitleRemoval: 1 })],
      [/翻译|translat/i, () => this.#offerTranslation()],
      [/朗读|配音|read aloud|speech/i, () => this.#offerSpeech()],
      [/(生成|做).*视频|(generate|make).*(clip|video)/i, () => this.#offerVideo()],
      [/海报|图片|画一|poster|image|picture/i, () => this.#offerImage()],
    ]
    this.#stream('thinking', this.#word('thinking'))
    if (conversation.scripted) this.#say(conversation.scripted)
    else (intents.find(([pattern]) => pattern.test(text))?.[1] ?? (() => this.#say(this.#word('help'))))()
    conversation.scripted = undefined
    return this.events
  }

  #offerOnVideo(capability: string, task: object, args: object = {}) {
    const assetId = this.#asset('video')
    if (!assetId) return this.#say(this.#word('needsVideo'))
    const plan = videoToolPlan(this.sandbox, this.conversation.user, new Input({ ...task, assetId }))
    this.#offer(capability, plan, { assetId, ...args })
  }

  #offerTranslation() {
    const destLang = TARGETS.find(([pattern]) => pattern.test(this.text))?.[1] ?? 'en'
    this.#offerOnVideo(
      'video.translate',
      { taskType: 1, originalLang: 'auto', destLang, timbre: 'VOICE_CLONE' },
      { destLang },
    )
  }

  #offerFaceSwap() {
    const face = this.assets.find(({ kind }) => kind === 'image')
    if (!face || !this.#asset('video')) return this.#say(this.#word('needsFace'))
    this.#offerOnVideo(
      'video.face_swap',
      { taskType: 15, imageS3Id: face.fileId },
      { refImageAssetId: face.id },
    )
  }

  #offerSpeech() {
    const text = this.text.replace(/^[^:：]*[:：]\s*/, '') || this.text
    const { id, name, nameEn, lang } = voiceFor(text)
    const plan = speechPlan(
      this.sandbox,
      this.conversation.user,
      new Input({ text, timbre: id, language: lang, rate: 50 }),
    )
    this.#offer('audio.tts', plan, { text, voiceId: this.conversation.language === 'en' ? nameEn : name })
  }

  #offerVideo() {
    const refImageAssetId = this.#asset('image')
    const task = { ...SHOT, prompt: this.text, genMode: refImageAssetId ? 1 : 0, refImageAssetId }
    const plan = videoPlan(this.sandbox, this.conversation.user, new Input(task))
    const { resolution, aspectRatio, duration: durationSec } = SHOT
    this.#offer('video.generate', plan, {
      prompt: this.text,
      refImageAssetId,
      resolution,
      aspectRatio,
      durationSec,
    })
  }

  #offerImage() {
    const args = { prompt: this.text.slice(0, 1500), resolution: '2k', aspectRatio: '9:16' }
    const task = new Input({ ...args, genModel: 'seedream_5_lite', imageCount: 1 })
    this.#offer('image.generate', imagePlan(this.sandbox, this.conversation.user, task), args)
  }

  #offer(capability: string, plan: TaskPlan, args: object) {
    const { conversation } = this
    const proposalId = `p-${this.sandbox.nextId()}`
    const card = { proposalId, capability, args, costCredits: plan.cost, ...this.#verdict(plan.cost) }
    this.#say(this.#word('proposal'))
    conversation.tasks.set(proposalId, {
      plan,
      row: addToolRow(conversation, 'propose_task', card, 'PENDING'),
    })
    this.events.push(['plan', card])
  }

  #offerPlan() {
    const { conversation, sandbox } = this
    const canvases = sandbox.part(Canvases)
    const assetId = this.#asset('image')
    const title = this.#word('planTitle')
    const graph = filmGraph(this.text, this.#word('pitch'), assetId)
    for (const { key, params } of graph.nodes) if (params) params.name = this.#word(key as keyof typeof WORDS)
    const canvas = canvases.draft(conversation.user, {
      name: title,
      graphJson: JSON.stringify(graph, everyField),
      fromAgent: true,
    })
    const item: LaunchItem = { inputAssetIds: assetId ? { photo: assetId } : {} }
    const steps = canvases
      .plan(conversation.user, canvas, { items: [item] })[0]!
      .nodes.map(({ step, cost }) => ({
        stepKey: step.key,
        label: this.#word(step.key as keyof typeof WORDS),
        capability: step.capability,
        estCredits: cost,
      }))
    const knownCredits = steps.reduce((sum, { estCredits }) => sum + estCredits, 0)
    const args = { assetId, aspectRatio: SHOT.aspectRatio, durationSec: 2 * SHOT.duration }
    const card = {
      planId: `g-${sandbox.nextId()}`,
      title,
      args,
      steps,
      knownCredits,
      ...this.#verdict(knownCredits),
    }
    this.#say(this.#word('plan'))
    const row = addToolRow(conversation, 'propose_plan', card, 'PENDING')
    conversation.plans.set(card.planId, { row, canvas, item, steps, runs: [] })
    this.events.push(['plan_group', card])
  }

  #offerRedo() {
    const { conversation, sandbox } = this
    const canvases = sandbox.part(Canvases)
    const own = canvases.of(conversation.user)
    const [planId, plan] = [...conversation.plans].findLast(([, { canvas }]) => own.includes(canvas)) ?? []
    if (!plan) return this.#say(this.#word('nothingToRedo'))
    const named = plan.steps.find(({ label }) => this.text.toLowerCase().includes(label.toLowerCase()))
    const { stepKey, label: stepLabel } = named ?? plan.steps[0]!
    const mode = 'WITH_DOWNSTREAM'
    const { estimatedCredits } = canvases.quote(conversation.user, plan.canvas, redoOf(stepKey, mode))
    const card = { planId, stepKey, stepLabel, mode, estimatedCredits, status: 'AWAITING_CONFIRM' }
    this.#say(this.#word('redo'))
    addToolRow(conversation, 'plan_rerun_step', card)
    this.events.push(['rerun_proposal', card])
  }

  #showLibrary() {
    const newest = this.sandbox.library.assetsOf(this.conversation.user).toReversed()
    const found = { assets: newest.slice(0, 12).map(({ id, name }) => ({ id, name })) }
    this.#say(this.#word(newest.length ? 'library' : 'emptyLibrary'))
    addToolRow(this.conversation, 'list_assets', found)
    this.events.push(['tool_result', { name: 'list_assets', result: JSON.stringify(found) }])
  }

  #verdict(cost: number) {
    return {
      quoteComplete: true,
      affordable: cost <= this.sandbox.credits.balance(this.conversation.user).total,
    }
  }

  #asset(kind: Asset['kind']) {
    return this.assets.find((asset) => asset.kind === kind)?.id
  }

  #word(key: keyof typeof WORDS) {
    return WORDS[key][this.conversation.language === 'en' ? 1 : 0]
  }

  #say(content: string) {
    addRow(this.conversation, { role: 'assistant', content })
    this.#stream('token', content)
  }

  #stream(type: string, text: string) {
    for (const [delta] of text.matchAll(/\p{Script=Han}{1,2}|\P{Script=Han}{1,5}/gu))
      this.events.push([type, { delta }])
  }
}

function voiceFor(text: string) {
  const language = /\p{Script=Han}/u.test(text) ? 'zh' : 'en'
  return SYSTEM_VOICES.find(({ lang }) => lang === language)!
}

const step = (key: string, capability: string, x: number, y: number, params = {}): GraphNode => ({
  key,
  kind: 'capability',
  capability,
  params,
  x,
  y,
})

/**
 * Two shots, from the photo where there is one, joined and given a voice. Their settings are those that the app would save:
 * another one would make their results out of date.
 */
function filmGraph(prompt: string, pitch: string, photoId?: number): CanvasGraph {
  const shot = (key: string, y: number) => ({
    ...step(key, 'video.generate', 420, y, {
      ...SHOT,
      prompt,
      ...(photoId ? { genMode: 1, referenceMode: 'omni' } : { genMode: 0 }),
    }),
    intent: 'create',
  })
  const { id: timbre, lang } = voiceFor(pitch)
  const graph: CanvasGraph = {
    schemaVersion: 3,
    nodes: [
      shot('shot1', 40),
      shot('shot2', 460),
      step('voice', 'audio.tts', 800, 670, {
        text: pitch,
        timbre,
        lang,
        emotion: 'auto',
        textNormalization: 'auto',
      }),
      step('film', 'video.assemble', 800, 250),
      step('dub', 'video.dub', 1180, 460),
    ],
    edges: [
      { from: 'shot1', to: 'film', toPort: 'segments' },
      { from: 'shot2', to: 'film', toPort: 'segments' },
      { from: 'film', to: 'dub', toPort: 'originalVideo' },
      { from: 'voice', to: 'dub', toPort: 'source' },
    ],
  }
  if (!photoId) return graph
  const resource = { type: 'image', bindingMode: 'fixed', batchMode: 'single' } as const
  graph.nodes.push({
    key: 'photo',
    kind: 'resource',
    resource: { ...resource, assetIds: [photoId] },
    x: 40,
    y: 250,
  })
  for (const to of ['shot1', 'shot2']) graph.edges.push({ from: 'photo', to, toPort: 'referenceImage' })
  return graph
}
