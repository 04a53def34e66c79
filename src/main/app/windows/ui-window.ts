import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { WindowRuntime } from '#platform/runtime-types.ts'
import type { Displays } from '#platform/system/displays.ts'
import type { PlatformWindow, WindowOptions } from '#platform/window-types.ts'
import type { StartValues } from '#shared/bridge/vedovud-bridge.ts'
import { readReadyValues } from '../bridge/ready-values.ts'
import { buildFolder } from './build-folder.ts'
import { installRendererCrashRecovery } from './crash-recovery.ts'
import { themeSourceOf, windowBackground } from './window-background.ts'
import { openRequestedWindow } from './window-links.ts'

export type UiWindowServices = Readonly<{
  runtime: Pick<WindowRuntime, 'openWindow' | 'hasSystemFrame'>
  displays: Pick<Displays, 'prefersDark'>
  config: Pick<UserConfigStore, 'getTheme' | 'getAccent' | 'getLocale' | 'getKeybindings'>
  /** In the user's browser. */
  openAddress: (address: string) => Promise<void>
}>

type UiWindowOptions = Omit<WindowOptions, 'backgroundColor' | 'themeSource' | 'pageScript' | 'startValues'> &
  Readonly<{
    /** What it shows, unless it is the main window. Other users of the machine could read it in an argument. */
    start?: Partial<Pick<StartValues, 'attachmentPreviewInit' | 'emailDetailInit'>>
    background?: Promise<string> | undefined
    /** Before each load: the page that was there listens no more. */
    pageBegins?: () => void
  }>

/** A window that shows the UI. What it shows of that, its page reads from the address. */
export const openUiWindow = async (
  { runtime, displays, config, openAddress }: UiWindowServices,
  { start, background, pageBegins, ...options }: UiWindowOptions,
): Promise<PlatformWindow> => {
  const [backgroundColor, pageScript] = await Promise.all([
    background ?? windowBackground({ config, displays }),
    readFile(join(buildFolder, 'bridge/window-bridge.js'), 'utf8'),
  ])
  const window = await runtime.openWindow({
    ...options,
    backgroundColor,
    themeSource: themeSourceOf(config),
    pageScript,
    startValues: (): StartValues => {
      pageBegins?.()
      return {
        platform: process.platform,
        hasSystemFrame: runtime.hasSystemFrame,
        theme: config.getTheme(),
        accent: config.getAccent(),
        readyValues: readReadyValues({ config }),
        attachmentPreviewInit: null,
        emailDetailInit: null,
        ...start,
      }
    },
  })
  window.on('windowRequested', address => void openRequestedWindow(address, openAddress))
  installRendererCrashRecovery(window)
  return window
}
