import { computed, nextTick, onMounted, type Ref, shallowRef, triggerRef } from 'vue'

/** What a row is taken to need until it was drawn, in px. */
const ESTIMATED_HEIGHT = 80
/** Rows are drawn this far beyond both edges, and the drawn part moves in steps of it. */
const MARGIN = 300

/**
 * Draws only the part of a long list that is in sight, and the `kept` row, which may hold the focus. The rows stand in
 * the normal flow, each marked with `data-row`; a gap takes the place of those that are left out.
 */
export function useRowsInSight(
  scroller: Readonly<Ref<HTMLElement | null>>,
  keys: Readonly<Ref<string[]>>,
  kept: () => number,
) {
  const heights = shallowRef(new Map<string, number>())
  const top = shallowRef(0)

  /** Where each row starts, and last where the list ends. */
  const offsets = computed(() => {
    const known = heights.value
    let offset = 0
    return [0, ...keys.value.map((key) => (offset += known.get(key) ?? ESTIMATED_HEIGHT))]
  })

  const drawn = computed(() => {
    const starts = offsets.value
    const [from, to, keptIndex] = [top.value - MARGIN, top.value + innerHeight + MARGIN, kept()]
    const rows: { index: number; key: string; gapBefore: number }[] = []
    let drawnUpTo = 0
    for (const [index, key] of keys.value.entries()) {
      const [start, end] = [starts[index]!, starts[index + 1]!]
      if ((end < from || start > to) && index !== keptIndex) continue
      rows.push({ index, key, gapBefore: start - drawnUpTo })
      drawnUpTo = end
    }
    return { rows, gapAfter: starts.at(-1)! - drawnUpTo }
  })

  function follow() {
    const step = Math.floor((scroller.value?.scrollTop ?? 0) / MARGIN) * MARGIN
    if (step === top.value) return
    for (const row of scroller.value?.querySelectorAll<HTMLElement>('[data-row]') ?? []) {
      heights.value.set(row.dataset.row!, row.getBoundingClientRect().height)
    }
    triggerRef(heights)
    top.value = step
  }

  /** Scrolls as far as it takes to show a row. */
  async function reveal(index: number) {
    await nextTick()
    const element = () => scroller.value?.querySelector(`[data-row="${CSS.escape(keys.value[index] ?? '')}"]`)
    const start = offsets.value[index] ?? 0
    const near = start >= top.value - MARGIN && start <= top.value + innerHeight
    if (!near) {
      scroller.value?.scrollTo({ top: start })
      follow()
      await nextTick()
    }
    element()?.scrollIntoView({ block: 'nearest' })
  }

  onMounted(() => reveal(kept()))
  return { drawn, follow, reveal }
}
