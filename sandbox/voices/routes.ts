import { Hono } from 'hono'
import type { VoiceRecord } from '../../src/session/records.ts'
import type { Input } from '../Input.ts'
import { speak } from '../media/speech.ts'
import { Refusal } from '../refusals.ts'
import { bodyOf, ok, originOf, queryOf, type ServiceContext, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { findVoice, SYSTEM_VOICES, voicePitch } from './systemVoices.ts'

const SAMPLE_TEXT = '你好，很高兴认识你。这是我的声音，希望你喜欢。'

/** The service's voices; they can be browsed without an account. */
export function voiceRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  function describe(context: ServiceContext, voice: VoiceRecord): VoiceRecord {
    const sample = sandbox.files.common(
      `voice-${voice.id}.wav`,
      () => speak(SAMPLE_TEXT, { pitch: voicePitch(voice) }).bytes,
    )
    return { ...voice, auditionUrl: sandbox.files.address(sample, originOf(context)) }
  }

  routes.post('/timbre/discover/recommended', async (context) => {
    const body = await bodyOf(context)
    const offset = body.optionalWhole('offset') ?? 0
    const limit = body.optionalWhole('limit', { min: 1, max: 200 }) ?? 20
    const voices = SYSTEM_VOICES.filter(voiceFilter(body))
    const items = voices.slice(offset, offset + limit).map((voice) => describe(context, voice))
    return ok(context, { items, total: voices.length, personalIds: [] })
  })

  // Nobody has made a voice of their own here.
  routes.post('/user/timbre/info/page', (context) => {
    userOf(context)
    return ok(context, [])
  })

  const detail = (context: ServiceContext) => {
    const voice = findVoice(queryOf(context).text('timbreId'))
    if (!voice) throw new Refusal('notFound')
    return ok(context, describe(context, voice))
  }
  routes.get('/timbre/selection/detail', (context) => detail(context))
  routes.get('/timbre/info/detail', (context) => detail(context))

  return routes
}

/** Each filter is a list of accepted values; an empty or absent one accepts all. */
function voiceFilter(body: Input) {
  const accepts = (name: string, ...values: unknown[]) => {
    const wanted = body.fields[name]
    return !Array.isArray(wanted) || !wanted.length || values.some((value) => wanted.includes(value))
  }
  return (voice: VoiceRecord) =>
    accepts('langList', ...(voice.supportedLanguages ?? [])) &&
    accepts('genderList', voice.gender) &&
    accepts('perceivedAgeTagList', voice.perceivedAgeTag) &&
    accepts('textureTagList', ...(voice.textureTags ?? [])) &&
    accepts('sceneList', ...(voice.sceneList ?? []))
}
