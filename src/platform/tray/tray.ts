// Shows an icon with a menu in the tray of a Linux desktop. Without a tray the icon waits for one: a panel may start
// after the application, or start again.

import { basename, dirname } from 'node:path'
import type { Log } from '#shared/types/log.ts'
import type { BusValues } from '../system/bus-object.ts'
import type { BusSignal, MessageBus } from '../system/message-bus.ts'
import { createStatusItem, STATUS_ITEM } from './status-item.ts'
import { createTrayMenu, ROOT, TRAY_MENU, type TrayMenuItem } from './tray-menu.ts'

export type TrayOptions = Readonly<{
  /** The id that distinguishes the application's icon from others. */
  id: string
  title: string
  /** The path of a PNG file. */
  icon: string
  /** Called whenever the menu opens, and again for the item that is picked. */
  readMenu(): readonly TrayMenuItem[]
  /** Called at a click on the icon. A double click counts as two. */
  activated(): void
}>

export type Tray = Readonly<{
  setIcon(file: string): void
  /** Has to be called after each change of the menu, which the desktop may have open. */
  updateMenu(): void
  close(): void
}>

const THE_BUS = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}
const HOST = 'org.kde.StatusNotifierWatcher'

export const openTray = (
  { id, title, icon, readMenu, activated }: TrayOptions,
  { sessionBus, log }: Readonly<{ sessionBus: MessageBus; log: Log }>,
): Tray => {
  const closed = new AbortController()
  // The tray removes an icon when its bus name is gone, so the icon gets a name of its own.
  const name = `org.kde.StatusNotifierItem-${process.pid}-1`
  let iconFile = icon
  let menuRevision = 1
  const item = createStatusItem({
    id,
    title,
    iconFolder: dirname(icon),
    iconName: () => basename(iconFile, '.png'),
    menuPath: TRAY_MENU.path,
    activated,
  })
  const menu = createTrayMenu(readMenu, () => menuRevision)
  /** Sends a signal without waiting: without a bus there is no icon that could change. */
  const sendSignal = (signal: Required<BusSignal>, values?: BusValues): void => {
    sessionBus.sendSignal(signal, values).catch(() => undefined)
  }

  const register = async (): Promise<void> => {
    const host = { destination: HOST, path: '/StatusNotifierWatcher', interface: HOST }
    const body = [name]
    await sessionBus.call({ ...host, member: 'RegisterStatusNotifierItem', signature: 's', body })
    log.info('[Tray] The icon is in the tray')
  }
  const reportFailure = (error: unknown) => log.info('[Tray] The desktop has no tray', { reason: error })

  const addIcon = async (): Promise<void> => {
    await sessionBus.offer(item, closed.signal)
    await sessionBus.offer(menu, closed.signal)
    if (closed.signal.aborted) return
    await sessionBus.call({ ...THE_BUS, member: 'RequestName', signature: 'su', body: [name, 0] })
    const ownerChange = { interface: THE_BUS.interface, member: 'NameOwnerChanged' }
    const handleHostChange = (changed: unknown, _before: unknown, owner: unknown) => {
      if (changed === HOST && owner !== '') register().catch(reportFailure)
    }
    await sessionBus.onSignal(ownerChange, handleHostChange, closed.signal)
    await register()
  }
  addIcon().catch(reportFailure)

  return {
    setIcon(file) {
      iconFile = file
      sendSignal({ ...STATUS_ITEM, member: 'NewIcon' })
    },
    updateMenu() {
      menuRevision += 1
      sendSignal({ ...TRAY_MENU, member: 'LayoutUpdated' }, ['ui', menuRevision, ROOT])
    },
    close() {
      closed.abort()
      // Without a bus the name is gone anyway.
      sessionBus
        .call({ ...THE_BUS, member: 'ReleaseName', signature: 's', body: [name] })
        .catch(() => undefined)
    },
  }
}
