import { expect, test } from 'vitest'
import { closeTopSheet, registerSheet } from './sheetStack'

test('the back key closes the innermost sheet first, then the latest', () => {
  const closed: string[] = []
  const open = (name: string, depth: number) => {
    const leave = registerSheet(() => {
      closed.push(name)
      leave()
    }, depth)
  }
  open('inner', 2)
  open('first', 1)
  open('second', 1)
  while (closeTopSheet());
  expect(closed).toEqual(['inner', 'second', 'first'])

  // A sheet that may not be closed still takes the key.
  const leave = registerSheet(() => {}, 1)
  expect(closeTopSheet()).toBe(true)
  leave()
  leave()
  expect(closeTopSheet()).toBe(false)
})
