import { expect, test } from 'vitest'
import { categoryOfScope, isRangeValid, lastDays, workCategories } from './workFilter'

const scope = { taskTypes: [] as number[], createTimeStart: '', createTimeEnd: '' }
const total = (count: number) => ({ total: count })

test('a category counts its product before its task types, and shows only with works', () => {
  const kpi = { assetCount: 0, taskTotal: 90, failedCount: 0 }
  const taskByType = {
    1: total(2),
    13: total(3),
    10: total(0),
    15: total(9),
    19: total(1),
    25: total(1),
    55: total(7),
  }
  const taskByProduct = { FACE_SWAP: total(4), HEAD_SWAP: total(0) }
  const counts = (withProducts: boolean) =>
    workCategories({ ...kpi, taskByType, taskByProduct: withProducts ? taskByProduct : null }).map(
      ({ key, count }) => `${key} ${count}`,
    )
  expect(counts(true)).toEqual(['videoTranslation 5', 'faceSwap 4'])
  expect(counts(false)).toEqual(['videoTranslation 5', 'faceSwap 9', 'headSwap 2'])
  expect(workCategories()).toEqual([])
})

test.each([
  [[25, 19], 'HEAD_SWAP', 'headSwap'],
  [[19, 25], 'HEAD_SWAP', 'all'],
  [[25, 19], undefined, 'all'],
  [[1, 18, 17, 13], '', 'videoTranslation'],
])('task types %j of product %s are the category %s', (taskTypes, product, key) => {
  expect(categoryOfScope({ ...scope, taskTypes, product })).toBe(key)
})

test.each([
  ['', '', true],
  ['2026-06-10 09:05:07', '2026-06-10 09:05:07', true],
  ['2026-06-10 09:05:07', '2026-06-10 09:05:06', false],
  ['2026-06-10 09:05:07', '', false],
  ['', '2026-06-10 09:05:07', false],
  ['soon', '2026-06-10 09:05:07', false],
])('the range from "%s" to "%s" is valid: %s', (start, end, valid) => {
  expect(isRangeValid(start, end)).toBe(valid)
})

test('the last days are whole ones', () => {
  const { start, end } = lastDays(7)
  expect([start, end].map((time) => time.slice(11))).toEqual(['00:00:00', '23:59:59'])
})
