import {
  BlobSource,
  BufferTarget,
  CanvasSource,
  EncodedVideoPacketSource,
  Input,
  MP4,
  Mp4OutputFormat,
  NullTarget,
  Output,
  VideoSampleSink,
  VideoSampleSource,
  type EncodedPacket,
} from 'mediabunny'
import { holdMedia, readMedia } from '@/platform/mediaFiles'
import { nativeEditor } from '@/platform/nativeEditor'
import { caption, clip, job, voice } from './jobs'
import { tone } from './testClips'

const FPS = 30
const ROUND_S = 4

/** 1080p footage that gives an encoder work: a pan over many shapes, of which some move on their own. */
export async function busyClip(seconds: number, bitrate: number) {
  const canvas = new OffscreenCanvas(1920, 1080)
  const packets: EncodedPacket[] = []
  let meta: EncodedVideoChunkMetadata | undefined
  const round = new Output({ format: new Mp4OutputFormat(), target: new NullTarget() })
  const drawn = new CanvasSource(canvas, {
    codec: 'avc',
    bitrate,
    onEncodedPacket(packet, first) {
      packets.push(packet)
      meta ??= first
    },
  })
  round.addVideoTrack(drawn, { frameRate: FPS })
  await round.start()
  for (let frame = 0; frame < ROUND_S * FPS; frame++) {
    drawShapes(canvas.getContext('2d')!, frame)
    await drawn.add(frame / FPS, 1 / FPS)
  }
  await round.finalize()

  const target = new BufferTarget()
  const output = new Output({ format: new Mp4OutputFormat(), target })
  const looped = new EncodedVideoPacketSource('avc')
  output.addVideoTrack(looped, { frameRate: FPS })
  await output.start()
  for (let start = 0; start < seconds; start += ROUND_S)
    for (const packet of packets)
      await looped.add(packet.clone({ timestamp: start + packet.timestamp }), meta)
  await output.finalize()
  return holdMedia(new Blob([target.buffer!]), 'mp4')
}

function drawShapes(context: OffscreenCanvasRenderingContext2D, frame: number) {
  context.fillStyle = '#456'
  context.fillRect(0, 0, 1920, 1080)
  for (let shape = 0; shape < 300; shape++) {
    const drift = shape % 5 ? 0 : 60 * Math.sin(frame / 15 + shape)
    context.fillStyle = `hsl(${shape * 47} 45% ${25 + (shape % 7) * 8}% / 0.7)`
    context.beginPath()
    context.arc(
      ((shape * 353 + frame * 3) % 2100) - 90,
      ((shape * 211) % 1080) + drift,
      15 + (shape % 9) * 9,
      0,
      7,
    )
    context.fill()
  }
}

/** Seconds that it takes only to decode a clip and encode it again: what no export can beat. */
export async function bareSeconds(path: string, fullCodecString: string, bitrate: number) {
  const start = performance.now()
  const input = new Input({ source: new BlobSource(await readMedia(path)), formats: [MP4] })
  const output = new Output({ format: new Mp4OutputFormat(), target: new NullTarget() })
  const pictures = new VideoSampleSource({ codec: 'avc', fullCodecString, bitrate })
  output.addVideoTrack(pictures, { frameRate: FPS })
  await output.start()
  for await (const sample of new VideoSampleSink((await input.getPrimaryVideoTrack())!).samples()) {
    await pictures.add(sample)
    sample.close()
  }
  await output.finalize()
  return (performance.now() - start) / 1000
}

/** Exports a clip, as often as it takes to fill a length, with a new subtitle and its voice every three seconds. */
export async function timedExport(video: string, clipSeconds: number, seconds: number, bitrate: number) {
  const every = (step: number) => Array.from({ length: seconds / step }, (_, index) => index * step * 1000)
  const [speech, music] = [await tone(300, 3), await tone(880, clipSeconds)]
  const look = { fontSize: 60, strokeWidth: 14, paddingX: 42, paddingY: 36 }
  const project = job(
    every(clipSeconds).map((start) => clip(video, 0, clipSeconds * 1000, start)),
    {
      width: 1920,
      height: 1080,
      durationMs: seconds * 1000,
      profile: 'main',
      bitrate,
      audios: [
        ...every(3).map((start) => voice(speech, start, { sourceEndMs: 3000, speed: 1.1 })),
        ...every(clipSeconds).map((start) =>
          voice(music, start, { kind: 'background', sourceEndMs: clipSeconds * 1000 }),
        ),
      ],
      overlays: every(3).map((startMs) =>
        caption(`This subtitle begins at ${startMs} ms and is as long as most`, {
          ...look,
          startMs,
          endMs: startMs + 2900,
        }),
      ),
    },
  )
  const id = await nativeEditor.open(JSON.stringify(project), () => {})

  const start = performance.now()
  let [last, longest] = [start, 0]
  let watching = requestAnimationFrame(function watch(now) {
    longest = Math.max(longest, now - last)
    last = now
    watching = requestAnimationFrame(watch)
  })
  const path = await nativeEditor.render(id, () => {})
  cancelAnimationFrame(watching)
  nativeEditor.close(id)
  return { path, seconds: (performance.now() - start) / 1000, longestFrameMs: Math.round(longest) }
}

export async function download(path: string) {
  const href = URL.createObjectURL(await readMedia(path))
  Object.assign(document.createElement('a'), { href, download: 'clip.mp4' }).click()
}
