/**
 * A listener for the clicks on one sheet, to be called before its controls: the second half of the double tap that opened
 * the sheet must not answer its question.
 */
export function openingTapFilter() {
  let tapped = false
  return (event: MouseEvent) => {
    tapped ||= event.detail <= 1
    if (!tapped) event.stopPropagation()
  }
}
