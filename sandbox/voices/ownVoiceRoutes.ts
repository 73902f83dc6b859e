/*
 * Handles requests about the voices of one signed-in user, while all lasting state stays in the
 * shared `Voices` part. Saving goes two ways: with an id it edits a voice, without one it clones a
 * recording, which takes a slot and starts training. The status route then tells how far the clone
 * has come, which changes as `Voices.settle` runs.
 */
import { Hono } from 'hono'
import type { Input } from '../Input.ts'
import type { User } from '../records.ts'
import { Refusal } from '../refusals.ts'
import { bodyOf, ok, queryOf, type ServiceContext, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { TRAINING, USABLE } from './records.ts'
import { voicePage } from './routes.ts'
import { Voices } from './Voices.ts'

const askedId = (context: ServiceContext) => queryOf(context).text('timbreId')

/** The user's own voices: listed, cloned, edited, activated and deleted. */
export function ownVoiceRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>().basePath('/user/timbre/info')
  const voices = () => sandbox.part(Voices)
  // `own` looks through the listed voices only, so one cloned for a project isn't found here, even
  // by its id.
  const askedOwn = (context: ServiceContext) =>
    voices().own(userOf(context), ({ id }) => id === askedId(context))
  // Unlike `askedOwn`, this finds system voices too, so those can be favourites as well.
  const askedFans = (context: ServiceContext) =>
    voices().fans(voices().get(userOf(context), askedId(context)))

  function edit(user: User, body: Input) {
    const voice = voices().own(user, ({ id }) => id === String(body.fields.id))
    const remark = body.optionalText('description', { min: 0, max: 1000 })
    // Both texts are read before anything is assigned, so an error in either leaves the voice as
    // it was.
    Object.assign(voice, { name: body.text('name', { max: 50 }), remark })
    return voice
  }

  function clone(user: User, body: Input) {
    const name = body.text('name', { max: 20 })
    const remark = body.optionalText('remark', { min: 0, max: 1000 })
    body.text('audioSource', { pattern: /^(upload|library|record)$/ })
    const clip = sandbox.files.get(user, body.id('audioS3Id'))
    if (!clip.data) throw new Refusal('fileMissing')
    if (clip.kind === 'image') throw new Refusal('format')
    // Taken after all the checks, so that a clip that can't be used costs no slot.
    voices().takeSlot(user)
    // A file of its own, since the clip may be deleted from the library.
    const sample = sandbox.files.share(user, clip.name, clip.format, clip.data)
    // Must come from the sandbox clock, which `settle` compares it with. A clone begun at 1000 ms
    // ends its training at 8000 and loses `trainingSince` at 13000; only then can it be heard.
    const trainingSince = sandbox.clock.now()
    return voices().add(user, { name, remark, audioS3Id: clip.id, sample, status: TRAINING, trainingSince })
  }

  routes.post('/page', async (context) =>
    ok(context, voicePage(sandbox, context, await bodyOf(context), voices().of(userOf(context)))),
  )

  routes.post('/saveUpdate', async (context) => {
    const user = userOf(context)
    const body = await bodyOf(context)
    return ok(context, (body.has('id') ? edit(user, body) : clone(user, body)).id)
  })

  routes.get('/delete', (context) => {
    const asked = queryOf(context).id('timbreUserId')
    // `remove` compares objects, not ids, so it needs the very one that `own` returns.
    voices().remove(voices().own(userOf(context), ({ timbreUserId }) => timbreUserId === asked))
    return ok(context)
  })

  routes.post('/activate', (context) => {
    askedOwn(context).activationRequired = false
    return ok(context)
  })

  routes.get('/collect', (context) => {
    // The fans are a set, so collecting twice counts once.
    askedFans(context).add(userOf(context).id)
    return ok(context)
  })

  routes.get('/unCollect', (context) => {
    askedFans(context).delete(userOf(context).id)
    return ok(context)
  })

  routes.get('/clone-quota', (context) => ok(context, { needPay: voices().isFull(userOf(context)) }))

  routes.get('/clone-status', (context) => {
    const { status, auditionUrl, failureReason } = voices().describe(context, askedOwn(context))
    const usable = status === USABLE
    // `describe` gives no address while a usable voice awaits its sample or after its retention
    // has expired; both show as PENDING. Training and failed voices show NONE.
    const auditionStatus = auditionUrl ? 'READY' : usable ? 'PENDING' : 'NONE'
    return ok(context, {
      status,
      settled: status !== TRAINING,
      usable,
      auditionStatus,
      auditionUrl,
      failureReason,
    })
  })

  return routes
}
