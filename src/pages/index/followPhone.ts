import { watchEffect } from 'vue'
import type { AppController } from '@/app/AppController'
import { paintPage } from '@/app/theme'
import { dropStrayTaps } from '@/components/doubleTaps'
import { secureChanges } from '@/platform/secureStore'
import { bumpWindowVersion, refreshWindowSize } from '@/style/windowSize'

const GUARD = 'wembix-back'
/** The code of every key that an input method has taken. */
const COMPOSED_KEY = 229
const NAVIGATION_BAR = { light: '#f9fafb', dark: '#151210' }

// The back key takes this entry off. Browsers skip entries that were made without a tap, so the first tap makes it.
function guard() {
  if (history.state !== GUARD) history.pushState(GUARD, '')
}

function measure() {
  refreshWindowSize()
  bumpWindowVersion()
}

/**
 * Without this, `v-model` waits for the end of a composed word, and the button that needs it looks off. Only a search
 * should wait.
 */
function countWhileComposing(event: Event) {
  if (!(event.target as Element).matches('[enterkeyhint=search]')) event.stopPropagation()
}

/**
 * Keeps from the fields an Enter that only ends a composed word. A phone's keyboard composes every word and then sends its
 * "done" as a plain Enter, so `isComposing` doesn't tell them apart.
 */
function dropWordEnds(event: KeyboardEvent) {
  if (event.keyCode === COMPOSED_KEY) event.stopPropagation()
}

/** Follows what the phone tells the page: its size, shown and hidden, the back key. Gives the way to stop. */
export function followPhone(app: AppController) {
  const { navigation } = app
  const events = new AbortController()
  const options = { signal: events.signal }

  dropStrayTaps(options)
  addEventListener('compositionstart', countWhileComposing, { ...options, capture: true })
  addEventListener('keydown', dropWordEnds, { ...options, capture: true })
  // Whatever is done next takes the place of a tap that still waits.
  for (const event of ['click', 'keydown', 'popstate']) {
    addEventListener(event, () => (app.state.awaited = ''), { ...options, capture: true })
  }
  addEventListener('resize', measure, options)
  const showOrHide = () => {
    if (document.hidden) {
      for (const video of document.querySelectorAll('video')) video.pause()
      return navigation.hide()
    }
    measure()
    void navigation.show()
  }
  document.addEventListener('visibilitychange', showOrHide, options)
  showOrHide()

  secureChanges.addEventListener('message', () => void navigation.followSession(), options)

  addEventListener('pointerdown', guard, { ...options, capture: true })
  addEventListener('keydown', guard, { ...options, capture: true })
  addEventListener(
    'popstate',
    () => {
      if (history.state === GUARD) return
      // A new entry would be one made without a tap, so the old one is put on again.
      if (navigation.backPress()) history.forward()
      else history.back()
    },
    options,
  )
  addEventListener(
    'keydown',
    (event) => {
      if (event.key === 'Escape' && !event.defaultPrevented) navigation.backPress()
    },
    options,
  )

  const stopPainting = watchEffect(() => paintBrowser(app))
  return () => {
    events.abort()
    stopPainting()
    navigation.dispose()
  }
}

/** The language and the colours of what lies around the page. */
function paintBrowser({ state }: AppController) {
  document.documentElement.lang = state.locale
  paintPage(state.theme)
  document.querySelector('meta[name=theme-color]')?.setAttribute('content', NAVIGATION_BAR[state.theme])
}
