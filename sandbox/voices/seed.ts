/*
 * Gives a user a set of example voices, then enough slots to hold them and more. The voices go in
 * through `Voices.add`, which takes no slot, so the used ones are counted separately at the end.
 */
import { DAY, serviceTime } from '../clock.ts'
import type { Names, Seed } from '../Seed.ts'
import { DESIGNED, FAILED, FEMALE, MALE, TRAINING, type OwnVoice } from './records.ts'
import { Voices } from './Voices.ts'

const PACK_SLOTS = 7

const inDays = (days: number) => serviceTime(Date.now() + days * DAY)

/** One own voice of each state, and slots to spare. */
export function seedVoices({ sandbox, user, named }: Seed) {
  const voices = sandbox.part(Voices)
  // The row in training has no `trainingSince`, so `settle` never finds it due and it stays in
  // that state.
  const rows: [name: Names, remark: Names, fields: Partial<OwnVoice>][] = [
    [
      ['我的声音', 'My voice'],
      ['平时口播用的声音', 'For everyday voice-overs'],
      { gender: FEMALE, pitch: 200, expireTime: inDays(90) },
    ],
    [
      ['深夜电台', 'Late-night radio'],
      [
        '低沉温暖的成熟男声，语速偏慢，适合夜间电台和睡前故事',
        'A low, warm, unhurried male voice for night radio and bedtime stories',
      ],
      { type: DESIGNED, gender: MALE, pitch: 100 },
    ],
    [
      ['主持人小林', 'Lin, the host'],
      ['访谈栏目', 'Interview series'],
      { gender: MALE, pitch: 130, activationRequired: true, canActivate: true },
    ],
    [['课程讲解', 'Course narration'], ['', ''], { status: TRAINING }],
    [
      ['展会现场', 'At the trade fair'],
      ['', ''],
      { status: FAILED, failure: ['录音里有多个人在说话', 'Several people talk in the recording.'] },
    ],
    [
      ['去年的旁白', 'Last year’s narrator'],
      ['', ''],
      { retentionExpired: true, expireTime: inDays(-5), deleteTime: inDays(10) },
    ],
  ]
  rows.forEach(([name, remark, fields], place) => {
    // The rows become 1, 7, 13, 19, 25 and 31 days old, so a list with the newest first keeps
    // their order.
    const createTime = Date.now() - (1 + 6 * place) * DAY
    voices.add(user, { name: named(name), remark: named(remark), createTime, ...fields })
  })
  const slots = voices.slots(user)
  // On a fresh trial of 3 slots this makes 10, of which 5 are used: the failed voice doesn't
  // count, just as a failed training gives its slot back.
  slots.packs += PACK_SLOTS
  slots.used += rows.filter(([, , { status }]) => status !== FAILED).length
}
