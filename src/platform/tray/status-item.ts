import type { BusObject } from '../system/bus-object.ts'

export type StatusItemDetails = Readonly<{
  id: string
  title: string
  iconFolder: string
  /** The name of the file in that folder, without its ending. */
  iconName(): string
  menuPath: string
  activated(): void
}>

export const STATUS_ITEM = { path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' }

/** Creates the object through which the desktop reads the icon in the tray. */
export const createStatusItem = (details: StatusItemDetails): BusObject => ({
  ...STATUS_ITEM,
  properties: {
    Category: () => ['s', 'Communications'],
    Id: () => ['s', details.id],
    Title: () => ['s', details.title],
    Status: () => ['s', 'Active'],
    IconName: () => ['s', details.iconName()],
    IconThemePath: () => ['s', details.iconFolder],
    ToolTip: () => ['(sa(iiay)ss)', ['', [], details.title, '']],
    // We handle a click; only the other button opens the menu.
    ItemIsMenu: () => ['b', false],
    Menu: () => ['o', details.menuPath],
  },
  methods: {
    Activate() {
      details.activated()
      return undefined
    },
  },
})
