/*
 * Plays the tray of a desktop on the given bus: it takes the name under which applications
 * register icons, then reads and operates the registered icon by calls to its owner. Starting
 * finishes only once an icon has registered, so the application must start without waiting for
 * this to return. Every look at the menu fetches it anew.
 */
import { Variant } from '@jellybrick/dbus-next'
import { openMessageBus } from '#platform/system/message-bus.ts'
import { afterUse } from '../after-use.ts'
import { waitFor } from '../wait-for.ts'
import { offerService } from './private-bus.ts'

type Line = readonly [id: number, words: Readonly<{ label?: string; enabled?: boolean; type?: string }>]

const ITEM = { path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' }
const MENU = { path: '/StatusNotifierItem/Menu', interface: 'com.canonical.dbusmenu' }
const HOST = 'org.kde.StatusNotifierWatcher'

/** Provides a desktop's tray with one icon. The test plays the user. */
export const startTrayHost = async (busAddress: string) => {
  const names: string[] = []
  await offerService(busAddress, HOST, {
    RegisterStatusNotifierItem: (name: string) => {
      names.push(name)
      return ['']
    },
  })
  const bus = openMessageBus({ busAddress })
  afterUse(() => bus.close())
  // The first registered name receives all later calls; further registrations are recorded but not
  // used.
  const destination = await waitFor('the icon in the tray', () => names[0])

  const readLines = async (): Promise<readonly Line[]> => {
    // Asks for the root entry 0, with -1 for all levels below it and an empty list for all
    // properties.
    const body = [0, -1, []]
    const answer = await bus.call({ destination, ...MENU, member: 'GetLayout', signature: 'iias', body })
    // Skips the revision and the root's own id and properties. Only the root's direct children are
    // returned.
    const [, [, , lines]] = answer as [number, [number, unknown, Line[]]]
    return lines
  }
  return {
    bus,
    readIcon: () => bus.getProperty({ destination, ...ITEM }, 'IconName'),
    click: () => bus.call({ destination, ...ITEM, member: 'Activate', signature: 'ii', body: [0, 0] }),
    /** Returns the menu as the user sees it. A separator is "—", and disabled items are in brackets. */
    readMenu: async () =>
      (await readLines()).map(([, { label, enabled, type }]) => {
        if (type === 'separator') return '—'
        return enabled ? label : `(${label})`
      }),
    pick: async (wanted: string) => {
      // Compares the bare label, without the brackets of `readMenu`, so a disabled item is also
      // found and clicked.
      const [id] = (await readLines()).find(([, { label }]) => label === wanted) ?? []
      if (id === undefined) throw new Error(`The menu has no "${wanted}"`)
      const event = [id, 'clicked', new Variant('i', 0), 0]
      await bus.call({ destination, ...MENU, member: 'EventGroup', signature: 'a(isvu)', body: [[event]] })
    },
    /** Tells whether the icon is still there. */
    hasIcon: async () =>
      (
        await bus.call({
          destination: 'org.freedesktop.DBus',
          path: '/org/freedesktop/DBus',
          interface: 'org.freedesktop.DBus',
          member: 'NameHasOwner',
          signature: 's',
          body: [destination],
        })
      )[0],
  }
}
