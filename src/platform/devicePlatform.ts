import { draftDatabase } from './draftDatabase'
import { serviceStream } from './eventStream'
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
import type { PlatformAdapter } from './types'
import { supportImageUpload, upload } from './upload'

const send: Send = (address, init) => fetch(address, init)
const storage = deviceStorage(localStorage, secureStore)

/** The phone as a browser offers it: it has no payment apps and no sign-in through another app, only stand-ins. */
export const devicePlatform: PlatformAdapter = {
  ...storage,
  ...largeDrafts(storage, draftDatabase),
  editor: nativeEditor,
  supportImage: supportImageUpload(send),
  ...nativeApps(NATIVE_APP_SETTINGS, import.meta.env.VITE_STAND_IN_APPS ? standInApps : undefined),
  inspectAudio,
  recordAudio,
  chooseFiles,
  chooseAlbum,
  request: serviceRequest(send),
  stream: serviceStream(send),
  chooseVideo,
  chooseImage,
  upload,
  saveVideo,
  saveImage,
  saveView,
  openDocument,
  exportAudio,
}
