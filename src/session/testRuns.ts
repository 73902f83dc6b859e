import { createModels } from '@/app/models'
import { testPlatform } from '@/platform/testPlatform'
import type { PlatformAdapter } from '@/platform/types'
import { createService } from '../../sandbox/service'

const PHONE_NUMBER = '13800138000'

/** One phone whose user is signed in. Each run is the app after a reload, or in a further tab. */
export async function signedInPhone(overrides: Partial<PlatformAdapter> = {}) {
  const service = createService()
  const phone = testPlatform(service, overrides)
  const signIn = () => service.signIn(PHONE_NUMBER)
  const credential = signIn()
  const save = (document: object) => phone.secureSession!.write(JSON.stringify(document))
  await save({ version: 1, ...credential })

  function open() {
    const models = createModels(phone, () => void models.flow.clearSession())
    return models
  }
  async function run() {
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
