import './styles/all.css'
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import App from './app/app.vue'
import { i18n } from './app/i18n.ts'
import { router } from './app/router.ts'

createApp(App).use(createPinia()).use(router).use(i18n).mount('#app')
