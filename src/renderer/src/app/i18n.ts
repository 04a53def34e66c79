import { createI18n } from 'vue-i18n'
import enUS from '#locales/en-US/common.json'

/** A text that the chosen language lacks shows in English. */
export const i18n = createI18n({
  legacy: false,
  locale: 'en-US',
  fallbackLocale: 'en-US',
  messages: { 'en-US': enUS },
})
