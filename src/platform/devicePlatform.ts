import { draftDatabase } from './draftDatabase'
import { serviceStream } from './eventStream'
import { exchange } from './exchange'
import { largeDrafts } from './largeDrafts'
import { nativeApps } from './nativeApps'
import { nativeEditor } from './nativeEditor'
import { chooseAlbum, chooseFiles, chooseImage, chooseVideo } from './pickers'
import { recordAudio } from './recorder'
import { inspectAudio } from './recordingGrade'
import { serviceRequest, type Send } from './request'
import { exportAudio, openDocument, saveImage, saveVideo, saveView } from './saving'
import { secureStore } from './secureStore'
import { NATIVE_APP_SETTINGS } from './settings'
import { standInApps } from './standInApps'
import { deviceStorage } from './storage'
import { touchedAt } from './touchedAt'
import type { PlatformAdapter } from './types'
import { fileUpload, supportImageUpload } from './upload'

const send: Send = (address, init) => fetch(address, init)
const storage = deviceStorage(localStorage, secureStore)

const drafts = largeDrafts(storage, draftDatabase)
/** Every tab removes their records, so that none brings back what it had yet to write. */
const forgottenOwners = new BroadcastChannel('wembix-forgotten-owners')
forgottenOwners.addEventListener('message', ({ data }) => void drafts.forgetOwner(data).catch(() => {}))

/** The phone as a browser offers it: it has no payment apps and no sign-in through another app, only stand-ins. */
export const devicePlatform: PlatformAdapter = {
  ...storage,
  ...drafts,
  forgetOwner(owner) {
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- only a window's has one
    forgottenOwners.postMessage(owner)
    return drafts.forgetOwner(owner)
  },
  editor: nativeEditor,
  supportImage: supportImageUpload(exchange),
  ...nativeApps(NATIVE_APP_SETTINGS, import.meta.env.VITE_STAND_IN_APPS ? standInApps : undefined),
  touchedAt,
  inspectAudio,
  recordAudio,
  chooseFiles,
  chooseAlbum,
  request: serviceRequest(send),
  stream: serviceStream(send),
  chooseVideo,
  chooseImage,
  upload: fileUpload(exchange),
  saveVideo,
  saveImage,
  saveView,
  openDocument,
  exportAudio,
}
