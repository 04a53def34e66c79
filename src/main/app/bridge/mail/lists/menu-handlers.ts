/*
 * Opens the folder menu in the window that asks for it, treating an unknown kind as a folder and
 * each permission as absent unless it is exactly true.
 */
import { popupFolderContextMenu } from '#main/app/menus/folder-menu.ts'
import type { HandlersOf } from '../../registrar.ts'

export const menuHandlers = {
  popupFolderMenu: (window, request) =>
    popupFolderContextMenu(window, {
      kind: request?.kind === 'account' ? 'account' : 'folder',
      canCreate: request?.canCreate === true,
      canMarkAllRead: request?.canMarkAllRead === true,
    }),
} satisfies Partial<HandlersOf<'mail'>>
