import type { NormalizedRegion } from '@/services/tasks/TaskForm'
import { clampValue } from '@/session/clampValue'

export interface Point {
  x: number
  y: number
}

interface Size {
  width: number
  height: number
}

export interface Box extends Size {
  left: number
  top: number
}

/** Narrower or lower than this share of the picture is a tap, not a region. */
const SMALLEST_SIDE = 0.01
const FIRST_REGION: NormalizedRegion = { x: 0.1, y: 0.75, width: 0.8, height: 0.15 }

/** Where the picture lies within the box of its video: fitted, with bars at the sides or above and below. */
export function pictureBox(box: Box, natural: Size): Box | undefined {
  const scale = Math.min(box.width / natural.width, box.height / natural.height)
  if (!Number.isFinite(scale) || scale <= 0) return undefined
  const width = natural.width * scale
  const height = natural.height * scale
  return {
    left: box.left + (box.width - width) / 2,
    top: box.top + (box.height - height) / 2,
    width,
    height,
  }
}

/** The region that a drag encloses, in any direction; nothing for a mere tap. */
export function draggedRegion(from: Point, to: Point, picture: Box): NormalizedRegion | undefined {
  const [left, right] = ordered(
    (from.x - picture.left) / picture.width,
    (to.x - picture.left) / picture.width,
  )
  const [top, bottom] = ordered(
    (from.y - picture.top) / picture.height,
    (to.y - picture.top) / picture.height,
  )
  const region = { x: left, y: top, width: right - left, height: bottom - top }
  return region.width < SMALLEST_SIDE || region.height < SMALLEST_SIDE ? undefined : region
}

/** Moves a region, or its lower right corner, by shares of the picture; the first step only shows one. */
export function steppedRegion(region: NormalizedRegion | undefined, step: Point, resize: boolean) {
  if (!region) return FIRST_REGION
  const { x, y, width, height } = region
  if (resize) {
    return {
      ...region,
      width: clampValue(width + step.x, SMALLEST_SIDE, 1 - x),
      height: clampValue(height + step.y, SMALLEST_SIDE, 1 - y),
    }
  }
  return { ...region, x: clampValue(x + step.x, 0, 1 - width), y: clampValue(y + step.y, 0, 1 - height) }
}

function ordered(a: number, b: number) {
  const [first, second] = [clampValue(a, 0, 1), clampValue(b, 0, 1)]
  return first < second ? ([first, second] as const) : ([second, first] as const)
}
