/*
 * Connects the application menu and the tray to the windows, the updates and the actions of the
 * inbox. Both menus end the application through the same `quit`, which asks the windows first. The
 * tray object exists from the beginning, but is initialised only by the step in `startTray` and
 * destroyed by the one in `quit`. Its menu is refreshed when the main window is minimised or
 * restored, the language changes or an update reports a new status.
 */
import { getLogger } from '#main/foundation/logger.ts'
import { onLocaleChange } from '#main/foundation/translations.ts'
import type { MenuServices } from '../bridge/desktop/window-handlers.ts'
import { buildTemplate } from '../menus/application-menu.ts'
import { TrayService } from '../menus/tray.ts'
import { runWindowMenu } from '../menus/window-menu.ts'
import type { Core } from './core.ts'
import type { LinkServices } from './links.ts'
import type { UpdateServices } from './updates.ts'

const log = getLogger('main')

/** Creates the menus that belong to no screen: the application's own, and the one in the tray. */
export const createMenus = (
  core: Core,
  { inboxActions }: LinkServices,
  { updateService }: UpdateServices,
) => {
  const { appWindows, environment, launch, lifecycle, sessionBus, shell } = core
  const quit = async () => {
    // If the windows do not agree to end, nothing happens and the application goes on.
    if (await appWindows.mayEnd()) await lifecycle.quit()
  }
  const applicationMenu = {
    applicationName: environment.appName,
    isPackaged: launch.facts.isPackaged,
    homePage: () => environment.getURL('/'),
    shell,
    windows: () => appWindows.all(),
    quit,
  }

  const tray = new TrayService({
    applicationName: environment.appName,
    applicationVersion: environment.appVersion,
    sessionBus,
    displays: appWindows.displays,
  })
  // These three listeners are registered before `startTray` runs, so `updateMenu` can be called on
  // a tray that is not initialised yet.
  appWindows.events.on('mainOpened', window => window.on('minimizeChanged', () => tray.updateMenu()))
  onLocaleChange(() => tray.updateMenu())
  updateService.onStatus(() => tray.updateMenu())

  const startTray = () =>
    tray.initialize({
      getMainWindow: () => appWindows.main(),
      showWindow: () => appWindows.showMain(),
      hideWindow: () => void appWindows.main()?.hide(),
      openSettings() {
        // The main window is shown first, since the settings open inside it.
        appWindows.showMain()
        inboxActions.dispatch({ kind: 'openSettings' })
      },
      updates: {
        getStatus: () => updateService.getStatus(),
        install: () => void updateService.installUpdate(),
      },
      quit: () => void quit(),
    })

  return {
    services: {
      openApplicationMenu(window) {
        // The template is built anew at each opening, for the window that asked. The call returns
        // at once, and a failing item is only logged.
        runWindowMenu(window, buildTemplate(window, applicationMenu)).catch((error: unknown) =>
          log.warn('[ApplicationMenu] The item did not do its work', error),
        )
      },
    } satisfies MenuServices,
    startTray: [{ name: 'tray', run: startTray }],
    quit: [{ name: 'tray', run: () => tray.destroy() }],
  }
}
