import { feedersOf, isStep, stepsInOrder } from './graph.ts'
import type { Canvas, CanvasGraph, Run, RunNode } from './records.ts'

interface Material {
  run: Run
  node: RunNode
  /** Something upstream has changed since it was made. */
  stale: boolean
}

/** The files that a step hands on. */
export const pickedOutputs = ({ outputs, picks }: RunNode) => picks.map((index) => outputs[index]!)

/** The first node that fits, in runs that are listed newest first. */
export function latestOutput(runs: Run[], fits: (node: RunNode) => boolean) {
  for (const run of runs) {
    const node = run.items.flatMap(({ nodes }) => nodes).find(fits)
    if (node) return { run, node }
  }
  return undefined
}

export const hasResult = ({ state }: RunNode) => state === 'SUCCESS' || state.startsWith('AWAITING')
const same = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)
const feederKeys = (graph: CanvasGraph, key: string) => feedersOf(graph, key).map((feeder) => feeder.key)
const settingsOf = (params: object = {}) => Object.entries(params).toSorted(([a], [b]) => a.localeCompare(b))

/** The latest output of each step of the canvas as it is saved now. */
export function materialsOf({ graph }: Canvas, runs: Run[]) {
  const materials = new Map<string, Material>()
  for (const { key, capability } of stepsInOrder(graph)!) {
    const latest = latestOutput(
      runs,
      (node) => node.step.key === key && node.step.capability === capability && hasResult(node),
    )
    if (!latest) continue
    const rewired = !same(feederKeys(graph, key), feederKeys(latest.run.canvas.graph, key))
    const overtaken = feedersOf(graph, key)
      .filter(isStep)
      .some((feeder) => {
        const upstream = materials.get(feeder.key)
        if (!upstream || upstream.stale) return true
        const files = pickedOutputs(upstream.node).map(({ fileId }) => fileId)
        return (
          !same(settingsOf(feeder.params), settingsOf(upstream.node.step.params)) ||
          !same(files, latest.node.taken[feeder.key])
        )
      })
    materials.set(key, { ...latest, stale: rewired || overtaken })
  }
  return [...materials.values()]
}
