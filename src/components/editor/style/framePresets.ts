import { clampFrame } from '@/services/editor/frameGeometry'
import type { FrameRect } from '@/services/editor/project'

/** A box at an edge keeps this share of the picture free. */
const MARGIN = 0.04

export const FRAME_POSITION_PRESETS = [
  ['TopLeft', 'Top', 'TopRight'],
  ['Left', 'Center', 'Right'],
  ['BottomLeft', 'Bottom', 'BottomRight'],
].flatMap((names, row) => names.map((name, column) => ({ key: `editorPosition${name}`, row, column })))

const offsetAt = (place: number, size: number) =>
  [Math.min(MARGIN, 1 - size), (1 - size) / 2, Math.max(0, 1 - size - MARGIN)][place]!

/** The box at one of nine places, with its size kept. */
export function presetFrame(
  frame: FrameRect,
  row: number,
  column: number,
  videoWidth: number,
  videoHeight: number,
) {
  const { w, h } = clampFrame(frame, videoWidth, videoHeight)
  return { x: offsetAt(column, w), y: offsetAt(row, h), w, h }
}
