// Before all that reads the storage.
import '@/platform/replaceBlockedStorage'
import '@/style/index.css'
import { createApp } from 'vue'
import { paintPage, storedTheme } from '@/app/theme'
import { appLocale, loadTexts, storedLocale } from '@/i18n/texts'
import { tidyMedia } from '@/platform/mediaFiles'
import index from './pages/index/index.vue'

paintPage(storedTheme())
appLocale.value = storedLocale()

await loadTexts(appLocale.value)
createApp(index).mount('#app')
tidyMedia()
