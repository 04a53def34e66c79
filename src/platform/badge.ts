// The number on the application's icon. The docks of Linux desktops show one; elsewhere nothing comes of it.

import { Variant } from '@jellybrick/dbus-next'
import type { MessageBus } from './system/message-bus.ts'

const DOCKS = {
  path: '/com/canonical/unity/launcherentry/1',
  interface: 'com.canonical.Unity.LauncherEntry',
  member: 'Update',
}

/** A dock finds the icon by the name of the application's desktop file, here without its ending. 0 takes the number away. */
export const showBadge = (sessionBus: MessageBus, desktopEntry: string, count: number): Promise<void> => {
  const properties = {
    count: new Variant('x', BigInt(count)),
    'count-visible': new Variant('b', count > 0),
  }
  return sessionBus
    .sendSignal(DOCKS, ['sa{sv}', `application://${desktopEntry}.desktop`, properties])
    .catch(() => undefined)
}
