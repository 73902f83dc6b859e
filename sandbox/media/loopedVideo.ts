import { fixture, FIXTURE_SECONDS, type ClipName } from '../fixtures.ts'
import type { User } from '../records.ts'
import type { Sandbox } from '../Sandbox.ts'

interface Loop {
  clip: ClipName
  seconds: number
  /** A sound file of any common kind, in place of the clip's own sound. */
  sound?: Buffer
}

/** What the looped videos were made of, by their bytes. */
export class Loops {
  readonly byData = new Map<number, Loop>()
}

/** A video of the user that lasts as long as wanted. Its bytes are made when somebody first asks for them. */
export function loopedVideo(sandbox: Sandbox, user: User, name: string, { clip, seconds, sound }: Loop) {
  const { bytes, files, covers } = sandbox
  const packaged = sandbox.fixture(`${clip}.mp4`)
  const make = async () => (await import('./loopClip.ts')).loopClip(fixture(`${clip}.mp4`), seconds, sound)
  const data = bytes.later(make, Math.ceil((packaged.size * seconds) / FIXTURE_SECONDS))
  const file = files.share(user, name, 'mp4', data)
  sandbox.part(Loops).byData.set(data, { clip, seconds, sound })
  files.facts.set(data, files.factsOf(packaged))
  covers.know(file, sandbox.fixture(`${clip}.jpg`))
  return file
}
