import { Hono } from 'hono'
import type { AssetKind } from '../../src/session/records.ts'
import { kindOfFormat, MEGABYTE } from '../Files.ts'
import type { Input } from '../Input.ts'
import { Refusal } from '../refusals.ts'
import { bodyOf, idOf, ok, originOf, type ServiceContext, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'

const LARGEST_MB: Record<AssetKind, number> = { video: 1024, audio: 1024, image: 100 }
const LARGEST_PORTRAIT_MB = 20

export function fileRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  const fileOf = (context: ServiceContext) => sandbox.files.get(userOf(context), idOf(context))

  function reserve(context: ServiceContext, body: Input, kind: AssetKind, largest = LARGEST_MB[kind]) {
    const format = body.text('format', { max: 10 }).toLowerCase().replace(/^\./, '')
    if (kindOfFormat(format) !== kind) throw new Refusal('format')
    const size = body.whole('size', { min: 1 })
    if (size > largest * MEGABYTE) throw new Refusal('fileTooLarge', { size: largest })
    const file = sandbox.files.reserve(userOf(context), { name: body.text('name'), format, kind, size })
    return ok(context, sandbox.files.ticket(file, originOf(context)))
  }

  async function addAsset(context: ServiceContext) {
    const user = userOf(context)
    const file = fileOf(context)
    const body = await bodyOf(context)
    const seconds = body.has('duration') ? body.number('duration') : 0
    const groupId = body.optionalWhole('projectId', { min: 1 })
    const asset = sandbox.library.addAsset(user, file, body.text('name'), seconds, groupId)
    return ok(context, { id: asset.id })
  }

  routes.post('/file/app-upload', async (context) => reserve(context, await bodyOf(context), 'video'))
  routes.post('/file/app-upload/image', async (context) =>
    reserve(context, await bodyOf(context), 'image', LARGEST_PORTRAIT_MB),
  )
  routes.post('/file/app-upload/media', async (context) => {
    const body = await bodyOf(context)
    return reserve(context, body, body.text('kind', { pattern: /^(video|audio|image)$/ }) as AssetKind)
  })
  routes.get('/file/app-upload/:id', (context) =>
    ok(context, sandbox.files.ticket(fileOf(context), originOf(context))),
  )
  routes.post('/file/app-upload/:id/complete', (context) => {
    if (!fileOf(context).data) throw new Refusal('fileMissing')
    return ok(context)
  })
  routes.post('/file/app-upload/:id/asset', (context) => addAsset(context))
  routes.post('/file/app-upload/:id/media-asset', (context) => addAsset(context))

  routes.post('/file/create/temporary/urls', async (context) => {
    const user = userOf(context)
    const body = await bodyOf(context)
    const filename = body.optionalText('filename')
    const files = body.ids('fileIds').map((id) => sandbox.files.find(user, id))
    const lent = files.filter((file) => file?.data !== undefined)
    const origin = originOf(context)
    return ok(
      context,
      Object.fromEntries(lent.map((file) => [file!.id, sandbox.files.address(file!, origin, filename)])),
    )
  })

  return routes
}
