import { BlobSource, Input, MP4, QTFF, WEBM } from 'mediabunny'
import type { VideoFacts } from './inspectMedia'
import { phoneText } from './phoneTexts'

/** Length and size of a video as its container tells them; nothing is decoded. */
export async function containerFacts(file: Blob): Promise<VideoFacts> {
  const input = new Input({ source: new BlobSource(file), formats: [MP4, QTFF, WEBM] })
  try {
    const [track, duration] = await Promise.all([
      input.getPrimaryVideoTrack(),
      input.computeDuration(),
    ]).catch(() => {
      throw new Error(phoneText('unreadable'))
    })
    if (!track) throw new Error(phoneText('noPicture'))
    return { duration, width: await track.getDisplayWidth(), height: await track.getDisplayHeight() }
  } finally {
    input.dispose()
  }
}
