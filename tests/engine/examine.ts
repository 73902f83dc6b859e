// What a file holds, as the browser's own player sees and hears it.
import { BlobSource, EncodedPacketSink, Input, MP4 } from 'mediabunny'
import { mediaSource, readMedia } from '@/platform/mediaFiles'
import { CLOCK } from './testClips'

/** A picture in the page, by a number that a test can hold. */
export type Picture = number
/** Fractions of a picture. */
type Area = { x: number; y: number; width: number; height: number }

const WHOLE = { x: 0, y: 0, width: 1, height: 1 }
const RATE = 48_000
const pictures: OffscreenCanvasRenderingContext2D[] = []

async function played(path: string) {
  const video = Object.assign(document.createElement('video'), { src: await mediaSource(path), muted: true })
  await happens(video, 'loadeddata')
  return video
}

function happens(video: HTMLVideoElement, event: string) {
  return new Promise((resolve, reject) => {
    video.addEventListener(event, resolve, { once: true })
    video.addEventListener('error', () => reject(new Error(video.error?.message)))
  })
}

export async function facts(path: string) {
  const { duration, videoWidth, videoHeight } = await played(path)
  const input = new Input({ source: new BlobSource(await readMedia(path)), formats: [MP4] })
  const video = await input.getPrimaryVideoTrack()
  const frames: number[] = []
  let bytes = 0
  for await (const packet of video ? new EncodedPacketSink(video).packets() : []) {
    frames.push(packet.timestamp)
    bytes += packet.byteLength
  }
  const description = (await video?.getDecoderConfig())?.description as Uint8Array | undefined
  const sound = await (await input.getPrimaryAudioTrack())?.getCodec()
  const bitrate = (bytes * 8) / duration
  return {
    duration,
    width: videoWidth,
    height: videoHeight,
    frames,
    bitrate,
    profile: description?.[1],
    sound,
  }
}

function keep(source: CanvasImageSource, width: number, height: number): Picture {
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
  context.imageSmoothingQuality = 'high'
  context.drawImage(source, 0, 0, width, height)
  return pictures.push(context) - 1
}

export async function pictureAt(path: string, ms: number) {
  const video = await played(path)
  video.currentTime = ms / 1000
  await happens(video, 'seeked')
  // On a busy machine the frame can reach the player after the word that the seek is done.
  for (;;) {
    const picture = shownAt(video, ms)
    if (picture !== undefined) return picture
    await new Promise(requestAnimationFrame)
  }
}

/** The frame whose time was checked is the one that is drawn: the player itself may draw as nothing. */
function shownAt(video: HTMLVideoElement, ms: number) {
  let frame: VideoFrame | undefined
  try {
    frame = new VideoFrame(video)
    const isDue = Math.abs(frame.timestamp / 1000 - ms) < 50
    return isDue ? keep(frame, video.videoWidth, video.videoHeight) : undefined
  } catch {
    return undefined
  } finally {
    frame?.close()
  }
}

export async function pictureOfPng(base64: string) {
  const image = await createImageBitmap(
    new Blob([Uint8Array.from(atob(base64), (byte) => byte.charCodeAt(0))]),
  )
  return keep(image, image.width, image.height)
}

function pixels(picture: Picture, { x, y, width, height }: Area) {
  const context = pictures[picture]!
  const { width: across, height: down } = context.canvas
  return context.getImageData(x * across, y * down, Math.max(1, width * across), Math.max(1, height * down))
    .data
}

export function colourAt(picture: Picture, x: number, y: number) {
  return [...pixels(picture, { x, y, width: 0, height: 0 }).subarray(0, 3)]
}

/** The frame that a clock clip shows in an area, and its grey. */
export function readClock(picture: Picture, area = WHOLE) {
  const level = (x: number, y: number) =>
    colourAt(picture, area.x + x * area.width, area.y + y * area.height)[1]!
  let frame = 0
  for (let bit = 0; bit < CLOCK.bits; bit++)
    if (level((bit + 0.5) / CLOCK.bits, CLOCK.barHeight / 2) > 128) frame += 2 ** bit
  return { frame, grey: level(0.03, 0.3) }
}

/** The share of an area's pixels in which two pictures of one size plainly differ. */
export function difference(one: Picture, other: Picture, area = WHOLE) {
  const [own, theirs] = [pixels(one, area), pixels(other, area)]
  let differing = 0
  for (let at = 0; at < own.length; at += 4)
    if ([0, 1, 2].some((channel) => Math.abs(own[at + channel]! - theirs[at + channel]!) > 48)) differing++
  return differing / (own.length / 4)
}

/** Left, top, right and bottom, in pixels, of all that has a colour, to within 24 a channel. */
export function edgesOf(picture: Picture, colour: number[]) {
  const { width } = pictures[picture]!.canvas
  const data = pixels(picture, WHOLE)
  let [left, top, right, bottom] = [Infinity, Infinity, 0, 0]
  for (let at = 0; at < data.length / 4; at++) {
    if (colour.some((value, channel) => Math.abs(data[4 * at + channel]! - value) > 24)) continue
    const [x, y] = [at % width, Math.floor(at / width)]
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x + 1)
    bottom = y + 1
  }
  return [left, top, right, bottom]
}

/** How loud a tone is between two times, in decibels above a quarter of full scale. */
export async function loudness(path: string, hertz: number, fromMs: number, toMs: number) {
  const file = await (await readMedia(path)).arrayBuffer()
  const sound = await new OfflineAudioContext(1, 1, RATE).decodeAudioData(file)
  const samples = sound.getChannelData(0).subarray((fromMs * RATE) / 1000, (toMs * RATE) / 1000)
  let [cosine, sine] = [0, 0]
  for (const [at, sample] of samples.entries()) {
    const windowed = sample * (1 - Math.cos((2 * Math.PI * at) / samples.length))
    cosine += windowed * Math.cos((2 * Math.PI * hertz * at) / RATE)
    sine += windowed * Math.sin((2 * Math.PI * hertz * at) / RATE)
  }
  return 20 * Math.log10((2 * Math.hypot(cosine, sine)) / samples.length / 0.25 + 1e-6)
}
