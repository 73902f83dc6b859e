import type { Page } from '@playwright/test'
import axe from 'axe-core'

/** What is hard to read, to reach or to understand on the screen as it stands. */
export async function troubles(page: Page) {
  await page.evaluate(axe.source)
  let check = await page.evaluate(checkScreen)
  // The check takes its time: over a screen that changes it holds the new text against the old ground.
  for (let tries = 0; tries < 5 && check.changed && check.found.length; tries++)
    check = await page.evaluate(checkScreen)
  return check.found
}

async function checkScreen() {
  // Controls are painted by a pseudo-element, which the check can't look through: they carry that ground themselves.
  const controls = [...document.querySelectorAll<HTMLElement>('.native-pressable')]
  const grounds = controls.map((control) => getComputedStyle(control, '::before').backgroundColor)
  const unpainted = new CSSStyleSheet()
  unpainted.replaceSync('.native-pressable::before { content: none !important }')
  document.adoptedStyleSheets.push(unpainted)
  controls.forEach((control, index) => {
    if (grounds[index] !== 'rgba(0, 0, 0, 0)') control.style.backgroundColor = grounds[index]!
  })
  let changed = false
  const changes = new MutationObserver(() => (changed = true))
  changes.observe(document.querySelector('.app-frame')!, { subtree: true, childList: true, attributes: true })
  const { violations } = await (window as unknown as { axe: typeof axe }).axe.run()
  changes.disconnect()
  document.adoptedStyleSheets.pop()
  controls.forEach((control) => control.style.removeProperty('background-color'))
  const found = violations.flatMap(({ help, nodes }) => nodes.map(({ html }) => `${help}: ${html}`))
  // A key of two parts would look like a file's name.
  const keys = document.body.innerText.match(/^[a-z]\w+(\.\w+){2,}$/gm) ?? []
  return { found: [...found, ...keys.map((key) => `No text for ${key}`)], changed }
}
