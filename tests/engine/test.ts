import { test as base } from '@playwright/test'
import { serveEnginePage } from '../../scripts/enginePage.mjs'
import type { Lab } from './lab'

type Remote = {
  [Name in keyof Lab]: (...args: Parameters<Lab[Name]>) => Promise<Awaited<ReturnType<Lab[Name]>>>
}

/** `lab` calls the operations of the engine's page. */
export const test = base.extend<{ lab: Remote }, { enginePage: string }>({
  enginePage: [
    // oxlint-disable-next-line no-empty-pattern -- the runner reads what a fixture needs from this pattern
    async ({}, use) => {
      const { address, close } = await serveEnginePage()
      await use(address)
      await close()
    },
    { scope: 'worker' },
  ],
  lab: async ({ page, enginePage }, use) => {
    await page.goto(enginePage)
    const names = await page.evaluate<string[]>('Object.keys(lab)')
    const call = (name: string, ...args: unknown[]) =>
      page.evaluate(`lab.${name}(...${JSON.stringify(args)})`)
    await use(Object.fromEntries(names.map((name) => [name, call.bind(undefined, name)])) as Remote)
  },
})
