import { Variant } from '@jellybrick/dbus-next'
import type { BusObject } from '../system/bus-object.ts'

export type TrayMenuItem = Readonly<{
  label: string
  isDisabled?: boolean
  separatorBefore?: boolean
  run(): unknown
}>

type Line = readonly [id: number, properties: Readonly<Record<string, Variant>>]
type MenuEvent = readonly [id: number, name: string, data: unknown, time: number]

export const TRAY_MENU = { path: '/StatusNotifierItem/Menu', interface: 'com.canonical.dbusmenu' }
export const ROOT = 0

/**
 * Creates the object through which the desktop reads the menu that it draws beside the icon. Every change needs a new
 * revision.
 */
export const createTrayMenu = (
  readItems: () => readonly TrayMenuItem[],
  revision: () => number,
): BusObject => {
  const runClickedItem = ([id, name]: MenuEvent): void => {
    if (name === 'clicked')
      readItems()
        .find((_, index) => idOf(index) === id)
        ?.run()
  }
  return {
    ...TRAY_MENU,
    properties: { Version: () => ['u', 3], Status: () => ['s', 'normal'] },
    methods: {
      GetLayout(parentId: number) {
        const lines = describeLines(readItems())
        const layout =
          parentId === ROOT
            ? [ROOT, { 'children-display': new Variant('s', 'submenu') }, lines.map(nest)]
            : [parentId, lines.find(([id]) => id === parentId)?.[1] ?? {}, []]
        return ['u(ia{sv}av)', revision(), layout]
      },
      /** An empty list of ids stands for all items. */
      GetGroupProperties(ids: readonly number[]) {
        const lines = describeLines(readItems())
        return ['a(ia{sv})', ids.length > 0 ? lines.filter(([id]) => ids.includes(id)) : lines]
      },
      Event(...event: MenuEvent) {
        runClickedItem(event)
        return undefined
      },
      /** Returns the ids that it does not know. */
      EventGroup(events: readonly MenuEvent[]) {
        events.forEach(runClickedItem)
        return ['ai', []]
      },
      /** Makes the desktop read the menu again, which it would otherwise draw from memory. */
      AboutToShow: () => ['b', true],
      AboutToShowGroup: (ids: readonly number[]) => ['aiai', ids, []],
    },
  }
}

/**
 * Returns the id of an item. It stays the same when the label changes, so that a click in an open menu finds the item.
 */
const idOf = (index: number): number => 2 * index + 1

const describeLines = (items: readonly TrayMenuItem[]): readonly Line[] =>
  items.flatMap(({ label, isDisabled = false, separatorBefore }, index) => {
    const separator: Line = [idOf(index) - 1, { type: new Variant('s', 'separator') }]
    // A single underscore would mark the next letter as a shortcut.
    const words = new Variant('s', label.replaceAll('_', '__'))
    const item: Line = [idOf(index), { label: words, enabled: new Variant('b', !isDisabled) }]
    return separatorBefore ? [separator, item] : [item]
  })

const nest = (line: Line): Variant => new Variant('(ia{sv}av)', [...line, []])
