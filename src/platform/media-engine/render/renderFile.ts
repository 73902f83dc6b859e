import { Mp4OutputFormat, Output } from 'mediabunny'
import type { CompositionJob } from '../../compositionJob'
import type { MediaPlace } from '../../mediaFiles'
import type { MediaShelf } from '../MediaShelf'
import { Mixer } from '../sound/Mixer'
import { readJob, soundsOf } from '../timeline'
import { Compositor } from './Compositor'
import { encoderConfig } from './encoderConfig'
import { openTarget } from './openTarget'
import { PictureTrack } from './PictureTrack'
import type { RenderKind } from './runRender'
import { SoundTrack } from './SoundTrack'

export interface RenderOrder {
  job: string
  kind: RenderKind
  place?: MediaPlace
}

type Progress = (fraction: number) => void

const PROGRESS_MS = 100
/** Long enough that the pictures don't wait while the sound's encoder starts or a voice is opened. */
const ROUND_S = 10

/** Writes a job as an MP4 file, or its sound alone. The answer is the file where it had no place on the device. */
export async function renderFile({ job: text, kind, place }: RenderOrder, media: MediaShelf, tell: Progress) {
  const job = readJob(text)
  const { target, finish } = await openTarget(place, kind === 'video' ? 'video/mp4' : 'audio/mp4')
  // With its index in front, a file plays before it has arrived whole.
  const output = new Output({ format: new Mp4OutputFormat({ fastStart: 'reserve' }), target })
  const items = soundsOf(job).filter((item) => kind !== 'dubbingOnly' || item.kind === 'voice')
  const mixer = new Mixer(items, media)
  try {
    if (kind === 'video') await writeVideo(output, job, media, mixer, seldom(tell))
    else await writeSound(output, job, mixer, seldom(tell))
    await output.finalize()
  } catch (error) {
    // This is how a browser says that it has taken a codec back.
    const reclaimed = error instanceof Error && error.name === 'QuotaExceededError'
    throw reclaimed ? new Error('EDITOR_MEDIA_SERVICES_RESET') : error
  }
  const file = finish()
  tell(1)
  return file
}

async function writeVideo(
  output: Output,
  job: CompositionJob,
  media: MediaShelf,
  mixer: Mixer,
  tell: Progress,
) {
  const [config, compositor] = await Promise.all([
    encoderConfig(job),
    Compositor.open(job, media),
    SoundTrack.loadEncoder(),
  ])
  const pictures = new PictureTrack(output, job, config, compositor, tell)
  const sound = new SoundTrack(output, mixer, job.durationMs)
  await output.start()
  // Side by side, in rounds: neither piles up in memory while it waits for the other.
  while (!pictures.complete || sound.progress < 1)
    await Promise.all([writeRound(pictures), writeRound(sound)])
  await pictures.finish()
}

async function writeRound(track: PictureTrack | SoundTrack) {
  for (let second = 0; second < ROUND_S; second++) await track.writeSecond()
}

async function writeSound(output: Output, job: CompositionJob, mixer: Mixer, tell: Progress) {
  await SoundTrack.loadEncoder()
  const sound = new SoundTrack(output, mixer, job.durationMs)
  await output.start()
  while (sound.progress < 1) {
    tell(sound.progress)
    await sound.writeSecond()
  }
}

function seldom(tell: Progress): Progress {
  let toldAt = -Infinity
  return (fraction) => {
    if (performance.now() - toldAt < PROGRESS_MS) return
    toldAt = performance.now()
    tell(fraction)
  }
}
