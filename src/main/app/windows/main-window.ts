import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { envProvider } from '#main/foundation/env-provider.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { WindowRuntime } from '#platform/runtime-types.ts'
import type { Displays } from '#platform/system/displays.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { StartValues } from '#shared/bridge/vedovud-bridge.ts'
import { pushEvent } from '../bridge/push-event.ts'
import { readReadyValues } from '../bridge/ready-values.ts'
import { installBootVisibilityGuards } from './boot-guards.ts'
import { buildFolder } from './build-folder.ts'
import { setCloseRule } from './close-rules.ts'
import { installRendererCrashRecovery } from './crash-recovery.ts'
import { type ClosingServices, mainWindowCloseRule } from './main-window-closing.ts'
import { themeSourceOf, windowBackground } from './window-background.ts'
import { attachWindowStateTracker, loadWindowOptions } from './window-bounds.ts'
import { openRequestedWindow } from './window-links.ts'
import { MIN_HEIGHT, MIN_WIDTH } from './window-policies.ts'

export type MainWindowServices = Readonly<{
  runtime: Pick<WindowRuntime, 'openWindow' | 'hasSystemFrame'>
  displays: Pick<Displays, 'isOnScreen' | 'prefersDark'>
  config: Pick<
    UserConfigStore,
    'getWindowBounds' | 'setWindowBounds' | 'getTheme' | 'getAccent' | 'getLocale' | 'getKeybindings'
  >
  /** In the user's browser. */
  openAddress: (address: string) => Promise<void>
  /** Before each load: the page that was there listens no more. */
  pageBegins: () => void
  onFirstShow: (window: PlatformWindow) => void
}> &
  ClosingServices

export const openMainWindow = async (services: MainWindowServices): Promise<PlatformWindow> => {
  const { runtime, displays, config } = services
  const [options, backgroundColor, pageScript] = await Promise.all([
    loadWindowOptions(config.getWindowBounds(), displays),
    windowBackground(services),
    readFile(join(buildFolder, 'bridge/window-bridge.js'), 'utf8'),
  ])
  const window = await runtime.openWindow({
    ...options,
    minimumSize: { width: MIN_WIDTH, height: MIN_HEIGHT },
    page: '/index.html',
    title: envProvider.appName,
    backgroundColor,
    themeSource: themeSourceOf(config),
    pageScript,
    startValues: (): StartValues => {
      services.pageBegins()
      return {
        platform: process.platform,
        hasSystemFrame: runtime.hasSystemFrame,
        theme: config.getTheme(),
        accent: config.getAccent(),
        readyValues: readReadyValues({ config }),
        attachmentPreviewInit: null,
        emailDetailInit: null,
      }
    },
  })
  attachWindowStateTracker(window, config.setWindowBounds)
  setCloseRule(window, mainWindowCloseRule(window, services))
  window.on('maximizeChanged', maximized => pushEvent([window], 'window', 'onMaximizeChanged', maximized))
  window.on('loadFailed', reason =>
    getLogger('main').error(`[MainWindow] The UI did not load reason:${reason}`),
  )
  installBootVisibilityGuards(window, { onShown: () => services.onFirstShow(window) })
  window.on('windowRequested', address => void openRequestedWindow(address, services.openAddress))
  installRendererCrashRecovery(window)
  return window
}
