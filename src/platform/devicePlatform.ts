import { request } from './request'
import { secureStore } from './secureStore'
import { deviceStorage } from './storage'
import type { PlatformAdapter } from './types'
import { upload } from './upload'

const unavailable = () => Promise.reject(new Error('FILE_PICKER_UNAVAILABLE'))

/** The phone as a browser offers it. */
export const devicePlatform: PlatformAdapter = {
  ...deviceStorage(localStorage, secureStore),
  request,
  upload,
  holdUpload: () => () => {},
  chooseVideo: unavailable,
  saveVideo: unavailable,
}
