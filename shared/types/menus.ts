// Menus of the main process. The desktop runtime has no native ones, so the window draws them.

export type WindowMenuItem<Action extends string = string> = Readonly<{
  action: Action
  /** One of the UI's icons. */
  icon: 'folderPlus' | 'mailOpen'
  i18nKey: string
  separatorBefore?: boolean
}>

export type WindowMenu = Readonly<{ menuId: number; items: readonly WindowMenuItem[] }>

export type FolderMenuRequest = Readonly<{
  kind: 'account' | 'folder'
  canCreate: boolean
  canMarkAllRead: boolean
}>

export type FolderMenuAction = 'create' | 'markAllRead'
