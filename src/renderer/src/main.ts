/*
 * Starts a renderer window. The search part of the URL decides which kind it is, and its entry in
 * WINDOWS works in two steps: calling it begins the loading, and the function that it returns
 * mounts the Vue app. Between the two, the services of the whole window are installed, and
 * mounting waits for the translations. The main and e-mail detail windows also get a Pinia store
 * and the ports between features; the attachment preview goes without both.
 */
import './styles/all.css'
import { createPinia } from 'pinia'
import { type App, type Component, createApp, defineAsyncComponent, watch } from 'vue'
import { createQorcalAgentPort } from './agent/calendar-port.ts'
import { createMailTodoPort } from './agent/mail-todo-port.ts'
import AppRoot from './app/app-root.vue'
import { createAppRouter, preloadInbox } from './app/router.ts'
import SideWindow from './app/side-window.vue'
import { createCalendarEntryPort } from './calendar/entry-port.ts'
import { installActivityPing } from './core/activity-ping.ts'
import { expireFrameActivation } from './core/frame-activation.ts'
import { copyInLightTheme } from './core/html/copied-colors.ts'
import { followComputerZone, i18n, initI18n, isRTL } from './core/i18n/i18n.ts'
import { setDefaultBindings } from './core/keymap/bindings.ts'
import { DEFAULT_BINDINGS, RIGHT_TO_LEFT_BINDINGS } from './core/keymap/default-bindings.ts'
import { installShortcutDispatcher } from './core/keymap/dispatcher.ts'
import { bootstrapKeymapPersistence } from './core/keymap/stored-bindings.ts'
import { loadPart } from './core/load-part.ts'
import { reportNetworkStatus } from './core/network-reports.ts'
import { installRendererPerf } from './core/perf/long-frames.ts'
import { startRendererSpanFlush } from './core/perf/span-flush.ts'
import { QORCAL_AGENT_PORT_KEY } from './core/ports/calendar-agent-port.ts'
import { CALENDAR_ENTRY_PORT_KEY } from './core/ports/calendar-entry-port.ts'
import {
  ATTACHMENT_PREVIEW_COMPONENT_KEY,
  DESCRIPTION_EDITOR_COMPONENT_KEY,
} from './core/ports/provided-components.ts'
import { MAIL_TODO_PORT_KEY } from './core/ports/reader-ports.ts'
import { createShellIntentBus, SHELL_INTENT_BUS_KEY } from './core/ports/shell-intents.ts'
import { initAppPreferences } from './core/preferences/preferences.ts'
import { initTheme } from './core/preferences/theme.ts'
import { initRendererCrashReporter } from './core/reporting/crash-reports.ts'
import { installErrorHandlers, installRendererErrorListeners } from './core/reporting/error-capture.ts'
import { returnFocusToEnabled } from './core/returned-focus.ts'
import { type WindowKind, windowKindOf } from './core/window-kind.ts'
import { markWindow } from './core/window-marks.ts'
import { askFirstReads } from './mail/first-reads.ts'

/**
 * Imported when it is first rendered, so opening a window does not wait for it. Provided under a
 * key, it can be shown by a feature that does not import from the mail folder.
 */
const AttachmentPreview = defineAsyncComponent(() => import('./mail/attachment-preview.vue'))
const DescriptionEditor = defineAsyncComponent(() => import('./compose/signature-editor.vue'))

const createWindowApp = (root: Component, props: Record<string, unknown> = {}): App => {
  const app = createApp(root, props)
  // Comes before the plugins and the mounting, so that errors from the first render already meet
  // the handlers.
  installErrorHandlers(app)
  return app.use(i18n)
}

/** For a window in which mail, calendar and assistant reach each other. */
const connectFeatures = (app: App): App => {
  // The ports are created outside any component and before `use(pinia)`, so they are handed the
  // instance directly. It must be the one that the app uses, or the ports would work on other
  // stores than the screens.
  const pinia = createPinia()
  return app
    .provide(SHELL_INTENT_BUS_KEY, createShellIntentBus())
    .provide(ATTACHMENT_PREVIEW_COMPONENT_KEY, AttachmentPreview)
    .provide(DESCRIPTION_EDITOR_COMPONENT_KEY, DescriptionEditor)
    .provide(CALENDAR_ENTRY_PORT_KEY, createCalendarEntryPort(pinia))
    .provide(QORCAL_AGENT_PORT_KEY, createQorcalAgentPort(pinia))
    .provide(MAIL_TODO_PORT_KEY, createMailTodoPort(pinia))
    .use(pinia)
}

const openMainWindow = () => {
  // These two requests start at once, while the translations still load. Everything that needs the
  // language or the app waits in the returned function.
  preloadInbox()
  void askFirstReads()
  return () => {
    // Both sets are constants, so the watcher fires only when the direction of the text changes,
    // not for each change of language. `immediate` puts the defaults in place before the stored
    // bindings and the dispatcher start.
    const bindings = () => (isRTL() ? RIGHT_TO_LEFT_BINDINGS : DEFAULT_BINDINGS)
    watch(bindings, setDefaultBindings, { immediate: true })
    bootstrapKeymapPersistence()
    installShortcutDispatcher()
    installActivityPing()
    connectFeatures(createWindowApp(AppRoot)).use(createAppRouter()).mount('#app')
  }
}

/**
 * Takes a promise that is already running, so the time until the mounting is used for loading.
 * Without `prepare` the app gets neither Pinia nor ports.
 */
const openSideWindow =
  (loading: Promise<{ default: Component }>, prepare = (app: App) => app) =>
  async () => {
    const { default: screen } = await loading
    prepare(createWindowApp(SideWindow, { screen })).mount('#app')
  }

/**
 * The Record type demands an entry for every WindowKind. Each entry is a function, so only the
 * screen of the chosen window is loaded.
 */
const WINDOWS: Readonly<Record<WindowKind, () => () => void | Promise<void>>> = {
  main: openMainWindow,
  emailDetail: () =>
    openSideWindow(
      loadPart(() => import('./mail/email-detail-window.vue')),
      connectFeatures,
    ),
  attachmentPreview: () => openSideWindow(loadPart(() => import('./mail/attachment-preview-app.vue'))),
}

// Its screen loads while the rest starts.
const showWindow = WINDOWS[windowKindOf(location.search)]()
// From here to the end everything runs before the app is mounted, because even translations that
// are ready at once call showWindow in a later microtask.
markWindow()
initRendererCrashReporter()
installRendererErrorListeners()
installRendererPerf()
startRendererSpanFlush()
reportNetworkStatus()
followComputerZone()
expireFrameActivation()
returnFocusToEnabled()
// The theme and the preferences are started but do not hold back the mounting.
void initTheme()
copyInLightTheme(document)
void initAppPreferences()
// The first thing that the user sees is in the right language. Not awaited: the scripts of the screens import from this
// one, and would wait for its end.
void initI18n().then(showWindow)
