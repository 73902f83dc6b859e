import type { AppController } from './AppController'
import type { PageRules } from './PageRules'

/** The pages, and where the rules of each stand. */
export function pageRules(app: AppController) {
  return {
    home: app.works.homePage,
    works: app.works.page,
    detail: app.detail.page,
    agent: app.agent.page,
    support: app.support.page,
    editor: app.editor.page,
    cast: app.cast.page,
    assets: app.assets.page,
    'voice-create': app.voiceCreation.page,
    voices: app.voiceLibrary.page,
    canvas: app.canvas.page,
    create: app.create.page,
    generation: app.generation.page,
    speech: app.speechTool.page,
    avatar: app.avatarTool.page,
    account: app.account.page,
    'account-extras': app.account.extrasPage,
    // The ledger shows the balance too.
    rights: app.account.page,
    pricing: app.account.pricingPage,
    developer: app.account.developerPage,
  } satisfies Record<string, PageRules>
}
