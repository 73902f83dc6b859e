export type Theme = 'light' | 'dark'

export const STORED_THEME_KEY = 'wb-theme'

export function storedTheme(): Theme {
  return localStorage.getItem(STORED_THEME_KEY) === 'dark' ? 'dark' : 'light'
}

/** Colours the page itself, which is there before any screen. */
export function paintPage(theme: Theme) {
  document.documentElement.className = `theme-${theme}`
}
