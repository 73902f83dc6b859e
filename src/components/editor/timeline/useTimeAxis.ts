import { computed, nextTick, onMounted, type Ref, ref, watch } from 'vue'
import type { EditorSession } from '@/services/editor/EditorSession'
import type { TimeRange } from '@/services/editor/project'
import { clampValue } from '@/session/clampValue'
import { TIMELINE_SCALE } from './timelineTracks'

/** Blocks are drawn this many px beyond both edges, and the drawn part moves in steps of it. */
const MARGIN = 400
/** Where a playhead that left the view is brought back to, as a share of the view's width. */
const PLAYHEAD_PLACE = 0.2

/** The zoom of a timeline, and the part of it that its scrolling area shows. */
export function useTimeAxis(area: Readonly<Ref<HTMLElement | null>>, editor: EditorSession) {
  /** Pixels a second. */
  const scale = ref(TIMELINE_SCALE.initial)
  const left = ref(0)
  const px = (ms: number) => (ms / 1000) * scale.value
  const ms = (x: number) => (x / scale.value) * 1000

  const inSight = computed<TimeRange>(() => [
    ms(left.value - MARGIN),
    Math.min(ms(left.value + (area.value?.clientWidth ?? 0) + 2 * MARGIN), editor.project?.duration ?? 0),
  ])

  function follow() {
    left.value = Math.floor((area.value?.scrollLeft ?? 0) / MARGIN) * MARGIN
  }

  /** How far a time is from the view's left edge; nothing while it is out of view. */
  function placeOf(timeMs: number) {
    const { scrollLeft, clientWidth } = area.value!
    const x = px(timeMs) - scrollLeft
    return x > -1 && x < clientWidth ? x : undefined
  }

  function scrollTo(timeMs: number, place: number) {
    area.value?.scrollTo({ left: px(timeMs) - place })
    follow()
  }

  function revealPlayhead() {
    if (placeOf(editor.currentMs) === undefined)
      scrollTo(editor.currentMs, area.value!.clientWidth * PLAYHEAD_PLACE)
  }

  /** Zooms around the playhead, or else around the middle of the view. */
  async function zoom(factor: number) {
    const { scrollLeft, clientWidth } = area.value!
    const place = placeOf(editor.currentMs) ?? clientWidth / 2
    const anchor = ms(scrollLeft + place)
    scale.value = clampValue(scale.value * factor, TIMELINE_SCALE.min, TIMELINE_SCALE.max)
    await nextTick()
    scrollTo(anchor, place)
  }

  onMounted(revealPlayhead)
  watch(
    () => editor.currentMs,
    (_, before) => {
      // A user who has scrolled away from a playing video is left there.
      if (!editor.playing || placeOf(before) !== undefined) revealPlayhead()
    },
  )
  return { scale, px, inSight, follow, zoom }
}
