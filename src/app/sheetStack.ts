import type { InjectionKey } from 'vue'

/** Tells whether a page lies over the sheets of this part of the app. */
export const SHEETS_COVERED: InjectionKey<() => boolean> = Symbol('sheets covered')

interface OpenSheet {
  id: number
  depth: number
  close: () => void
}

export const sheetStack: OpenSheet[] = []
let lastId = 0

/** Enters an open sheet; the answer takes exactly this one out again. */
export function registerSheet(close: () => void, depth: number) {
  const id = ++lastId
  sheetStack.push({ id, depth, close })
  return () => {
    const index = sheetStack.findIndex((sheet) => sheet.id === id)
    if (index >= 0) sheetStack.splice(index, 1)
  }
}

/** Closes the innermost sheet, of equal ones the latest; false when none is open. */
export function closeTopSheet() {
  const top = sheetStack.toSorted((a, b) => b.depth - a.depth || b.id - a.id)[0]
  top?.close()
  return top !== undefined
}
