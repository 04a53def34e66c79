// Builds the context menu of a folder in the sidebar.

import type { PlatformWindow } from '#platform/window-types.ts'
import type { FolderMenuAction, FolderMenuRequest, WindowMenuItem } from '#shared/types/menus.ts'
import { popupWindowMenu } from './window-menu.ts'

type Item = WindowMenuItem<FolderMenuAction>

export const popupFolderContextMenu = (
  window: PlatformWindow,
  request: FolderMenuRequest,
): Promise<FolderMenuAction | null> => popupWindowMenu(window, buildFolderContextMenuTemplate(request))

export const buildFolderContextMenuTemplate = ({
  kind,
  canCreate,
  canMarkAllRead,
}: FolderMenuRequest): readonly Item[] => {
  // Both kinds give the same action, so the caller must know from its own request where the folder
  // goes.
  const create: Item = {
    action: 'create',
    icon: 'folderPlus',
    i18nKey: kind === 'account' ? 'main.contextMenu.newFolder' : 'main.contextMenu.newSubfolder',
  }
  // The separator follows canCreate, so that a menu with this item alone does not begin with a
  // line.
  const markAllRead: Item = {
    action: 'markAllRead',
    icon: 'mailOpen',
    i18nKey: 'main.contextMenu.markAllRead',
    separatorBefore: canCreate,
  }
  // With both flags false the list is empty, and popupWindowMenu gives null without drawing
  // anything.
  return [...(canCreate ? [create] : []), ...(canMarkAllRead ? [markAllRead] : [])]
}
