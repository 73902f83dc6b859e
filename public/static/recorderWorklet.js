/** Hands the microphone's samples to the page. */
class SampleReader extends AudioWorkletProcessor {
  process([input]) {
    const samples = input[0]?.slice()
    if (samples) this.port.postMessage(samples, [samples.buffer])
    return true
  }
}

registerProcessor('sample-reader', SampleReader)
