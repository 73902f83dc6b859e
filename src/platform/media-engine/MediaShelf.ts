import type { Input } from 'mediabunny'
import { openInput } from './openInput'

/** A project has a file for every line; only those used last stay open. */
const OPEN_FILES = 24

/** The tracks of a job's files, by path. */
export class MediaShelf {
  readonly #inputs = new Map<string, Promise<Input>>()

  constructor(private readonly read: (path: string) => Promise<Blob>) {}

  async video(path: string) {
    const track = await (await this.#input(path)).getPrimaryVideoTrack()
    if (!track || !(await track.canDecode())) throw new Error('EDITOR_VIDEO_UNSUPPORTED')
    return track
  }

  /** Nothing for a file without sound. */
  async audio(path: string) {
    const track = await (await this.#input(path)).getPrimaryAudioTrack()
    if (track && !(await track.canDecode())) throw new Error('EDITOR_SOUND_UNSUPPORTED')
    return track
  }

  #input(path: string) {
    const input = this.#inputs.get(path) ?? this.read(path).then(openInput)
    input.catch(() => this.#inputs.delete(path))
    this.#inputs.delete(path)
    this.#inputs.set(path, input)
    // Forgotten, not closed: it may still be playing.
    if (this.#inputs.size > OPEN_FILES) this.#inputs.delete(this.#inputs.keys().next().value!)
    return input
  }
}
