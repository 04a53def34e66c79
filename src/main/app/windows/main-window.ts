/*
 * Opens the main window at its stored bounds and, once that has resolved, connects it to the rest
 * of the application: bounds are stored and kept within the screens, the close rule is set, and
 * window events go to the page or the log. One services object supplies all the steps, so its type
 * joins the needs of the UI window and of the close rule with its own. If the window can't be
 * opened, the promise rejects and none of the later steps run.
 */
import { envProvider } from '#main/foundation/env-provider.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { Displays } from '#platform/system/displays.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { pushEvent } from '../bridge/push-event.ts'
import { installBootVisibilityGuards } from './boot-guards.ts'
import { setCloseRule } from './close-rules.ts'
import { type ClosingServices, mainWindowCloseRule } from './main-window-closing.ts'
import { openUiWindow, type UiWindowServices } from './ui-window.ts'
import { attachWindowStateTracker, keepWithinScreens, loadWindowOptions } from './window-bounds.ts'

export type MainWindowServices = Readonly<{
  displays: Pick<Displays, 'isOnScreen' | 'readWorkAreas'>
  config: Pick<UserConfigStore, 'getWindowBounds' | 'setWindowBounds'>
  /** The background colour, if it is already known or requested. */
  background?: Promise<string> | undefined
  /** Called before each load, because the previous page no longer listens. */
  pageBegins: () => void
  onFirstShow: (window: PlatformWindow) => void
}> &
  UiWindowServices &
  ClosingServices

export const openMainWindow = async (services: MainWindowServices): Promise<PlatformWindow> => {
  const { displays, config, background, pageBegins } = services
  const window = await openUiWindow(services, {
    ...(await loadWindowOptions(config.getWindowBounds(), displays)),
    background,
    page: '/index.html',
    title: envProvider.appName,
    pageBegins,
  })
  // The setter is handed over without its object, so it must work without "this".
  attachWindowStateTracker(window, config.setWindowBounds)
  keepWithinScreens(window, displays)
  // Unless the application is ending, this rule only hides the window on Windows and macOS, so
  // what is attached here stays in use after such a close.
  setCloseRule(window, mainWindowCloseRule(window, services))
  window.on('maximizeChanged', maximized => pushEvent([window], 'window', 'onMaximizeChanged', maximized))
  window.on('loadFailed', reason => getLogger('main').error('[MainWindow] The UI did not load', { reason }))
  installBootVisibilityGuards(window, { onShown: () => services.onFirstShow(window) })
  return window
}
