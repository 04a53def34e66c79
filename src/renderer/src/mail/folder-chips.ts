// The chips that name the other folders of a message, beside the folder that is shown.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { Account } from '#shared/types/account.ts'
import { labelForFolderId } from './folder-view.ts'

export type FolderChip = Readonly<{ folderId: string; label: string }>

/** Lists each label once, and skips folders that the account does not list. */
export const listFolderChips = (
  account: Pick<Account, 'folders'> | null,
  folderIds: readonly string[],
  shownFolderId: string | null,
): readonly FolderChip[] => {
  const chips = new Map<string, FolderChip>()
  for (const folderId of folderIds) {
    const label = folderId === shownFolderId ? null : labelForFolderId(account, folderId, i18n.global.t)
    const key = label?.toLowerCase() ?? ''
    if (label && !chips.has(key)) chips.set(key, { folderId, label })
  }
  return [...chips.values()]
}
