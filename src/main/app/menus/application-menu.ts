// Builds the application's own menu. The desktop runtime has no menu bar: a window draws the menu when its user opens
// it. Commands that only the system can carry out, such as hiding other applications, are missing.

import { t } from '#main/foundation/translations.ts'
import type { Shell } from '#platform/system/shell.ts'
import type { EditingCommand, PlatformWindow } from '#platform/window-types.ts'
import { pushEvent } from '../bridge/push-event.ts'
import { requestClose } from '../windows/close-rules.ts'
import { joinGroups, type RunningMenuItem } from './window-menu.ts'

/**
 * `homePage` and `windows` are functions because they are asked when an item is picked, not when
 * the menu is built.
 */
export type ApplicationMenuServices = Readonly<{
  applicationName: string
  isPackaged: boolean
  homePage(): string
  shell: Pick<Shell, 'openAddress'>
  windows(): readonly PlatformWindow[]
  quit(): unknown
  platform?: NodeJS.Platform
}>

/** Builds the menu for a window, in the current language. */
export const buildTemplate = (
  window: PlatformWindow,
  services: ApplicationMenuServices,
): readonly RunningMenuItem[] => {
  const { applicationName: name, isPackaged, platform = process.platform } = services
  const isMac = platform === 'darwin'
  const edit = (command: EditingCommand, icon: RunningMenuItem['icon']) =>
    item(command, icon, () => window.edit(command))
  // Fills the application's name into the text. Other items carry only their key.
  const named = (entry: RunningMenuItem) => ({ ...entry, label: t(entry.i18nKey, { name }) })

  // Goes to all windows that the services name, not just to the one that shows the menu.
  const openSettings = () => pushEvent(services.windows(), 'inbox', 'onAction', { kind: 'openSettings' })
  const openHomePage = () => services.shell.openAddress(services.homePage())
  // The text has a shorter key than the action, so the derived `main.menu.pasteAndMatchStyle` is
  // replaced.
  const pastePlain = { ...edit('pasteAndMatchStyle', 'pastePlain'), i18nKey: 'main.menu.pasteAndMatch' }
  const clipboardItems = [edit('cut', 'cut'), edit('copy', 'copy'), edit('paste', 'paste')]
  const [erase, selectAll] = [edit('delete', 'trash'), edit('selectAll', 'selectAll')]

  const applicationMenu = [
    [item('preferences', 'settings', openSettings)],
    [named(item('quit', 'signOut', services.quit))],
  ]
  // Each inner list is a group, and `joinGroups` separates the groups. On a Mac, select all stays
  // with the clipboard commands; elsewhere it forms a group of its own.
  const editMenu = [
    [edit('undo', 'undo'), edit('redo', 'redo')],
    ...(isMac
      ? [[...clipboardItems, pastePlain, erase, selectAll]]
      : [[...clipboardItems, erase], [selectAll]]),
  ]
  const viewMenu = [
    [item('reload', 'reload', () => window.reload())],
    [item('toggleFullScreen', 'fullScreen', () => window.toggleFullScreen())],
  ]
  // Close goes through `requestClose`, while minimize calls the window directly.
  const windowMenu = [
    [
      item('minimize', 'minimize', () => window.minimize()),
      item('close', 'close', () => requestClose(window)),
    ],
  ]
  const helpMenu = [[named(item('about', 'info', openHomePage))]]
  // A packaged build has four menus on a Mac and three elsewhere. A run from source adds View.
  return [
    ...(isMac ? inMenu(name, applicationMenu) : []),
    ...inMenu(t('main.menu.edit'), editMenu),
    ...(isPackaged ? [] : inMenu(t('main.menu.view'), viewMenu)),
    ...inMenu(t('main.menu.window'), windowMenu),
    ...inMenu(t('main.menu.help'), helpMenu),
  ]
}

/**
 * The items stay one flat list. The title on each item tells which menu it belongs to.
 */
const inMenu = (barMenu: string, groups: readonly (readonly RunningMenuItem[])[]) =>
  joinGroups(...groups).map(entry => ({ ...entry, barMenu }))

/**
 * The action also names the text: `reload` leads to `main.menu.reload`.
 */
const item = (action: string, icon: RunningMenuItem['icon'], run: () => unknown): RunningMenuItem => ({
  action,
  icon,
  i18nKey: `main.menu.${action}`,
  run,
})
