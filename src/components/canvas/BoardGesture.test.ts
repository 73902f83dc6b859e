import { expect, test, vi } from 'vitest'
import { graphToBoard } from '@/services/canvas/boardGraph'
import { BoardGesture } from './BoardGesture'
import { BoardViewport } from './BoardViewport'

function board(editable = true) {
  const [node] = graphToBoard({ nodes: [{ key: 'a', kind: 'capability', x: 100, y: 100 }] }).nodes
  const viewport = new BoardViewport()
  const changed = vi.fn()
  const gesture = new BoardGesture(viewport, { movable: () => (editable ? node : undefined), changed })
  return { node: node!, viewport, changed, gesture }
}

const at = (x: number, y = 0) => ({ x, y })

test.each([
  [true, 4, 100, false],
  [true, 5, 110, true],
  [false, 50, 100, false],
])('on a node (editable: %s) a move of %i px at half size leaves it at %i', (editable, pixels, x, moved) => {
  const { node, viewport, changed, gesture } = board(editable)
  viewport.scale = 0.5
  gesture.press(1, at(0), 'a')
  for (let step = 1; step <= pixels; step++) gesture.move(1, at(step))
  gesture.lift(1)
  expect([node.position.x, viewport.x, gesture.moved, changed.mock.calls.length]).toEqual([
    x,
    0,
    moved,
    Number(moved),
  ])
})

test('a second finger ends a drag and pinches around what lies between the two', () => {
  const { node, viewport, changed, gesture } = board()
  gesture.press(1, at(90), 'a')
  gesture.move(1, at(100))
  gesture.press(2, at(200))
  gesture.move(1, at(20))
  gesture.move(2, at(320))
  expect([viewport.scale, viewport.world(at(170)).x]).toEqual([2, 150])

  gesture.lift(1)
  gesture.move(2, at(330))
  gesture.lift(2)
  gesture.move(2, at(500))
  expect([viewport.world(at(180)).x, node.position.x, changed.mock.calls.length]).toEqual([150, 110, 1])
})

test.each([
  [[], [24, 24, 1]],
  [[{ x: 80, y: 80, width: 240, height: 132 }], [-5, 104, 1]],
  [[{ x: 0, y: 0, width: 684, height: 100 }], [24, 225, 0.5]],
  [[{ x: 0, y: 0, width: 10_000, height: 100 }], [-805, 240, 0.2]],
])('%j is fitted at %j', (boxes, view) => {
  const viewport = new BoardViewport()
  viewport.fit(boxes, 390, 500)
  expect([viewport.x, viewport.y, viewport.scale]).toEqual(view)
})
