import { BlobSource, Input, MP4, QTFF, WEBM } from 'mediabunny'
import type { VideoFacts } from './inspectMedia'
import { phoneText } from './phoneTexts'

/** Length and size of a video as its container tells them; nothing is decoded. One with sound only has no size. */
export async function containerFacts(file: Blob): Promise<VideoFacts> {
  const input = new Input({ source: new BlobSource(file), formats: [MP4, QTFF, WEBM] })
  try {
    const [track, duration] = await Promise.all([
      input.getPrimaryVideoTrack(),
      input.computeDuration(),
    ]).catch(() => {
      throw new Error(phoneText('unreadable'))
    })
    const [width = 0, height = 0] = await Promise.all([track?.getDisplayWidth(), track?.getDisplayHeight()])
    return { duration, width, height }
  } finally {
    input.dispose()
  }
}
