import { localizedMessage, lookupText, type Locale } from '@/i18n/texts'
import { TOOL_CATALOG } from '@/session/catalog'
import { MEGABYTE } from '@/session/format'
import { parseJsonObject } from '@/session/jsonValues'
import { mediaInfoFromAsset, mediaRejection } from '@/session/mediaConstraints'
import type { AssetKind, AssetRecord, MediaConstraint } from '@/session/records'

export const ASSET_KINDS: AssetKind[] = ['video', 'audio', 'image']

/** The tools that take assets of a kind. */
const KIND_TOOLS: Record<AssetKind, string[]> = {
  video: ['erase', 'translate', 'face', 'lip'],
  image: ['generate', 'image', 'avatar'],
  audio: ['lip', 'clone', 'avatar'],
}

export function toolChoices(kind: string) {
  const keys = KIND_TOOLS[kind as AssetKind] ?? KIND_TOOLS.audio
  return TOOL_CATALOG.filter(({ key }) => keys.includes(key))
}

/** Pixels, codec and sample rate, as far as the service knows them. */
export function mediaInfoLine({ mediaInnerParam }: AssetRecord) {
  const { width, height, codec, sampleRate } =
    parseJsonObject<Record<string, string | number>>(mediaInnerParam)
  return [width && height && `${width}×${height}`, codec, sampleRate].filter(Boolean).join(' · ')
}

interface PickLimits {
  kinds: AssetKind[]
  maxSizeMB: number
  /** Seconds. */
  minDuration: number
  /** Seconds; 0 is no limit. */
  maxDuration: number
  /** Takes the place of the other limits for the kinds offered. */
  constraint?: MediaConstraint
}

/** Why an asset can't be picked; empty when it can. */
export function assetRejectReason(asset: AssetRecord, limits: PickLimits, locale: Locale) {
  const { kinds, maxSizeMB, minDuration, maxDuration, constraint } = limits
  const offered = kinds.includes(asset.kind)
  if (constraint && offered) {
    const rejection = mediaRejection(mediaInfoFromAsset(asset), constraint)
    return rejection ? localizedMessage(rejection.key, locale, rejection.params) : ''
  }
  if (!offered || asset.size > maxSizeMB * MEGABYTE) return lookupText('invalidAsset', locale)
  if (asset.kind === 'image') return ''
  const seconds = Number(asset.timeSpan)
  const fits = seconds >= minDuration && (maxDuration <= 0 || seconds <= maxDuration)
  return fits && Number.isFinite(seconds) ? '' : lookupText('invalidDuration', locale)
}
