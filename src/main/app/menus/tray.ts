// Shows the icon in the tray, with a menu that shows and hides the main window. Some desktops have no tray.

import { join } from 'node:path'
import { getLogger } from '#main/foundation/logger.ts'
import { t } from '#main/foundation/translations.ts'
import type { Displays } from '#platform/system/displays.ts'
import type { MessageBus } from '#platform/system/message-bus.ts'
import { openTray, type Tray } from '#platform/tray/tray.ts'
import type { TrayMenuItem } from '#platform/tray/tray-menu.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { UpdateStatus } from '#shared/types/update-status.ts'

/**
 * The menu passes some of these functions on by themselves, so they must work without `this`.
 */
export type TrayHandlers = Readonly<{
  getMainWindow(): PlatformWindow | undefined
  showWindow(): void
  hideWindow(): void
  openSettings(): void
  updates: Readonly<{
    getStatus(): Pick<UpdateStatus, 'available' | 'version' | 'downloaded'>
    install(): void
  }>
  quit(): void
}>

export type TrayNeeds = Readonly<{
  applicationName: string
  applicationVersion: string
  sessionBus: MessageBus
  displays: Pick<Displays, 'prefersDark' | 'watchPrefersDark'>
}>

/**
 * Four levels up from this folder is the root of the project, so the path must change if the file
 * moves.
 */
const ICONS = join(import.meta.dirname, '../../../../resources/icons')

const log = getLogger('main')

/**
 * Serves for one tray. After destroy the signal stays aborted, so a later initialize opens
 * nothing.
 */
export class TrayService {
  readonly #needs: TrayNeeds
  /**
   * Stops an initialize that is still waiting, and is also handed to the theme watcher.
   */
  readonly #ended = new AbortController()
  #tray: Tray | undefined

  constructor(needs: TrayNeeds) {
    this.#needs = needs
  }

  /**
   * Never rejects: a desktop without a tray leaves a log entry, and the application goes on.
   */
  async initialize(handlers: TrayHandlers): Promise<void> {
    const { applicationName, applicationVersion, displays, sessionBus } = this.#needs
    const { signal } = this.#ended
    try {
      const options = {
        id: applicationName,
        title: applicationName,
        icon: iconFile(await displays.prefersDark()),
        // A function instead of a finished list, so that each reading sees the window and the
        // update as they are then.
        readMenu: () => buildTrayMenu(handlers, applicationVersion),
        activated: () => handlers.showWindow(),
      }
      // destroy may have run while the theme was being read. Without this check, the icon would
      // open with nothing left to close it.
      if (signal.aborted) return
      const tray = openTray(options, { sessionBus, log })
      // Stored before the next wait, so that destroy can close the icon even while the watcher is
      // still being set up.
      this.#tray = tray
      await displays.watchPrefersDark(prefersDark => tray.setIcon(iconFile(prefersDark)), signal)
      log.info('[Tray] Initialized')
    } catch (error) {
      log.error('[Tray] Failed to initialize', error)
    }
  }

  /** Called when the language, the state of an update or the visibility of the main window has changed. */
  updateMenu(): void {
    this.#tray?.updateMenu()
  }

  /**
   * Can be called before, during or after initialize, and a second call does nothing.
   */
  destroy(): void {
    this.#ended.abort()
    this.#tray?.close()
    this.#tray = undefined
  }
}

const buildTrayMenu = (handlers: TrayHandlers, current: string): readonly TrayMenuItem[] => {
  const window = handlers.getMainWindow()
  // A missing, closed or minimized window counts as hidden, and the menu then offers to show it.
  const isVisible = window !== undefined && !window.isClosed() && !window.isMinimized()
  // The menu keeps these values from the moment it is built. Version 2.0.0 that is available but
  // not downloaded is named in the label, yet the item stays disabled.
  const { available, version, downloaded } = handlers.updates.getStatus()
  return [
    isVisible
      ? { label: t('tray.hide'), run: handlers.hideWindow }
      : { label: t('tray.show'), run: handlers.showWindow },
    { label: t('tray.openSettings'), run: handlers.openSettings },
    {
      label:
        available && version
          ? t('tray.versionUpdate', { current, version })
          : t('tray.version', { version: current }),
      isDisabled: !downloaded,
      separatorBefore: true,
      // Checks the download again, so a click that arrives for the disabled item installs nothing.
      run: () => downloaded && handlers.updates.install(),
    },
    { label: t('tray.quit'), separatorBefore: true, run: handlers.quit },
  ]
}

const iconFile = (prefersDark: boolean): string =>
  join(ICONS, prefersDark ? 'trayIconDark.png' : 'trayIconLight.png')
