// Menus that the main process opens. The desktop runtime has no native ones, so the window draws them.

/** The UI's icons that these menus use. */
type WindowMenuIcon =
  | 'close'
  | 'copy'
  | 'cut'
  | 'download'
  | 'edit'
  | 'folderPlus'
  | 'fullScreen'
  | 'info'
  | 'link'
  | 'mailOpen'
  | 'minimize'
  | 'paste'
  | 'pastePlain'
  | 'redo'
  | 'reload'
  | 'selectAll'
  | 'settings'
  | 'signOut'
  | 'spelling'
  | 'trash'
  | 'undo'
  | 'unlink'

export type WindowMenuItem<Action extends string = string> = Readonly<{
  action: Action
  icon: WindowMenuIcon
  i18nKey: string
  /** The user's own words, shown instead of the message. */
  label?: string
  separatorBefore?: boolean
  disabled?: boolean
  /**
   * Title of the menu in a menu bar at the top of the window. Either all items of a `WindowMenu` have one,
   * or none.
   */
  barMenu?: string
}>

export type WindowMenu = Readonly<{
  menuId: number
  items: readonly WindowMenuItem[]
  /** Place in the window's page. When absent, the menu opens at the user's last right click. */
  place?: Readonly<{ x: number; y: number }>
}>

export type FolderMenuRequest = Readonly<{
  kind: 'account' | 'folder'
  canCreate: boolean
  canMarkAllRead: boolean
}>

export type FolderMenuAction = 'create' | 'markAllRead'
