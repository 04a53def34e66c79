// Menus of the main process. The desktop runtime has no native ones, so the window draws them.

/** Those of the UI's icons that these menus use. */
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
  /** Words of the user, which stand there instead of the message. */
  label?: string
  separatorBefore?: boolean
  disabled?: boolean
  /** The title of its menu in a bar at the window's top. All items of a `WindowMenu` have one, or none. */
  barMenu?: string
}>

export type WindowMenu = Readonly<{
  menuId: number
  items: readonly WindowMenuItem[]
  /** In the window's page. Left out, where the user has last clicked with the right button. */
  place?: Readonly<{ x: number; y: number }>
}>

export type FolderMenuRequest = Readonly<{
  kind: 'account' | 'folder'
  canCreate: boolean
  canMarkAllRead: boolean
}>

export type FolderMenuAction = 'create' | 'markAllRead'
