import { expect, test } from 'vitest'
import { graphToBoard } from '@/services/canvas/boardGraph'
import { CANVAS_TEMPLATES } from '@/services/canvas/canvasTemplates'
import { boardBoxes } from './boardBoxes'

test.each(CANVAS_TEMPLATES)(
  'no box of the template $key covers another once the results are there',
  ({ graph }) => {
    const { nodes } = graphToBoard(graph)
    for (const { data } of nodes) if (data.capability) data.coverUrl = 'result.jpg'
    const boxes = [...boardBoxes(nodes).values()]
    for (const a of boxes) {
      const met = boxes.filter(
        (b) => a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height,
      )
      expect(met).toEqual([a])
    }
    expect(boxes.some(({ height }) => height === 360)).toBe(true)
  },
)
