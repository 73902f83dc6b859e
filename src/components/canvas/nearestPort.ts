/** The dot that a tap on the board means: the nearest of those whose touch areas it hits. */
export function nearestPort({ clientX, clientY }: MouseEvent) {
  const distanceTo = (port: Element) => {
    const { left, top, width, height } = port.getBoundingClientRect()
    return Math.hypot(left + width / 2 - clientX, top + height / 2 - clientY)
  }
  return document
    .elementsFromPoint(clientX, clientY)
    .filter((element) => element instanceof HTMLElement)
    .filter((element) => element.matches('.canvas-port'))
    .toSorted((a, b) => distanceTo(a) - distanceTo(b))[0]
}
