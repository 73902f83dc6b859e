/** Runs work that only one tab of the browser may do at a time; gives false when another tab is at it. */
export async function inOneTab(name: string, work: () => Promise<void>): Promise<boolean> {
  const locks = globalThis.navigator?.locks
  if (!locks) {
    await work()
    return true
  }
  return await locks.request(name, { ifAvailable: true }, async (lock) => {
    if (lock) await work()
    return Boolean(lock)
  })
}
