import '#renderer/styles/all.css'
import { createPinia, disposePinia } from 'pinia'
import { onTestFinished } from 'vitest'
import { type Component, createApp, type Plugin } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'

/** Shows a component alone in the page, with texts and stores, until the test ends. */
export const showComponent = (
  component: Component,
  props: Record<string, unknown> = {},
  ...plugins: readonly Plugin[]
): void => {
  const place = document.body.appendChild(document.createElement('div'))
  const pinia = createPinia()
  const app = createApp(component, props).use(pinia).use(i18n)
  for (const plugin of plugins) app.use(plugin)
  app.mount(place)
  onTestFinished(() => {
    app.unmount()
    disposePinia(pinia)
    place.remove()
  })
}
