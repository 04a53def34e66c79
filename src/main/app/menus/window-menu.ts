// Lets a window draw a menu, and waits for the user's choice. A window shows one menu at a time.

import type { PlatformWindow } from '#platform/window-types.ts'
import type { WindowMenu, WindowMenuItem } from '#shared/types/menus.ts'
import { pushEvent } from '../bridge/push-event.ts'

/** `run` is called when the user chooses the item. */
export type RunningMenuItem = WindowMenuItem & Readonly<{ run(): unknown }>

type OpenMenu = Readonly<{ menuId: number; close(picked: string | null): void }>

/** After these events, the page that has drawn the menu is gone and will never answer. */
const PAGE_ENDINGS = ['closed', 'crashed', 'loaded'] as const

const openMenus = new WeakMap<PlatformWindow, OpenMenu>()
let lastMenuId = 0

/** Null when the menu was closed or replaced by another one, and at once when it has no items. */
export const popupWindowMenu = async <Action extends string>(
  window: PlatformWindow,
  items: readonly WindowMenuItem<Action>[],
  place?: WindowMenu['place'],
): Promise<Action | null> => {
  if (items.length === 0 || window.isClosed()) return null
  openMenus.get(window)?.close(null)

  const { promise, resolve } = Promise.withResolvers<Action | null>()
  const close = (picked: string | null): void => {
    openMenus.delete(window)
    for (const stop of listeners) stop()
    resolve(items.find(({ action }) => action === picked)?.action ?? null)
  }
  const listeners = PAGE_ENDINGS.map(name => window.on(name, () => close(null)))
  const menuId = ++lastMenuId
  openMenus.set(window, { menuId, close })
  pushEvent([window], 'window', 'onMenuRequested', { menuId, items, ...(place && { place }) })
  return promise
}

/** Resolves when the menu is closed and the chosen item has run. */
export const runWindowMenu = async (
  window: PlatformWindow,
  items: readonly RunningMenuItem[],
  place?: WindowMenu['place'],
): Promise<void> => {
  const shown = items.map(({ run: _, ...item }) => item)
  const picked = await popupWindowMenu(window, shown, place)
  await items.find(({ action }) => action === picked)?.run()
}

/** Joins the groups, with a separator between them. */
export const joinGroups = (...groups: (readonly RunningMenuItem[])[]): readonly RunningMenuItem[] =>
  groups
    .filter(group => group.length > 0)
    .flatMap((group, place) =>
      group.map((entry, index) => ({ ...entry, separatorBefore: place > 0 && index === 0 })),
    )

export const answerWindowMenu = (window: PlatformWindow, menuId: number, picked: string | null): void => {
  const menu = openMenus.get(window)
  if (menu?.menuId === menuId) menu.close(picked)
}
