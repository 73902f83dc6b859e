import { Hono } from 'hono'
import { describeTask } from '../describe.ts'
import { Input } from '../Input.ts'
import { Refusal } from '../refusals.ts'
import { bodyOf, idOf, languageOf, ok, type ServiceContext, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { translate } from '../speech/translate.ts'
import { composeSegment } from './composeSegment.ts'
import { Projects } from './Projects.ts'
import { TOO_SHORT_TO_CUT } from './refusals.ts'
import { saveProject } from './saveProject.ts'
import { segmentScript } from './segmentScript.ts'
import { SignedDownloads } from './SignedDownloads.ts'
import { voiceNames } from './voiceNames.ts'

export function projectRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()
  const taskOf = (context: ServiceContext) => sandbox.tasks.get(userOf(context), idOf(context))
  const projectOf = (context: ServiceContext) => sandbox.part(Projects).get(userOf(context), taskOf(context))

  // A project is large, so only the task's own record carries it, and no list.
  routes.get('/task/:id{[0-9]+}', (context, next) => {
    const [user, task] = [userOf(context), taskOf(context)]
    const fields = sandbox.part(Projects).find(user, task)?.fields
    if (!fields) return next()
    const work = describeTask(sandbox, user, task, languageOf(context))
    return ok(context, { ...work, ...fields, ...voiceNames(sandbox, user, fields.timbre) })
  })

  routes.get('/task/:id/download-plan', (context, next) => {
    if (!sandbox.part(Projects).isEdited(taskOf(context))) return next()
    return ok(context, { mode: 'render', fastDownloadAvailable: false, requiresRender: true })
  })

  routes.put('/task/:id/editor-config', async (context) => {
    saveProject(sandbox, userOf(context), projectOf(context), await bodyOf(context))
    return ok(context)
  })

  routes.post('/task/:id/editor-manifest/restore', async (context) => {
    const request = await bodyOf(context)
    const project = projectOf(context)
    project.expectedPlan(request)
    project.commit(project.plan(request.id('targetProjectRevision')))
    return ok(context)
  })

  routes.post('/task/:id/compose-segment', async (context) => {
    const request = await bodyOf(context)
    return ok(context, composeSegment(sandbox, userOf(context), taskOf(context), projectOf(context), request))
  })

  routes.get('/file/download/:id', (context) => {
    const file = sandbox.files.get(userOf(context), idOf(context))
    return ok(context, sandbox.part(SignedDownloads).ticket(file))
  })

  return routes
}

/** What works on a subtitle's text. */
export function subtitleRoutes() {
  const routes = new Hono<ServiceEnv>()

  routes.post('/llm/assist/script-segment', async (context) => {
    userOf(context)
    const request = await bodyOf(context)
    request.number('durationSeconds', { min: 3 })
    const budget = request.whole('maxCharactersPerSegment', { min: 8, max: 5000 })
    const segments = segmentScript(request.text('text', { max: 5000 }), budget)
    if (segments.length < 2) throw new Refusal(TOO_SHORT_TO_CUT)
    return ok(context, { segments: segments.map((text) => ({ text })) })
  })

  routes.post('/subtitle/translationBatch', async (context) => {
    userOf(context)
    const request = await bodyOf(context)
    const [from, to] = [request.text('originalLang'), request.text('destLang')]
    const { originTextList } = request.fields
    if (!Array.isArray(originTextList)) return request.refuse('originTextList')
    const translated = originTextList
      .map((item) => new Input(item))
      .map((item) => ({
        id: item.text('id'),
        translatedText: translate(item.optionalText('originText', { min: 0, max: 5000 }), from, to),
      }))
    return ok(context, translated)
  })

  return routes
}
