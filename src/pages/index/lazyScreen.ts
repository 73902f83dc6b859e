import { defineComponent, h, onBeforeUnmount, shallowReactive, shallowRef, type Component } from 'vue'
import { lateLoads, lineStands, offerReload } from '@/platform/lateCode'
import { TOOL_CATALOG, toolPicture } from '@/session/catalog'
import ScreenWaiting from './ScreenWaiting.vue'
import SheetWaiting from './SheetWaiting.vue'

const WAITING_DELAY_MS = 150
const FIRST_PAUSE_MS = 5000

type Loader<T> = () => Promise<{ default: T }>

/** Fetches the code of one screen or sheet, and tells whether it is there. */
const loads: (() => Promise<boolean>)[] = []
/** Held here, for a browser drops a picture that nothing shows. */
const pictures: HTMLImageElement[] = []
const fetched = shallowReactive(new Set<Component>())

/** A screen whose code is fetched at rest, or when it is first opened. */
export const lazyScreen = <T extends Component>(loader: Loader<T>) => lazy(loader, ScreenWaiting)

/** A sheet whose code is fetched at rest, or when it is first opened. Until then a sheet says so, closed the same way. */
export const lazySheet = <T extends Component>(loader: Loader<T>) => lazy(loader, SheetWaiting)

/** The screen's own code is there, so it shows itself. */
export const isFetched = (screen: Component) => fetched.has(screen)

/** Fetches every screen, every sheet and late code, one after the other, and the tools' pictures: all opens without a line. */
export async function fetchScreens() {
  pictures.push(...TOOL_CATALOG.map(({ key }) => Object.assign(new Image(), { src: toolPicture(key) })))
  const missing = [...loads, ...lateLoads]
  let pause = FIRST_PAUSE_MS
  for (let load = missing.shift(); load; load = missing.shift()) {
    if (await load()) {
      pause = FIRST_PAUSE_MS
      continue
    }
    missing.push(load)
    do {
      await new Promise((resolve) => setTimeout(resolve, pause))
      pause *= 2
    } while (!(await lineStands()))
  }
}

function lazy<T extends Component>(loader: Loader<T>, Waiting: Component) {
  const code = shallowRef<T>()
  /** The key of the text that says why the code is missing. */
  const failed = shallowRef('')

  async function load() {
    try {
      code.value ??= (await loader()).default
      fetched.add(screen)
    } catch {
      failed.value ||= 'authConnectionFailed'
    }
    return Boolean(code.value)
  }

  async function retry() {
    failed.value = ''
    if (!(await load()) && !(await load())) failed.value = await offerReload()
  }

  const screen = defineComponent(() => {
    const late = shallowRef(false)
    const timer = setTimeout(() => (late.value = true), WAITING_DELAY_MS)
    onBeforeUnmount(() => clearTimeout(timer))
    failed.value = ''
    if (!code.value) void load()
    return () => {
      if (code.value) return h(code.value)
      return failed.value || late.value ? h(Waiting, { failed: failed.value, onRetry: retry }) : undefined
    }
  })
  loads.push(load)
  return screen as unknown as T
}
