import { ROLE_TRANSLATION } from '../../src/session/taskTypes.ts'
import { HOUR } from '../clock.ts'
import { loopedVideo } from '../media/loopedVideo.ts'
import { speak, speakStretches } from '../media/speech.ts'
import type { Seed } from '../Seed.ts'
import { videoPrice } from '../videoTools/prices.ts'
import { Casts } from './Casts.ts'
import { dialogue, SPEAKER_PITCH } from './dialogue.ts'

/** How sure the service is of the first two speakers; the third is new to the show. */
const CONFIDENCES = [0.92, 0.55]

const recordings = new Map<string, ReturnType<typeof record>>()

/** An episode of the interviews that waits for its roles. */
export function seedEpisode(seed: Seed) {
  const { sandbox, user, language } = seed
  if (!recordings.has(language)) recordings.set(language, record(language))
  const { bytes: sound, seconds, segments } = recordings.get(language)!
  const name = `${seed.named(['创始人访谈_第四期', 'Founder interview, episode 4'])}.mp4`
  const { groupId } = seed.clips[0]!
  const file = loopedVideo(sandbox, user, name, { clip: 'interview', seconds, sound })
  const asset = sandbox.library.addAsset(user, file, name, seconds, groupId, Date.now() - 10 * HOUR)
  const { cost } = videoPrice({ taskType: ROLE_TRANSLATION, seconds })
  const params = { originalLang: language, destLang: language === 'en' ? 'zh' : 'en', projectId: groupId }
  const task = seed.work(
    { taskType: ROLE_TRANSLATION, name, cost, asset, params, waitsForRoles: true },
    'awaiting',
    1,
  )

  const casts = sandbox.part(Casts)
  casts.heard.set(task.id, segments)
  const roles = sandbox.library.rolesOf(sandbox.library.group(user, groupId))
  for (const [index, confidence] of CONFIDENCES.entries()) {
    if (roles[index]) casts.voiceprints.set(roles[index].id, { speaker: `spk_${index}`, confidence })
  }
}

const lengthMs = (text: string) => Math.round(1000 * speak(text).seconds)

/** The talk as one sound, and where each sentence lies in it. */
function record(language: string) {
  const lines = dialogue(language)
  // Every sound begins and ends with the same silence.
  const silenceMs = lengthMs('')
  let end = silenceMs / 2
  const segments = lines.map((line, index) => {
    const bg = end
    end += lengthMs(line.text) - silenceMs
    return { index, ...line, bg, eg: end - silenceMs / 2 }
  })
  return {
    ...speakStretches(lines.map(({ speaker, text }) => ({ text, pitch: SPEAKER_PITCH[speaker] }))),
    segments,
  }
}
