/*
 * Serves the built-in voices as recommendations, search results, related voices, plain pages and
 * single records. The lists start from `SYSTEM_VOICES`, may be filtered or ranked, and end in
 * `voicePage`, which cuts out the asked part and describes each voice for whoever asks. The
 * own-voice routes use that function too, so a change to its paging reaches both.
 */
import { Hono } from 'hono'
import { SPEECH_LANGUAGES } from '../../src/services/speech/speechLanguages.ts'
import { IDENTITY_TAG_KEYS } from '../../src/services/speech/voiceVocabulary.ts'
import type { Input } from '../Input.ts'
import { bodyOf, ok, queryOf, type ServiceContext, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import type { Voice } from './records.ts'
import { relatedVoices, searchVoices } from './search.ts'
import { SYSTEM_VOICES } from './systemVoices.ts'
import { Voices } from './Voices.ts'

/** The service's voices; they can be browsed without an account. */
export function catalogueRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()
  const voices = () => sandbox.part(Voices)

  routes.post('/timbre/discover/recommended', async (context) => {
    const body = await bodyOf(context)
    const user = context.get('user')
    const found = SYSTEM_VOICES.filter(voiceFilter(body))
    const items = voicePage(sandbox, context, body, found)
    // `total` counts the matches before the page is cut: 30 found with a limit of 20 give 20 items
    // and a total of 30. `personalIds` are the voices this user has made speech with.
    return ok(context, { items, total: found.length, personalIds: user ? voices().usedBy(user) : [] })
  })

  routes.post('/timbre/discover/search/semantic', async (context) => {
    const body = await bodyOf(context)
    const found = searchVoices(
      SYSTEM_VOICES.filter(voiceFilter(body)),
      body.text('query', { max: 1000 }).trim(),
    )
    return ok(context, voicePage(sandbox, context, body, found))
  })

  routes.get('/timbre/discover/:id/related', (context) => {
    // A signed-in user may start from a voice of their own, but the related ones come from the
    // system voices alone.
    const voice = voices().get(context.get('user'), context.req.param('id'))
    return ok(context, voicePage(sandbox, context, queryOf(context), relatedVoices(SYSTEM_VOICES, voice)))
  })

  routes.post('/timbre/info/page', async (context) =>
    ok(context, voicePage(sandbox, context, await bodyOf(context), SYSTEM_VOICES)),
  )

  routes.get('/timbre/selection/optionList', (context) =>
    ok(context, {
      voiceLang: SPEECH_LANGUAGES.map(({ code, zh }) => ({ name: zh, value: code })),
      perceivedAge: tagOptions('perceivedAge'),
      texture: tagOptions('texture'),
    }),
  )

  // Without a user, `get` finds system voices only. The first route below accepts that; the second
  // passes `userOf`, which is called before the lookup.
  const detail = (context: ServiceContext, user = context.get('user')) =>
    ok(context, voices().describe(context, voices().get(user, queryOf(context).text('timbreId'))))
  routes.get('/timbre/info/detail', (context) => detail(context))
  routes.get('/timbre/selection/detail', (context) => detail(context, userOf(context)))

  return routes
}

/** The records of the voices between the asked offset and limit. */
export function voicePage(sandbox: Sandbox, context: ServiceContext, asked: Input, all: Voice[]) {
  // An offset past the end gives an empty page, and the last page may be short: offset 40 with the
  // default limit takes 8 of 48 voices.
  const offset = asked.optionalWhole('offset') ?? 0
  const limit = asked.optionalWhole('limit', { min: 1, max: 200 }) ?? 20
  return all.slice(offset, offset + limit).map((voice) => sandbox.part(Voices).describe(context, voice))
}

/**
 * The keys are read as `category:name`. JSON drops an undefined `value`, so an option written out
 * that way carries its name alone.
 */
function tagOptions(category: string) {
  return Object.keys(IDENTITY_TAG_KEYS)
    .map((entry) => entry.split(':'))
    .filter(([of]) => of === category)
    .map(([, name]) => ({ name, value: undefined }))
}

/** Each filter is a list of accepted values; an empty or absent one accepts all. */
function voiceFilter(body: Input) {
  // One shared value is enough within a list, but every list must agree: `langList` ['en', 'ja']
  // with `genderList` [2] keeps voices of gender 2 that speak either language. Values are compared
  // strictly, so the string "2" would not match. A voice without tags fails once a tag is asked
  // for.
  const accepts = (name: string, ...values: unknown[]) => {
    const wanted = body.fields[name]
    return !Array.isArray(wanted) || !wanted.length || values.some((value) => wanted.includes(value))
  }
  return (voice: Voice) =>
    accepts('langList', ...voice.supportedLanguages) &&
    accepts('genderList', voice.gender) &&
    accepts('perceivedAgeTagList', voice.perceivedAgeTag) &&
    accepts('textureTagList', ...(voice.textureTags ?? [])) &&
    accepts('sceneList', ...(voice.sceneList ?? []))
}
