import { CustomSource, Input } from 'mediabunny'
import { MEDIA_FORMATS } from '../../src/platform/media-engine/openInput.ts'
import type { ByteStore } from '../ByteStore.ts'
import type { MediaFacts } from '../records.ts'

/** What a video or a sound says about itself; nothing for one that can't be read. */
export async function probeMedia(bytes: ByteStore, data: number): Promise<MediaFacts> {
  const source = new CustomSource({
    getSize: () => bytes.size(data),
    read: (start, end) => bytes.slice(data, start, end - start),
  })
  const input = new Input({ source, formats: MEDIA_FORMATS })
  try {
    const video = await input.getPrimaryVideoTrack()
    const audio = await input.getPrimaryAudioTrack()
    const codec = await (video ?? audio)?.getCodec()
    return {
      codec: codec?.replace(/^avc$/, 'h264').replace(/^pcm.*/, 'pcm'),
      width: await video?.getDisplayWidth(),
      height: await video?.getDisplayHeight(),
      sampleRate: await audio?.getSampleRate(),
    }
  } catch {
    // A broken file is stored like any other; it only has nothing to tell.
    return {}
  } finally {
    input.dispose()
  }
}
