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

/** What the desktop asks about the menu that it draws beside the icon. Every change needs a new revision. */
export const createTrayMenu = (
  readItems: () => readonly TrayMenuItem[],
  revision: () => number,
): BusObject => {
  const runPicked = ([id, name]: MenuEvent): void => {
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
      /** No ids stand for all. */
      GetGroupProperties(ids: readonly number[]) {
        const lines = describeLines(readItems())
        return ['a(ia{sv})', ids.length > 0 ? lines.filter(([id]) => ids.includes(id)) : lines]
      },
      Event(...event: MenuEvent) {
        runPicked(event)
        return undefined
      },
      /** Answers the ids that it does not know. */
      EventGroup(events: readonly MenuEvent[]) {
        events.forEach(runPicked)
        return ['ai', []]
      },
      /** Whether the desktop has to read the menu again, which it draws from memory otherwise. */
      AboutToShow: () => ['b', true],
      AboutToShowGroup: (ids: readonly number[]) => ['aiai', ids, []],
    },
  }
}

/** An item keeps its id while its words change, so that a click in an open menu finds it. */
const idOf = (index: number): number => 2 * index + 1

const describeLines = (items: readonly TrayMenuItem[]): readonly Line[] =>
  items.flatMap(({ label, isDisabled = false, separatorBefore }, index) => {
    const separator: Line = [idOf(index) - 1, { type: new Variant('s', 'separator') }]
    // A single line below would mark the letter after it as a shortcut.
    const words = new Variant('s', label.replaceAll('_', '__'))
    const item: Line = [idOf(index), { label: words, enabled: new Variant('b', !isDisabled) }]
    return separatorBefore ? [separator, item] : [item]
  })

const nest = (line: Line): Variant => new Variant('(ia{sv}av)', [...line, []])
