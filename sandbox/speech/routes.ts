/*
 * Quotes, plans and prices speech tasks, turns a finished one into an asset and translates
 * scripts. A quote only informs: it reports price and balance. A submission goes through
 * submissionRoute, for which speechPlan checks the order and returns the plan with its cost. Both
 * take the price from speechPrice, so the same text costs what was quoted. Voices decides in both
 * whether a voice can speak the language.
 */
import { Hono } from 'hono'
import { SPEECH, SPEECH_TASKS } from '../../src/session/taskTypes.ts'
import { Input } from '../Input.ts'
import type { TaskPlan, User } from '../records.ts'
import { type Reason, Refusal } from '../refusals.ts'
import { bodyOf, idOf, ok, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { shortened } from '../shortened.ts'
import { submissionRoute } from '../submissionRoute.ts'
import { canSpeak, Voices } from '../voices/Voices.ts'
import { ResultAssets } from './ResultAssets.ts'
import type { SpeechOrder } from './results.ts'
import type { SpeechSettings } from './speakAs.ts'
import { translateSentences, withoutFinalMarks } from './translate.ts'

const TEXT = { max: 10_000 }
const LANGUAGE = { max: 32 }
/**
 * With 50 as normal, this spans half to double speed or volume.
 */
const LEVEL = { min: 25, max: 100 }
const CHARACTERS_A_CREDIT = 20

const VOICE_UNFIT: Reason = [
  16001,
  '这个音色现在不能用于该语种，请换一个',
  'This voice can’t be used for this language now. Choose another.',
]

/** A Han character counts twice. */
const billable = (text: string) => text.trim().replace(/\p{Script=Han}/gu, 'xx').length
/**
 * A started block of 20 counts in full: 12 Han characters make 24, which costs 2 credits.
 */
const speechPrice = (text: string) => Math.ceil(billable(text) / CHARACTERS_A_CREDIT)

/** Speech from a text, quoted and submitted apart from the video tools, and the translation of its script. */
export function speechRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  routes.post('/task/text-dubbing/quote', async (context) => {
    const user = userOf(context)
    const body = await bodyOf(context)
    const text = body.text('translateText', TEXT)
    const credits = speechPrice(text)
    const availableCredits = sandbox.credits.balance(user).total
    const voice = sandbox.part(Voices).find(user, body.text('timbre'))
    // Too few credits or an unfit voice turn this false instead of refusing, so the price can
    // still be shown.
    const canSubmit = credits <= availableCredits && canSpeak(voice, body.text('destLang'))
    return ok(context, { canSubmit, credits, availableCredits, billableCharacters: billable(text) })
  })

  routes.post(
    '/task/text-dubbing/submissions',
    submissionRoute(sandbox, (user, order) => speechPlan(sandbox, user, order)),
  )

  // ResultAssets remembers the asset by task, so a repeated request gets the same id as long as
  // that asset exists.
  routes.post('/task/:id/to-asset', (context) => {
    const user = userOf(context)
    return ok(context, sandbox.part(ResultAssets).of(user, sandbox.tasks.get(user, idOf(context))).id)
  })

  routes.post('/subtitle/translation4Vad', async (context) => {
    userOf(context)
    const body = await bodyOf(context)
    const [from, to] = [body.text('originalLang', LANGUAGE), body.text('destLang', LANGUAGE)]
    const sentences = translateSentences(body.text('originalNewText', TEXT), from, to)
    // Only the last sentence loses its marks: "Hola. " and "Adiós." become "Hola. " and "Adiós".
    // Just the boolean true keeps them; the text "true" doesn't.
    if (body.fields.keepFinalPunctuation !== true) sentences.push(withoutFinalMarks(sentences.pop()!))
    return ok(
      context,
      sentences.map((translatedText, index) => ({ index, translatedText })),
    )
  })

  return routes
}

/**
 * Reads and checks all fields before it looks at the voice, so a malformed order is refused for
 * its field.
 */
export function speechPlan(sandbox: Sandbox, user: User, order: Input): TaskPlan {
  const text = order.text('text', TEXT)
  // An order without a type is plain speech.
  const taskType = order.optionalWhole('taskType') ?? SPEECH
  if (!SPEECH_TASKS.includes(taskType)) return order.refuse('taskType')
  // The timbre stays text because its up to 19 digits exceed what a JavaScript number holds
  // exactly.
  const params = {
    timbre: order.text('timbre', { pattern: /^[1-9]\d{0,18}$/ }),
    language: order.text('language', LANGUAGE),
    originText: order.optionalText('originText', { ...TEXT, min: 0 }),
    originLanguage: order.optionalText('originLanguage', LANGUAGE),
    settings: settingsOf(order),
  } satisfies SpeechOrder
  if (!canSpeak(sandbox.part(Voices).find(user, params.timbre), params.language))
    throw new Refusal(VOICE_UNFIT)
  return { taskType, name: shortened(text, 24), text, cost: speechPrice(text), params }
}

/** The settings that travel as JSON text; their spans have to spell the text. */
function settingsOf(order: Input): SpeechSettings {
  const settings = new Input(parsed(order, 'settings'))
  const { emotionSpans: spans } = settings.fields
  // False when the spans aren't a list, which makes `whole` false as well.
  const spelled = Array.isArray(spans) && spans.map((span) => span?.text).join('')
  // For the text "Hi there", the spans "Hi " and "there" pass, while "Hi" and "there" don't. join
  // turns a missing text into nothing, so isSpan has to catch an empty object among the spans.
  const whole = spelled === order.fields.text && (spans as unknown[]).every(isSpan)
  if (spans !== undefined && !whole) return order.refuse('settings')
  // The levels follow the spread so that the checked values win. The rate comes from the order
  // itself and replaces any rate inside the JSON.
  return {
    ...settings.fields,
    rate: order.whole('rate', LEVEL),
    volume: settings.optionalWhole('volume', LEVEL),
  }
}

const isSpan = (span: unknown) => typeof new Input(span).fields.text === 'string'

function parsed(order: Input, name: string): unknown {
  try {
    // Absent or empty settings count as an empty object. Text over the limit is refused inside the
    // try and so ends like broken JSON.
    return JSON.parse(order.optionalText(name, { max: 40_000 }) || '{}')
  } catch {
    return order.refuse(name)
  }
}
