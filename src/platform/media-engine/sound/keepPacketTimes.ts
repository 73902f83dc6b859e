/** Chromium's decoder counts on through a hole in the sound, or an overlap. This gives each packet's sound the packet's time. */
export function keepPacketTimes() {
  // Only Chromium has this; it makes one piece of sound of each packet, which others needn't.
  if (!('userAgentData' in navigator)) return
  globalThis.AudioDecoder = class extends AudioDecoder {
    readonly #times: number[]

    constructor({ output, error }: AudioDecoderInit) {
      const times: number[] = []
      const retime = (sound: AudioData) =>
        Object.defineProperty(sound, 'timestamp', { value: times.shift() ?? sound.timestamp })
      super({ output: (sound) => output(retime(sound)), error })
      this.#times = times
    }

    override decode(chunk: EncodedAudioChunk) {
      this.#times.push(chunk.timestamp)
      super.decode(chunk)
    }
  }
}
