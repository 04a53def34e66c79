import './styles/all.css'
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import App from './app/app.vue'
import { i18n, initI18n } from './app/i18n.ts'
import { initAppPreferences } from './app/preferences.ts'
import { router } from './app/router.ts'
import { initTheme } from './app/theme.ts'

void initTheme()
void initAppPreferences()
// The first thing that the user sees is in the right language.
await initI18n()
createApp(App).use(createPinia()).use(router).use(i18n).mount('#app')
