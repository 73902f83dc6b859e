import { reactive, ref } from 'vue'

export const frameSize = () => {
  const frame = globalThis.document?.querySelector('.app-frame')
  return {
    width: frame?.clientWidth || (globalThis.innerWidth ?? 0),
    height: frame?.clientHeight || (globalThis.innerHeight ?? 0),
  }
}

const size = reactive({ width: 0, height: 0 })
/** Counts the changes of the window's size. */
export const windowVersion = ref(0)
let seen = { width: 0, height: 0 }

export function refreshWindowSize() {
  Object.assign(size, frameSize())
}

/** The size of the phone page, kept up to date. */
export function windowSize(): Readonly<{ width: number; height: number }> {
  refreshWindowSize()
  return size
}

export function bumpWindowVersion() {
  const now = frameSize()
  if (now.width === seen.width && now.height === seen.height) return
  seen = now
  windowVersion.value++
}
