import './styles/all.css'
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { installActivityPing } from './app/activity-ping.ts'
import AppRoot from './app/app-root.vue'
import { initRendererCrashReporter } from './app/crash-reports.ts'
import { installErrorHandlers, installRendererErrorListeners } from './app/error-capture.ts'
import { i18n, initI18n } from './app/i18n.ts'
import { setDefaultBindings } from './app/keymap/bindings.ts'
import { DEFAULT_BINDINGS } from './app/keymap/default-bindings.ts'
import { installShortcutDispatcher } from './app/keymap/dispatcher.ts'
import { bootstrapKeymapPersistence } from './app/keymap/stored-bindings.ts'
import { reportNetwork } from './app/network-reports.ts'
import { installRendererPerf } from './app/perf/long-frames.ts'
import { startRendererSpanFlush } from './app/perf/span-flush.ts'
import { initAppPreferences } from './app/preferences.ts'
import { createAppRouter } from './app/router.ts'
import { createShellIntentBus, SHELL_INTENT_BUS_KEY } from './app/shell-intents.ts'
import { initTheme } from './app/theme.ts'
import { windowKindOf } from './app/window-kind.ts'
import { markWindow } from './app/window-marks.ts'

const showMainWindow = (): void => {
  setDefaultBindings(DEFAULT_BINDINGS)
  bootstrapKeymapPersistence()
  installShortcutDispatcher()
  installActivityPing()
  const app = createApp(AppRoot)
  installErrorHandlers(app)
  app.provide(SHELL_INTENT_BUS_KEY, createShellIntentBus())
  app.use(createPinia()).use(createAppRouter()).use(i18n).mount('#app')
}

markWindow()
initRendererCrashReporter()
installRendererErrorListeners()
installRendererPerf()
startRendererSpanFlush()
reportNetwork()
void initTheme()
void initAppPreferences()
// The first thing that the user sees is in the right language.
await initI18n()
if (windowKindOf(location.search) === 'main') showMainWindow()
