import type { Component } from 'vue'
import type { PageName } from '@/app/state'
import DetailDock from './DetailDock.vue'
import DetailScreen from './DetailScreen.vue'
import HomeScreen from './HomeScreen.vue'
import { lazyScreen } from './lazyScreen'
import SubmitDock from './SubmitDock.vue'

/** What a page shows. Each is given `app`; a host hands a screen its models and wires its events. */
interface Screen {
  screen: Component
  /** Stands below the scrolling content. */
  dock?: Component
  /** The screen has a header of its own in place of the top bar. */
  ownHeader?: boolean
}

/** The editor's session is part of its screen. */
async function editorHost() {
  const [host] = await Promise.all([
    import('./hosts/EditorHost.vue'),
    import('@/services/editor/EditorSession'),
  ])
  return host
}

export const SCREENS: Record<PageName, Screen> = {
  home: { screen: HomeScreen },
  detail: { screen: DetailScreen, dock: DetailDock },
  agent: { screen: lazyScreen(() => import('./hosts/AgentHost.vue')), ownHeader: true },
  support: { screen: lazyScreen(() => import('./hosts/SupportHost.vue')) },
  editor: { screen: lazyScreen(editorHost) },
  cast: { screen: lazyScreen(() => import('./hosts/CastHost.vue')) },
  works: { screen: lazyScreen(() => import('./hosts/WorksHost.vue')) },
  assets: { screen: lazyScreen(() => import('./hosts/AssetsHost.vue')) },
  'voice-create': { screen: lazyScreen(() => import('./hosts/VoiceCreateHost.vue')) },
  voices: { screen: lazyScreen(() => import('./hosts/VoicesHost.vue')) },
  generation: { screen: lazyScreen(() => import('./hosts/GenerationHost.vue')) },
  canvas: { screen: lazyScreen(() => import('./hosts/CanvasHost.vue')) },
  create: { screen: lazyScreen(() => import('./hosts/CreateHost.vue')), dock: SubmitDock },
  speech: { screen: lazyScreen(() => import('./hosts/SpeechHost.vue')), dock: SubmitDock },
  avatar: { screen: lazyScreen(() => import('./hosts/AvatarHost.vue')) },
  account: { screen: lazyScreen(() => import('./hosts/AccountHost.vue')) },
  'account-extras': { screen: lazyScreen(() => import('./hosts/AccountExtrasHost.vue')) },
  rights: { screen: lazyScreen(() => import('./hosts/RightsHost.vue')) },
  pricing: { screen: lazyScreen(() => import('./hosts/PricingHost.vue')) },
  developer: { screen: lazyScreen(() => import('./hosts/DeveloperHost.vue')) },
}
