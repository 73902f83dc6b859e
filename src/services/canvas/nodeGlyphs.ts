/*
 * Chooses a canvas node's glyph, meaning a short text key and a colour, and builds the message key
 * for a capability's name. Lookups go from the most specific key to the least and end in a
 * fallback, so an unlisted capability or resource type still gets a glyph. The glyph objects are
 * built once and shared by the nodes that use them, so a caller must not change what it gets.
 */
import type { NodeSettings } from './canvasRecords'
import { capabilityKey } from './nodeParams'

export interface NodeGlyph {
  /** The message key of one or two letters. */
  glyphKey: string
  color: string
}

const glyph = (name: string, color: string): NodeGlyph => ({ glyphKey: `canvas.glyph.${name}`, color })

const CAPABILITY_GLYPHS: Record<string, NodeGlyph> = {
  'video.translate': glyph('translate', '#E8915A'),
  'multispeaker.translate': glyph('translate', '#E8915A'),
  'subtitle.translate': glyph('subtitle', '#D9A36F'),
  'video.erase': glyph('erase', '#B07ACC'),
  'video.lip_sync': glyph('lipSync', '#5FA8A0'),
  'video.dub': glyph('dub', '#C4A24A'),
  'audio.tts': glyph('audio', '#8A9BC4'),
  'video.face_swap': glyph('faceSwap', '#C48A8A'),
  'video.head_swap': glyph('headSwap', '#A96E86'),
  'video.generate': glyph('generate', '#D87B9A'),
  'video.generate:restyle': glyph('restyle', '#C96F91'),
  'image.generate': glyph('image', '#5E8FD4'),
  'video.assemble': glyph('assemble', '#6FA36F'),
}

const RESOURCE_GLYPHS: Record<string, NodeGlyph> = {
  image: glyph('image', '#5E8FD4'),
  video: glyph('video', '#D87B9A'),
  audio: glyph('audio', '#8A9BC4'),
}

const FALLBACK_GLYPH = glyph('capability', '#9A8F80')

export function nodeGlyph({ kind, resource, capability = '', intent }: NodeSettings) {
  if (kind === 'resource') return RESOURCE_GLYPHS[resource?.type ?? ''] ?? FALLBACK_GLYPH
  // An intent with no entry of its own takes its capability's glyph: `video.generate:create` isn't
  // listed and falls to `video.generate`, while `video.generate:restyle` has its own.
  return (
    CAPABILITY_GLYPHS[capabilityKey(capability, intent)] ?? CAPABILITY_GLYPHS[capability] ?? FALLBACK_GLYPH
  )
}

export function capabilityLabelKey(capability = '', intent?: string) {
  if (capability === 'video.generate' && intent === 'restyle') return 'canvas.cap.video_restyle'
  return `canvas.cap.${capability.replaceAll('.', '_')}`
}
