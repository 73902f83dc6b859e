import { MediaImport } from '@/services/tasks/MediaImport'
import { AccountLibrary } from '@/session/AccountLibrary'
import { createService } from './localService'
import { testPlatform, type TestMedia } from './testPlatform'

export const PHONE_NUMBER = '13800138000'

/** A user who is signed in on a phone of their own, with the local service behind it. */
export function testUser() {
  const service = createService()
  const credential = service.signIn(PHONE_NUMBER)
  const session = () => credential
  const owner = () => credential.owner
  const phone = testPlatform(service)
  const library = new AccountLibrary(phone, session)

  /** Brings files into the library as a user does. */
  async function importAssets(...files: TestMedia[]) {
    const media = new MediaImport(phone, library)
    phone.pick(...files)
    await media.choose('video')
    await media.upload()
    return await Promise.all(media.files.map(({ assetId }) => library.asset(assetId)))
  }

  return { service, session, owner, phone, library, importAssets, account: () => service.state(PHONE_NUMBER) }
}
