import { onBeforeUnmount, onMounted, type Ref } from 'vue'

/** The open layers of the page, the topmost last. */
const layers: Element[] = []

/** Everything behind the topmost layer can be neither reached nor read out; short messages always are. */
function closeOffRest() {
  const top = layers.at(-1)
  for (const part of document.querySelectorAll('.app-frame > :not([role=status])'))
    part.toggleAttribute('inert', top !== undefined && !part.contains(top))
}

/** Keeps the focus in a layer while it is open and gives it back to where it was. */
export function useModalFocus(panel: Readonly<Ref<HTMLElement | null>>) {
  const opener = document.activeElement
  let layer: HTMLElement

  onMounted(() => {
    layer = panel.value!
    layers.push(layer)
    closeOffRest()
    layer.focus({ preventScroll: true })
  })
  onBeforeUnmount(() => {
    const inside = layer.contains(document.activeElement) || document.activeElement === document.body
    layers.splice(layers.indexOf(layer), 1)
    closeOffRest()
    if (!inside || !(opener instanceof HTMLElement)) return
    // A layer that takes this one's place has the focus already.
    setTimeout(() => document.activeElement === document.body && opener.focus({ preventScroll: true }))
  })
}
