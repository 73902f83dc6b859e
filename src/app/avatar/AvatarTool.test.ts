import { expect, test, vi } from 'vitest'
import { nextToneId } from '@/services/speech/sentences'
import type { AssetRecord, VoiceRecord } from '@/session/records'
import { sweepChoices } from '@/testing/sweepChoices'
import { sweepFaults } from '@/testing/sweepFaults'
import { PHONE_NUMBER, reloadedApp, signedInApp, toolOf, type SignedInApp } from '@/testing/testApp'
import type { AppController } from '../AppController'

const SCRIPT = '大家好。今天介绍一款新产品。'
const VIDEO = { method: 'POST', path: '/avatar' }

const ignoring = (step: Promise<unknown>) => step.catch(() => undefined)
const picture = ({ service }: SignedInApp) => service.addAsset(PHONE_NUMBER, { name: 'face.jpg' })

function finishTasks({ service }: SignedInApp) {
  for (const task of service.sandbox.tasks.all.values()) task.length = 0
}

async function writeScript({ models, tools }: AppController, text = SCRIPT) {
  await tools.openTool(toolOf('avatar'))
  models.avatarSpeech.updateText(text)
  await models.avatarSpeech.selectVoice({ id: '1001' } as VoiceRecord)
}

/** Takes the library's picture and sound, which are added when it has none. */
async function chooseMedia({ models, tools }: AppController, user: SignedInApp) {
  if (!user.account().assets.length) {
    picture(user)
    user.service.addAsset(PHONE_NUMBER, { name: 'voice.wav' })
  }
  await models.library.assets.search()
  for (const asset of models.library.assets.records) await tools.useAssets([asset], toolOf('avatar'))
}

sweepFaults({
  name: 'the speech of an avatar',
  prepare: (app) => writeScript(app),
  start: (app) => app.avatarTool.submitAvatarSpeech(),
  waysOut: {
    async 'looked up'({ avatarTool, tools }) {
      await tools.openTool(toolOf('avatar'))
      await avatarTool.resumeAvatarAudio()
    },
    async 'refused when sent again'({ avatarTool, models, tools }, { service }) {
      await tools.openTool(toolOf('avatar'))
      service.fault({ method: 'POST', path: '/task/text-dubbing/submissions', effect: 'refuse' })
      await avatarTool.resumeAvatarAudio()
      service.clearFaults()
      if (models.avatar.speech.mayGiveUp) models.avatar.speech.giveUp()
    },
  },
})

sweepFaults({
  name: 'an avatar video',
  prepare: chooseMedia,
  start: (app) => ignoring(app.models.avatar.submit()),
  waysOut: {
    async 'sent again'({ models: { avatar }, tools }) {
      await tools.openTool(toolOf('avatar'))
      if (avatar.video.pending) await avatar.sendPending()
    },
    async cleared({ models: { avatar }, tools }, { service }) {
      await tools.openTool(toolOf('avatar'))
      if (!avatar.video.pending) return
      service.fault({ ...VIDEO, effect: 'never-arrives' })
      await ignoring(avatar.sendPending())
      await avatar.giveUpVideo()
    },
  },
  async other(app, user) {
    await chooseMedia(app, user)
    app.models.avatar.setPromptMode('custom')
    app.models.avatar.setPrompt('Smile.')
    await ignoring(app.models.avatar.submit())
  },
})

sweepChoices({
  name: 'an avatar video',
  prepare: ({ tools }) => tools.openTool(toolOf('avatar')),
  places: {
    picture: ['a.jpg', 'b.jpg'].map(
      (name) =>
        ({ models }, { service }) =>
          models.avatar.select(service.addAsset(PHONE_NUMBER, { name }), 'image'),
    ),
    sound: [
      ({ models }, { phone }) => {
        phone.pick({ name: 'voice.wav' })
        return models.avatar.upload('audio')
      },
    ],
  },
  ready: ({ models }) => models.avatar.ready,
  confirm: ({ models }) => models.avatar.submit(),
  shown: ({ models: { avatar } }) => [avatar.image?.id, avatar.audio?.id],
  path: '/avatar',
  sent: ({ imageAssetId, audioAssetId }) => [imageAssetId, audioAssetId],
})

test('paid speech is recognised after a restart, and counts only while its script stands', async () => {
  const user = await signedInApp()
  const draft = user.app.models.avatarSpeech
  await writeScript(user.app)
  // A marker that repeats the emotion in force is part of the job too.
  const markers = [{ id: nextToneId(), offset: 4, emotion: 'happy' as const }]
  draft.update({ mode: 'translate', originalText: 'Hi.', originalLanguage: 'en', emotion: 'happy', markers })
  await draft.estimate()
  await user.app.avatarTool.submitAvatarSpeech()
  user.app.navigation.dispose()

  const app = await reloadedApp(user.phone)
  const { avatar, avatarSpeech } = app.models
  user.service.fault({ method: 'GET', path: '/timbre/selection/detail', effect: 'never-arrives' })
  await app.tools.useAssets([picture(user)], toolOf('avatar'))
  finishTasks(user)
  await Promise.all([avatar.refreshSpeech(), avatar.refreshSpeech()])
  await app.voiceLibrary.forget(avatarSpeech.voice!)
  expect([avatar.ready, user.account().assets.length]).toEqual([true, 2])
  avatarSpeech.updateText(`${SCRIPT}谢谢。`)
  expect([avatar.effectiveAudio, avatar.ready]).toEqual([undefined, false])
  avatarSpeech.updateText(SCRIPT)

  // The same script may be spoken again, and the video then waits for that.
  await avatarSpeech.estimate()
  await app.avatarTool.submitAvatarSpeech()
  expect(avatar.ready).toBe(false)
  finishTasks(user)
  await avatar.refreshSpeech()

  const { balance } = user.account()
  const { credits } = avatar.quote!
  await avatar.submit()
  expect(app.totalCredits).toBe(balance - credits)
  app.navigation.dispose()
})

test('speech that failed frees the form, and speech whose task is gone can be cleared', async () => {
  const user = await signedInApp()
  const { avatarTool, models, navigation } = user.app
  const { avatar, library } = models
  await writeScript(user.app, '[fail]')
  await avatarTool.submitAvatarSpeech()
  finishTasks(user)
  Object.assign(user.state, { locale: 'en-US', notice: 'An older notice' })
  await avatarTool.page.poll!.tick()
  expect(user.state.notice).toContain('Your credits were returned.')
  expect([avatar.locked, user.app.totalCredits]).toEqual([false, user.account().balance])

  await writeScript(user.app)
  await avatarTool.submitAvatarSpeech()
  finishTasks(user)
  await library.api(`/task/${avatar.speech.pending!.taskId}`, 'DELETE')
  await ignoring(avatar.refreshSpeech())
  expect(avatar.speechLost).toBe(true)
  avatar.speech.drop()
  await avatarTool.load()
  expect([avatar.locked, models.avatarSpeech.ready]).toEqual([false, true])
  navigation.dispose()
})

test('an unconfirmed video comes back as it was sent, holds up another tab, and is given up only after a look', async () => {
  const user = await signedInApp()
  const other = await reloadedApp(user.phone)
  for (const app of [user.app, other]) await chooseMedia(app, user)
  const first = user.app.models.avatar
  first.setPromptMode('custom')
  first.setPrompt(' Smile. ')
  await first.chooseRatio('16:9')
  user.service.fault({ ...VIDEO, effect: 'never-arrives', times: 2 })
  await ignoring(first.submit())
  await expect(first.giveUpVideo()).rejects.toThrow('SUBMIT_UNKNOWN')

  const { avatar } = other.models
  await expect(avatar.submit()).rejects.toThrow('SUBMIT_UNKNOWN')
  expect(avatar).toMatchObject({ input: first.input, prompt: 'Smile.', promptMode: 'custom', locked: true })
  await ignoring(avatar.sendPending())
  await avatar.giveUpVideo()
  expect(avatar.ready).toBe(true)
  await Promise.all([avatar.submit(), first.sendPending()])
  expect(user.account().charges).toBe(1)
})

test('a cleared video that arrives late does not stand in for one with another instruction', async () => {
  const user = await signedInApp()
  const { avatar } = user.app.models
  await chooseMedia(user.app, user)
  user.service.fault({ ...VIDEO, effect: 'hold' })
  await ignoring(avatar.submit())
  user.service.fault({ ...VIDEO, effect: 'never-arrives' })
  await ignoring(avatar.sendPending())
  await avatar.giveUpVideo()
  await user.service.deliver()
  avatar.setPromptMode('custom')
  avatar.setPrompt('Smile.')
  expect(user.service.sandbox.tasks.all.get(await avatar.submit())!.plan.text).toBe('Smile.')
})

test('a paid video is not offered again while its balance and its task can’t be read', async () => {
  const user = await signedInApp()
  const { avatarTool, models, navigation, state } = user.app
  await chooseMedia(user.app, user)
  const offered: boolean[] = []
  models.library.account = () => {
    offered.push(models.avatar.ready)
    return Promise.reject(new Error('Offline'))
  }
  const taskId = await models.avatar.submit()
  user.service.fault({ method: 'GET', path: `/task/${taskId}`, effect: 'never-arrives' })
  await avatarTool.openVideo(taskId)
  expect([offered, state.page, state.detail?.id]).toEqual([[false], 'detail', taskId])
  navigation.dispose()
})

test('a video that is refused for a raised price gets its new price, and can then be paid', async () => {
  const user = await signedInApp()
  const { avatar } = user.app.models
  await chooseMedia(user.app, user)
  const { credits } = avatar.quote!
  avatar.quote!.credits = 1
  await expect(avatar.submit()).rejects.toThrow()
  await vi.waitFor(() => expect(avatar.currentQuote?.credits).toBe(credits))
  await avatar.submit()
  expect(user.account().charges).toBe(1)
})

test('an instruction that a guest typed outlives signing in', async () => {
  const { app, phone, credential } = await signedInApp()
  const { avatar, flow } = app.models
  flow.owner = 0
  avatar.setPromptMode('custom')
  avatar.setPrompt('Smile.')
  flow.owner = credential.owner
  const reloaded = (await reloadedApp(phone)).models.avatar
  for (const store of [avatar, reloaded]) {
    await store.load()
    expect(store).toMatchObject({ prompt: 'Smile.', promptMode: 'custom' })
  }
})

test('a typed instruction outlives an order that was made without it', async () => {
  const user = await signedInApp()
  const { avatar } = user.app.models
  await chooseMedia(user.app, user)
  avatar.setPrompt('Smile.')
  user.service.fault({ ...VIDEO, effect: 'never-arrives' })
  await ignoring(avatar.submit())
  const reloaded = (await reloadedApp(user.phone)).models.avatar
  await reloaded.load()
  expect(reloaded).toMatchObject({ locked: true, prompt: 'Smile.', promptMode: 'default' })
})

test('an instruction that is too long stays whole, and no video is paid with it', async () => {
  const user = await signedInApp()
  const { avatar } = user.app.models
  await chooseMedia(user.app, user)
  avatar.setPromptMode('custom')
  const text = '.'.repeat(avatar.maxPromptCharacters + 1)
  avatar.setPrompt(text)
  expect(avatar).toMatchObject({ ready: false, prompt: text })
  avatar.setPromptMode('default')
  expect(avatar.ready).toBe(true)
})

test('a picture that does not arrive leaves the earlier one, which can be paid as before', async () => {
  const user = await signedInApp()
  const { avatar } = user.app.models
  await chooseMedia(user.app, user)
  const { input } = avatar
  user.service.fault({ method: 'POST', path: '/file/app-upload/media', effect: 'never-arrives' })
  user.phone.pick({ name: 'other.jpg' })
  await expect(avatar.upload('image')).rejects.toThrow()
  expect(avatar).toMatchObject({ input, ready: true })
})

test('the ratio follows the image until another is picked, and files beyond the limits are refused', async () => {
  const user = await signedInApp()
  const { avatar } = user.app.models
  await avatar.load()
  const image = picture(user)
  const select = (change: Partial<AssetRecord>) => avatar.select({ ...image, ...change }, 'image')
  const ratioOf = async (width?: number, height?: number) => {
    await select({ mediaInnerParam: JSON.stringify({ width, height }) })
    return avatar.ratio
  }
  expect([await ratioOf(1000, 1200), await ratioOf(1080, 1920), await ratioOf()]).toEqual([
    '3:4',
    '9:16',
    '9:16',
  ])
  // The service tells the stored size of a picture that is shown upright.
  expect(await ratioOf(1920, 1080)).toBe('16:9')
  await avatar.measureImage(1080, 1920)
  expect(avatar.ratio).toBe('9:16')
  user.phone.pick({ name: 'face.jpg', width: 1600, height: 900 })
  await avatar.upload('image')
  expect(avatar.ratio).toBe('16:9')
  // The ticked one reads "match image".
  await avatar.chooseRatio('16:9')
  expect(await ratioOf(1000, 1000)).toBe('1:1')
  await avatar.chooseRatio('16:9')
  expect(await ratioOf(1000, 1000)).toBe('16:9')

  await select({ size: 10_485_760 })
  await expect(select({ size: 10_485_761 })).rejects.toThrow('INVALID_IMAGE')
  await expect(select({ format: 'heic' })).rejects.toThrow('INVALID_IMAGE')
  await expect(avatar.select({ ...image, kind: 'audio', size: 52_428_801 }, 'audio')).rejects.toThrow(
    'INVALID_AUDIO',
  )
})
