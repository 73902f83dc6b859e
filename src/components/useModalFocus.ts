import { onBeforeUnmount, onMounted, type Ref } from 'vue'

/** The parts of the page that lie over the others, in the order they were opened. */
const layers: Element[] = []

/** Where the focus is about to go back to. A layer that opens in the place of the closed one takes it over. */
let returning: Element | undefined

const height = (layer: Element) => Number(getComputedStyle(layer).zIndex)

const topmost = () => layers.toSorted((a, b) => height(a) - height(b)).at(-1)

/** What lies under the topmost layer can be neither reached nor read out; short messages always are. */
function closeOffRest() {
  const top = topmost()
  for (const part of document.querySelectorAll('.app-frame > :not([role=status])'))
    part.toggleAttribute('inert', top !== undefined && part !== top)
}

/** Keeps the focus in a layer while it is open and gives it back to where it was. */
export function useModalFocus(panel: Readonly<Ref<HTMLElement | null>>) {
  const opener = returning ?? document.activeElement
  let layer: Element

  onMounted(() => {
    layer = panel.value!.closest('.app-frame > *')!
    layers.push(layer)
    closeOffRest()
    panel.value!.focus({ preventScroll: true })
  })
  onBeforeUnmount(() => {
    const inside = layer.contains(document.activeElement) || document.activeElement === document.body
    layers.splice(layers.indexOf(layer), 1)
    closeOffRest()
    if (!inside || !(opener instanceof HTMLElement)) return
    returning = opener
    setTimeout(() => {
      returning = undefined
      if (document.activeElement === document.body) opener.focus({ preventScroll: true })
      // The opener may be gone, as a button is that has done its work.
      if (document.activeElement === document.body)
        topmost()?.querySelector<HTMLElement>('[aria-modal]')?.focus({ preventScroll: true })
    })
  })
}
