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
  /** Opens an address in the user's browser. */
  openAddress: (address: string) => Promise<void>
}>

type UiWindowOptions = Omit<WindowOptions, 'backgroundColor' | 'themeSource' | 'pageScript' | 'startValues'> &
  Readonly<{
    /**
     * What a window other than the main one shows. Not passed as an argument, because other users of the machine could
     * read that.
     */
    start?: Partial<Pick<StartValues, 'attachmentPreviewInit' | 'emailDetailInit'>>
    background?: Promise<string> | undefined
    /** Called before each load, because the previous page no longer listens. */
    pageBegins?: () => void
  }>

/** Opens a window that shows the UI. The page reads from its address what to show. */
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
