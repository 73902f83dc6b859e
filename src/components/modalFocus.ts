import { onBeforeUnmount, onMounted, type Ref } from 'vue'

const FOCUSABLE =
  'a[href], input:not(:disabled), textarea:not(:disabled), select:not(:disabled), video[controls], [tabindex]:not([tabindex="-1"])'

/** Takes the focus into a layer while it is open and gives it back to where it was; the answer handles the Tab key. */
export function useModalFocus(panel: Readonly<Ref<HTMLElement | null>>) {
  const opener = document.activeElement
  onMounted(() => panel.value?.focus({ preventScroll: true }))
  onBeforeUnmount(() => {
    const inside = panel.value?.contains(document.activeElement) || document.activeElement === document.body
    if (!inside || !(opener instanceof HTMLElement)) return
    // A layer that takes this one's place has the focus already.
    setTimeout(() => document.activeElement === document.body && opener.focus({ preventScroll: true }))
  })

  return function keepInside(event: KeyboardEvent) {
    const controls = [...(panel.value?.querySelectorAll<HTMLElement>(FOCUSABLE) ?? [])].filter((item) =>
      item.checkVisibility(),
    )
    const edge = event.shiftKey ? controls[0] : controls.at(-1)
    const atEdge =
      document.activeElement === edge || (event.shiftKey && document.activeElement === panel.value)
    if (controls.length > 0 && !atEdge) return
    event.preventDefault()
    ;(event.shiftKey ? controls.at(-1) : controls[0])?.focus()
  }
}
