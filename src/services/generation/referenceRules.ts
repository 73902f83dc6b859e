import { MEGABYTE } from '@/session/format'
import { plainFormat } from '@/session/mediaConstraints'
import type { AssetKind, AssetRecord } from '@/session/records'
import type { GenerationForm, GenerationModel } from './records'

export const REFERENCE_FORMATS: Record<AssetKind, string[]> = {
  image: ['png', 'jpg', 'jpeg', 'webp', 'bmp', 'tif', 'tiff', 'gif', 'heic', 'heif'],
  video: ['mp4', 'mov'],
  audio: ['mp3', 'wav'],
}

/** Bytes. */
export const REFERENCE_SIZE_LIMITS: Record<AssetKind, number> = {
  image: 30 * MEGABYTE,
  video: 200 * MEGABYTE,
  audio: 15 * MEGABYTE,
}

const SIZE_ERRORS: Record<AssetKind, string> = {
  image: 'referenceImageSizeError',
  video: 'referenceVideoSizeError',
  audio: 'referenceAudioSizeError',
}

/** The models read these words, whatever language the screen is in. */
const MENTION_WORDS: Record<AssetKind, string> = { image: '图片', video: '视频', audio: '音频' }

const MOST_MIXED = 12
const MOST_IMAGES = 9
const MOST_CLIPS = 3
const SHORTEST_CLIP_SECONDS = 2
/** Of one clip, and of all clips of a kind together. */
const LONGEST_SECONDS = 15

type Limits = Pick<GenerationForm, 'spec' | 'referenceMode'>

/** A reference that breaks a rule. The message is a message key, whose text may name the reference. */
export class ReferenceRefusal extends Error {
  constructor(
    rule: string,
    readonly assetName = '',
  ) {
    super(`videoGeneration.${rule}`)
  }
}

export function maxReferences({ spec, referenceMode }: Limits) {
  return referenceMode === 'omni' ? MOST_MIXED : maxReferenceImages(spec)
}

export function isOversized({ kind, size }: AssetRecord) {
  return size > (REFERENCE_SIZE_LIMITS[kind] ?? REFERENCE_SIZE_LIMITS.audio)
}

export function ofKind(assets: AssetRecord[], kind: AssetKind) {
  return assets.filter((asset) => asset.kind === kind)
}

export function totalSeconds(assets: AssetRecord[], kind: AssetKind) {
  return ofKind(assets, kind).reduce((sum, { timeSpan }) => sum + Number(timeSpan), 0)
}

export function checkReferenceCounts(assets: AssetRecord[], limits: Limits) {
  const tooMany =
    assets.length > maxReferences(limits) ||
    ofKind(assets, 'image').length > maxReferenceImages(limits.spec) ||
    ofKind(assets, 'video').length > MOST_CLIPS ||
    ofKind(assets, 'audio').length > MOST_CLIPS
  if (tooMany) throw new Error('REFERENCE_LIMIT')
}

/** Fails with the first rule that a first or last frame breaks. */
export function checkFrames(frames: AssetRecord[]) {
  for (const frame of frames) checkReference(frame, ['image'])
}

/** Fails with the first rule that mixed references break, each by itself and then together. */
export function checkMixedReferences(assets: AssetRecord[], limits: Limits) {
  for (const asset of assets) checkReference(asset, ['image', 'video', 'audio'])
  checkReferenceCounts(assets, limits)
  if (assets.length && assets.every(({ kind }) => kind === 'audio')) {
    throw new ReferenceRefusal('referenceAudioOnlyError')
  }
  if (totalSeconds(assets, 'video') > LONGEST_SECONDS) {
    throw new ReferenceRefusal('referenceVideoTotalDurationError')
  }
  if (totalSeconds(assets, 'audio') > LONGEST_SECONDS) {
    throw new ReferenceRefusal('referenceAudioTotalDurationError')
  }
}

/** How a prompt names the reference at a position: by its kind and its number within that kind. */
export function mentionTag(references: AssetRecord[], position: number) {
  const { kind } = references[position]!
  return `@${MENTION_WORDS[kind]}${ofKind(references.slice(0, position + 1), kind).length}`
}

export function maxReferenceImages(model: GenerationModel | undefined) {
  return model?.maxReferenceImages || MOST_IMAGES
}

function checkReference(asset: AssetRecord, kinds: AssetKind[]) {
  const { kind, name } = asset
  if (!kinds.includes(kind) || !REFERENCE_FORMATS[kind].includes(plainFormat(asset.format))) {
    throw new ReferenceRefusal('referenceMaterialFormatError', name)
  }
  if (isOversized(asset)) throw new ReferenceRefusal(SIZE_ERRORS[kind], name)
  const seconds = Number(asset.timeSpan)
  if (kind !== 'image' && !(seconds >= SHORTEST_CLIP_SECONDS && seconds <= LONGEST_SECONDS)) {
    throw new ReferenceRefusal('referenceMediaDurationError', name)
  }
}
