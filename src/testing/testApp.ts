import { AppController } from '@/app/AppController'
import { createModels } from '@/app/models'
import type { PlatformAdapter } from '@/platform/types'
import { TOOL_CATALOG } from '@/session/catalog'
import { createService } from './localService'
import { testPlatform } from './testPlatform'
import { PHONE_NUMBER } from './testUser'

export { PHONE_NUMBER }

/** One phone whose user is signed in. Each run is the models after a reload, or in a further tab. */
export async function signedInPhone(overrides: Partial<PlatformAdapter> = {}) {
  const service = createService()
  const phone = testPlatform(service, overrides)
  const signIn = () => service.signIn(PHONE_NUMBER)
  const credential = signIn()
  const save = (document: object) => phone.secureSession!.write(JSON.stringify(document))
  await save({ version: 1, ...credential })

  const open = () => {
    const models = createModels(phone, () => void models.flow.clearSession())
    return models
  }
  const run = async () => {
    const models = open()
    await models.flow.restore()
    return models
  }
  const sent = (path: string) => service.log().filter((entry) => entry.path.startsWith(path)).length
  const account = () => {
    const { ledger, tasks, ...rest } = service.state(PHONE_NUMBER)
    return { ...rest, tasks, charges: ledger.filter(({ type }) => type === 'charge').length }
  }
  return { service, phone, signIn, credential, save, open, run, sent, account }
}

/** The whole app on such a phone, without its page. */
export async function signedInApp() {
  const user = await signedInPhone()
  const app = await reloadedApp(user.phone)
  return { ...user, app, state: app.state }
}

export type SignedInApp = Awaited<ReturnType<typeof signedInApp>>

export const toolOf = (key: string) => TOOL_CATALOG.find((tool) => tool.key === key)!

/** The app after its page was loaded again on the same phone. */
export async function reloadedApp(phone: PlatformAdapter) {
  const app = new AppController(phone)
  await app.navigation.show()
  return app
}
