import type { ContextMenuItem } from '../context-menu-item.ts'

/** Returns the menu items for a right click on a contact. */
export const buildContactChipMenuItems = (
  copyAll: boolean,
  fieldCount: number,
): readonly ContextMenuItem[] => {
  const copyAddress = {
    action: 'copy-address',
    icon: 'copy',
    i18nKey: 'contact.popover.copyAddress',
  } as const
  if (!copyAll || fieldCount < 2) return [copyAddress]
  const i18nParams = { count: fieldCount }
  return [copyAddress, { action: 'copy-all', icon: 'users', i18nKey: 'contact.menu.copyAll', i18nParams }]
}

/** Whether text is selected. A right click then belongs to the text. */
export const hasTextSelection = (): boolean => !!getSelection()?.toString().trim()
