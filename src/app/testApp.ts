import { testPlatform } from '@/platform/testPlatform'
import { createService } from '../../sandbox/service'
import { AppController } from './AppController'

export const PHONE_NUMBER = '13800138000'

/** The whole app without its page, with a signed-in user and the local service behind it. */
export async function signedInApp() {
  const service = createService()
  const phone = testPlatform(service)
  const app = new AppController(phone)
  await app.navigation.show()
  await phone.request('/user/sendCode', 'POST', { phone: PHONE_NUMBER, codeType: 'login' }, '', false)
  await app.models.flow.login(PHONE_NUMBER, service.inbox(PHONE_NUMBER)[0]!.code, 'sms')
  await app.navigation.login()
  return { app, service, phone, state: app.state }
}

/** The app after its page was loaded again on the same phone. */
export async function reloadedApp(phone: ReturnType<typeof testPlatform>) {
  const app = new AppController(phone)
  await app.navigation.show()
  return app
}
