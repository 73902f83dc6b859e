import { createApp } from 'vue'
import { paintPage, storedTheme } from '@/app/theme'
import { appLocale, loadTexts, storedLocale } from '@/i18n/texts'
import { tidyMedia } from '@/platform/mediaFiles'
import { replaceBlockedStorage } from '@/platform/replaceBlockedStorage'
import '@/style/index.css'

replaceBlockedStorage()
paintPage(storedTheme())
appLocale.value = storedLocale()

// The page's code and the texts of its language are fetched side by side.
const [{ default: index }] = await Promise.all([
  import('./pages/index/index.vue'),
  loadTexts(appLocale.value),
])
createApp(index).mount('#app')
tidyMedia()
