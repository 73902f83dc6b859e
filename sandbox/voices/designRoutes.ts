/*
 * Turns a written description into a voice in steps: generating makes three spoken candidates, the
 * address route lets the user hear them, and saving makes one an own voice. The steps share the
 * `Previews` list, where each candidate carries its owner, so a user reaches only their own. A
 * slot is taken on saving, not on generating. The two assist routes just compose text and store
 * nothing.
 */
import { randomUUID } from 'node:crypto'
import { Hono } from 'hono'
import { speak } from '../media/speech.ts'
import type { StoredFile } from '../records.ts'
import { Refusal, type Reason } from '../refusals.ts'
import { bodyOf, ok, originOf, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { DESIGNED, FEMALE } from './records.ts'
import { genderIn, mentionsTag } from './search.ts'
import { voicePitch } from './systemVoices.ts'
import { Voices } from './Voices.ts'

interface Preview {
  generatedVoiceId: string
  owner: number
  gender: number
  pitch: number
  sample: StoredFile
  /**
   * Set by the first save, so that repeating it neither takes another slot nor adds a second
   * voice.
   */
  saved: boolean
}

const DESIGN = '/user/timbre/info/design'
/** Pitch and pace of the candidates, against the described voice. */
const VARIANTS = [
  [0.88, 0.95],
  [1.14, 1.15],
  [1, 1.05],
] as const

const NOT_DESIGNED: Reason = [
  16102,
  '没能生成音色，请换个描述再试',
  'We couldn’t design this voice. Try another description.',
]

/** The candidates that were generated, saved or not. */
class Previews {
  readonly all: Preview[] = []
}

/** Voices made from a description. */
export function designRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()
  const previewsOf = (owner: number) =>
    sandbox.part(Previews).all.filter((preview) => preview.owner === owner)

  routes.post(`${DESIGN}/assist-description`, async (context) => {
    userOf(context)
    const idea = (await bodyOf(context))
      .text('userInput', { max: 300 })
      .trim()
      .replace(/[.。]$/, '')
    // The idea has lost its own full stop above, because each template puts one right after it.
    const description = /\p{Script=Han}/u.test(idea)
      ? `${idea}。吐字清晰，语速从容，语气自然亲切，句尾略带笑意，像在安静的房间里对着一位朋友说话。`
      : `${idea}. Clear diction at an easy pace, a natural and friendly tone with a hint of a smile, as if talking to one friend in a quiet room.`
    return ok(context, { description })
  })

  routes.post(`${DESIGN}/assist-preview-text`, async (context) => {
    userOf(context)
    const language = (await bodyOf(context)).text('language')
    const text = `Hello, this is how I sound in ${language}. I can tell a story, read the news, or introduce something you have made.`
    return ok(context, { text })
  })

  routes.post(`${DESIGN}/generate`, async (context) => {
    const user = userOf(context)
    const body = await bodyOf(context)
    const description = body.text('voiceDescription', { min: 20, max: 1020 })
    const text = body.text('text', { max: 1000 })
    if (description.includes('[fail]')) throw new Refusal(NOT_DESIGNED)
    // The first sentence has the first say, as later ones may mention other people: "A calm man.
    // He talks to a woman." gives MALE, though `genderIn` on the whole text would give FEMALE. The
    // split needs a full stop and a blank, so text with "。" is taken whole.
    const gender = genderIn(description.split('. ')[0]!) ?? genderIn(description) ?? FEMALE
    const described = voicePitch(
      gender,
      ['低沉', '偏高'].find((tag) => mentionsTag(description, tag)),
    )
    // Each round sounds a little different from the one before.
    const round = 1 + ((previewsOf(user.id).length / VARIANTS.length) % 4) * 0.03
    // `round` was worked out before any of these is pushed, so the three share it. With 0, 3, 9
    // and 12 earlier candidates it is 1, 1.03, 1.09 and 1 again. A low male voice is described as
    // 96 Hz, so its first candidate in the first round speaks at 96 × 0.88 = 84.48.
    const previews = VARIANTS.map(([height, speed]) => {
      const generatedVoiceId = randomUUID()
      const pitch = described * height * round
      const { bytes, seconds } = speak(text, { pitch, speed })
      const sample = sandbox.files.common(`preview-${generatedVoiceId}.wav`, () => bytes)
      sandbox
        .part(Previews)
        .all.push({ generatedVoiceId, owner: user.id, gender, pitch, sample, saved: false })
      return { generatedVoiceId, artifactId: sample.id, mediaType: 'audio/wav', durationSecs: seconds }
    })
    return ok(context, { previews })
  })

  routes.post('/media-artifact/create/temporary/urls', async (context, next) => {
    const body = await bodyOf(context)
    if (body.fields.bizType !== 'voice_design_preview') return next()
    const ids = body.ids('artifactIds')
    // Ids that are unknown or belong to another user are left out of the reply without an error.
    const asked = previewsOf(userOf(context).id).filter(({ sample }) => ids.includes(sample.id))
    const addresses = asked.map(({ sample }) => [sample.id, sandbox.files.address(sample, originOf(context))])
    return ok(context, Object.fromEntries(addresses))
  })

  routes.post(`${DESIGN}/save`, async (context) => {
    const user = userOf(context)
    const body = await bodyOf(context)
    const name = body.text('name', { max: 20 })
    const remark = body.text('description', { min: 20, max: 1000 })
    const preview = previewsOf(user.id).find(
      ({ generatedVoiceId }) => generatedVoiceId === body.text('generatedVoiceId'),
    )
    if (!preview) throw new Refusal('notFound')
    if (!preview.saved) {
      const { gender, pitch, sample } = preview
      // The slot comes first: `takeSlot` throws when none is left, and the candidate then stays
      // unsaved and can be saved later. No status is passed to `add`, so the voice is usable at
      // once, without training.
      sandbox.part(Voices).takeSlot(user)
      sandbox.part(Voices).add(user, { type: DESIGNED, name, remark, gender, pitch, sample })
      preview.saved = true
    }
    return ok(context)
  })

  return routes
}
