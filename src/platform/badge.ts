// Shows a number on the application's icon. The docks of Linux desktops support this; elsewhere nothing happens.

import { Variant } from '@jellybrick/dbus-next'
import type { MessageBus } from './system/message-bus.ts'

const DOCKS = {
  path: '/com/canonical/unity/launcherentry/1',
  interface: 'com.canonical.Unity.LauncherEntry',
  member: 'Update',
}

/**
 * Sets the number; 0 removes it. A dock finds the icon by `desktopEntry`, the name of the application's desktop file
 * without its ending.
 */
export const showBadge = (sessionBus: MessageBus, desktopEntry: string, count: number): Promise<void> => {
  const properties = {
    count: new Variant('x', BigInt(count)),
    'count-visible': new Variant('b', count > 0),
  }
  return sessionBus
    .sendSignal(DOCKS, ['sa{sv}', `application://${desktopEntry}.desktop`, properties])
    .catch(() => undefined)
}
