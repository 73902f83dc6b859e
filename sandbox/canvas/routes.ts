import { Hono } from 'hono'
import { everyField } from '../everyField.ts'
import { Input } from '../Input.ts'
import { Refusal } from '../refusals.ts'
import {
  askedPage,
  bodyOf,
  idOf,
  languageOf,
  ok,
  originOf,
  queryOf,
  type ServiceContext,
  type ServiceEnv,
  userOf,
} from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { Canvases } from './Canvases.ts'
import { CATALOG } from './catalog.ts'
import {
  addressOf,
  artifactName,
  describeNode,
  describeRun,
  summarizeCanvas,
  summarizeRun,
  type Reader,
} from './describe.ts'
import { materialsOf } from './materials.ts'
import type { PartialRunRequest, RunRequest } from './records.ts'
import type { Place } from './RunEngine.ts'
import { mainInput } from './steps.ts'

const LONGEST_GRAPH = 1_000_000
const MOST_REGIONS = 10

/** What each way to launch takes of its body; the planner checks it. */
const LAUNCHES: Record<string, (fields: Record<string, unknown>) => RunRequest | PartialRunRequest> = {
  runs: ({ items }) => ({ items }) as RunRequest,
  'partial-runs': ({ startNodeKey, mode, item, baseRunId, baseItemKey }) =>
    ({ startNodeKey, mode, item, baseRunId, baseItemKey }) as PartialRunRequest,
}

const readerOf = (sandbox: Sandbox, context: ServiceContext): Reader => ({
  sandbox,
  user: userOf(context),
  origin: originOf(context),
  language: languageOf(context),
})

const contentOf = (body: Input) => ({
  name: body.text('name', { max: 128 }),
  graphJson: body.text('graphJson', { max: LONGEST_GRAPH }),
})

export function canvasRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>().basePath('/canvas')
  const canvases = () => sandbox.part(Canvases)
  const canvasOf = (context: ServiceContext) => canvases().get(userOf(context), idOf(context))

  routes.get('/', (context) => {
    const reader = readerOf(sandbox, context)
    const own = canvases().of(reader.user)
    return ok(
      context,
      own.map((canvas) => summarizeCanvas(reader, canvas, canvases().runsOf(canvas)[0])),
    )
  })

  routes.get('/node-catalog', (context) => ok(context, CATALOG))

  routes.post('/', async (context) =>
    ok(context, canvases().create(userOf(context), contentOf(await bodyOf(context))).id),
  )

  routes.get('/:id', (context) => {
    const { id, name, graphJson, version } = canvasOf(context)
    return ok(context, { id, name, graphJson: JSON.stringify(JSON.parse(graphJson), everyField), version })
  })

  routes.put('/:id', async (context) => {
    const body = await bodyOf(context)
    canvases().update(canvasOf(context), { ...contentOf(body), version: body.whole('version') })
    return ok(context)
  })

  routes.delete('/:id', (context) => {
    canvases().remove(canvasOf(context))
    return ok(context)
  })

  routes.get('/:id/runs', (context) => {
    const runs = canvases().runsOf(canvasOf(context))
    return ok(
      context,
      runs.map((run) => summarizeRun(run, languageOf(context))),
    )
  })

  routes.get('/:id/materials', (context) => {
    const canvas = canvasOf(context)
    const nodes = materialsOf(canvas, canvases().runsOf(canvas)).map(({ run, node, stale }) => ({
      ...describeNode(readerOf(sandbox, context), run, node),
      runId: run.id,
      stale,
    }))
    return ok(context, { nodes, resources: [] })
  })

  for (const [way, launchOf] of Object.entries(LAUNCHES)) {
    routes.post(`/:id/${way}/quote`, async (context) => {
      const { fields } = await bodyOf(context)
      return ok(context, canvases().quote(userOf(context), canvasOf(context), launchOf(fields)))
    })

    routes.post(`/:id/${way}`, async (context) => {
      const body = await bodyOf(context)
      const key = body.text('idempotencyKey', { max: 64, pattern: /^[\w-]+$/ })
      const token = body.optionalText('quoteToken')
      return ok(context, {
        runId: canvases().accept(userOf(context), idOf(context), launchOf(body.fields), key, token),
      })
    })
  }

  return routes
}

export function runRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>().basePath('/canvas')
  const canvases = () => sandbox.part(Canvases)
  const runOf = (context: ServiceContext) => canvases().run(userOf(context), idOf(context, 'runId'))
  const placeOf = (context: ServiceContext) => canvases().place(userOf(context), idOf(context, 'nodeId'))

  function artifactOf(context: ServiceContext) {
    const place = placeOf(context)
    const index = new Input(context.req.param()).whole('index')
    if (!place.node.outputs[index]) throw new Refusal('notFound')
    return { place, index }
  }

  /** The library gets a file of its own, so that deleting the asset leaves the run whole. Saved twice, it is one asset. */
  async function saveArtifact({ run, node }: Place, index: number) {
    const { bytes, files, library } = sandbox
    const output = node.outputs[index]!
    const name = artifactName(sandbox, run, node, index)
    const { format, data } = files.get(run.user, output.fileId)
    await bytes.made(data!)
    if (library.assets.has(output.savedAssetId ?? 0)) return
    output.savedAssetId = library.addAsset(
      run.user,
      files.share(run.user, name, format, data!),
      name,
      output.seconds,
    ).id
  }

  routes.get('/runs/:runId', (context) => {
    const { current: page, size } = askedPage(queryOf(context))
    return ok(context, describeRun(readerOf(sandbox, context), runOf(context), page, size))
  })

  routes.post('/runs/:runId/cancel', (context) => {
    canvases().engine.cancel(runOf(context))
    return ok(context)
  })

  routes.post('/runs/:runId/nodes/:nodeId/retry', (context) => {
    const place = placeOf(context)
    if (place.run !== runOf(context)) throw new Refusal('notFound')
    canvases().engine.retry(place)
    return ok(context)
  })

  routes.post('/run-nodes/:nodeId/select', async (context) => {
    const indices = listOf(await bodyOf(context), 'indices').map((index) =>
      new Input({ index }).whole('index'),
    )
    canvases().engine.select(placeOf(context), indices)
    return ok(context)
  })

  routes.get('/run-nodes/:nodeId/input-preview', (context) => {
    const input = mainInput(canvases().engine.inputsOf(placeOf(context)) ?? [])
    if (!input) throw new Refusal('notFound')
    return ok(context, { previewUrl: addressOf(readerOf(sandbox, context), input.fileId) })
  })

  routes.post('/run-nodes/:nodeId/inputs/regions', async (context) => {
    const body = await bodyOf(context)
    const regions = listOf(body, 'normalizedRegions').map((region) => regionOf(new Input(region)))
    if (regions.length > MOST_REGIONS) body.refuse('normalizedRegions')
    canvases().engine.setRegions(placeOf(context), regions)
    return ok(context)
  })

  routes.post('/run-nodes/:nodeId/artifacts/save-all', async (context) => {
    const place = placeOf(context)
    for (const index of place.node.picks) await saveArtifact(place, index)
    return ok(context)
  })

  routes.post('/run-nodes/:nodeId/artifacts/:index/save', async (context) => {
    const { place, index } = artifactOf(context)
    await saveArtifact(place, index)
    return ok(context)
  })

  routes.get('/run-nodes/:nodeId/artifacts/:index/download', (context) => {
    const { place, index } = artifactOf(context)
    const fileName = artifactName(sandbox, place.run, place.node, index)
    const url = addressOf(readerOf(sandbox, context), place.node.outputs[index]!.fileId, fileName)
    return ok(context, { url, fileName })
  })

  return routes
}

function listOf(body: Input, name: string): unknown[] {
  const list = body.fields[name]
  return Array.isArray(list) && list.length ? list : body.refuse(name)
}

/** A rectangle inside the frame; a hair of rounding is let pass. */
function regionOf(region: Input) {
  const [x, y] = [region.number('x', { max: 1 }), region.number('y', { max: 1 })]
  const width = region.number('width', { min: 0.001, max: 1.001 - x })
  const height = region.number('height', { min: 0.001, max: 1.001 - y })
  return { x, y, width, height }
}
