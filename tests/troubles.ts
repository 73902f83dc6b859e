import type { Page } from '@playwright/test'
import axe from 'axe-core'

/** What is hard to read, to reach or to understand on the screen as it stands. */
export async function troubles(page: Page) {
  await page.evaluate(axe.source)
  return page.evaluate(async () => {
    // Controls are painted by a pseudo-element, which the check can't look through: they carry that ground themselves.
    const controls = [...document.querySelectorAll<HTMLElement>('.native-pressable')]
    const grounds = controls.map((control) => getComputedStyle(control, '::before').backgroundColor)
    const unpainted = new CSSStyleSheet()
    unpainted.replaceSync('.native-pressable::before { content: none !important }')
    document.adoptedStyleSheets = [unpainted]
    controls.forEach((control, index) => {
      if (grounds[index] !== 'rgba(0, 0, 0, 0)') control.style.backgroundColor = grounds[index]!
    })
    const { violations } = await (window as unknown as { axe: typeof axe }).axe.run()
    document.adoptedStyleSheets = []
    controls.forEach((control) => control.style.removeProperty('background-color'))
    return violations.flatMap(({ help, nodes }) => nodes.map(({ html }) => `${help}: ${html}`))
  })
}
