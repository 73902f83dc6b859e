import { videoModelsOf } from '@/services/generation/modelRules'
import type { GenerationModel, VideoCatalogue } from '@/services/generation/records'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { messageOf } from '@/session/messageOf'
import type { BoardNode } from '../canvasRecords'
import { NodeFault } from '../NodeFault'

const LONGEST_PROMPT = 8000

/** How many characters a model takes. */
export const promptLimit = (model?: GenerationModel) => model?.promptMaxChars || LONGEST_PROMPT

export async function listVideoModels(library: AccountLibrary, intent?: string) {
  if (intent === 'restyle') return library.api<GenerationModel[]>('/video/generation/edit-models')
  return videoModelsOf(await library.api<VideoCatalogue>('/video/generation/models'))
}

/** A list that the service can't give must not keep a canvas from being run; that of a lost line is asked for again. */
function noneIfAnswered(error: unknown) {
  if (messageOf(error).startsWith('request:fail')) throw error
  return undefined
}

/** Fails for a prompt that a step's model doesn't take whole: a service may cut it, and charge all the same. */
export async function checkPrompts(library: AccountLibrary, nodes: BoardNode[]) {
  const checks = nodes.map(async ({ id, data: { capability, intent, params } }) => {
    const { prompt, genModel } = params ?? {}
    if (typeof prompt !== 'string') return
    const models =
      capability === 'video.generate' && (await listVideoModels(library, intent).catch(noneIfAnswered))
    const model = models ? models.find(({ code }) => code === genModel) : undefined
    if (prompt.length > promptLimit(model)) throw new NodeFault('canvas.param.promptTooLong', id)
  })
  await Promise.all(checks)
}
