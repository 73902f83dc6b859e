import { defineAsyncComponent, type Component } from 'vue'
import ScreenFailure from './ScreenFailure.vue'
import ScreenLoading from './ScreenLoading.vue'
import SheetFailure from './SheetFailure.vue'

const LOADING_DELAY_MS = 150

/** A screen whose code is fetched when it is first opened. */
export function lazyScreen<T extends Component>(loader: () => Promise<{ default: T }>) {
  return defineAsyncComponent<T>({
    loader: async () => (await loader()).default as never,
    loadingComponent: ScreenLoading,
    errorComponent: ScreenFailure,
    delay: LOADING_DELAY_MS,
  })
}

/** A sheet whose code is fetched when it is first opened. Its failure is a sheet too, closed the same way. */
export function lazySheet<T extends Component>(loader: () => Promise<{ default: T }>) {
  return defineAsyncComponent<T>({
    loader: async () => (await loader()).default as never,
    errorComponent: SheetFailure,
  })
}
