/*
 * Fetches looped videos from the service as a client would, and checks that each arrives with two
 * tracks, about the wanted length and the facts stored before its bytes were made.
 */
import { BufferSource, Input, MP4 } from 'mediabunny'
import { expect, test } from 'vitest'
import { createService } from '../service.ts'
import { loopedVideo } from './loopedVideo.ts'
import { probeMedia } from './probeMedia.ts'
import { speak } from './speech.ts'

const speech = speak('这段话比包里的短片更长，所以画面要从头再来，一直放到话说完为止。')

// The last sound can't be read, so the clip's own is expected, at the same rate as in the first
// case.
test.each([
  ['its own sound', 14.5, undefined, 44_100],
  ['a given sound', speech.seconds, speech.bytes, 24_000],
  ['a sound that is none', 1, Buffer.from('no sound'), 44_100],
])('a looped clip with %s is served as long as wanted', async (_, seconds, sound, sampleRate) => {
  const { sandbox, fetch } = createService()
  const { user } = sandbox.welcome('13800138000')
  const file = loopedVideo(sandbox, user, 'long.mp4', { clip: 'host', seconds, sound })

  const reply = await fetch(sandbox.files.address(file, 'http://localhost'))
  const input = new Input({ source: new BufferSource(await reply.arrayBuffer()), formats: [MP4] })
  const tracks = await input.getTracks()
  expect(tracks).toHaveLength(2)
  for (const track of tracks) expect(Math.abs((await track.computeDuration()) - seconds)).toBeLessThan(0.2)
  // The stored facts are the packaged clip's, so the sample rate is replaced by the one each case
  // expects.
  expect(await probeMedia(sandbox.bytes, file.data!)).toEqual({ ...sandbox.files.factsOf(file), sampleRate })
})
