import { chooseAlbum, chooseFiles, chooseImage, chooseVideo } from './pickers'
import { request } from './request'
import { exportAudio, openDocument, saveImage, saveVideo, saveView } from './saving'
import { secureStore } from './secureStore'
import { deviceStorage } from './storage'
import type { PlatformAdapter } from './types'
import { supportImageUpload, upload } from './upload'

/** The phone as a browser offers it. */
export const devicePlatform: PlatformAdapter = {
  ...deviceStorage(localStorage, secureStore),
  supportImage: supportImageUpload((address, init) => fetch(address, init)),
  chooseFiles,
  chooseAlbum,
  request,
  chooseVideo,
  chooseImage,
  holdUpload: () => () => {},
  upload,
  saveVideo,
  saveImage,
  saveView,
  openDocument,
  exportAudio,
}
