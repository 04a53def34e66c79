// Finds what an action on a line of the list needs: the line's account, and the folder of it that the list shows.

import { resolveActiveFolderId } from '#shared/mail/folder-tree.ts'
import type { Account } from '#shared/types/account.ts'
import { isGroupEmailInView } from '../group-read.ts'
import type { ListModel } from './list-model.ts'
import type { ListEntry, ListedThread } from './list-types.ts'
import { rowIsThreadParent, rowLacksMembers, threadMemberUnion } from './thread-rows.ts'

/** Whether the line's mail can be changed. Group posts cannot, and drafts and scheduled messages have own actions. */
export const canChangeRow = ({ props }: ListModel, { email }: ListEntry): boolean =>
  !props.isScheduled && !email.isDraft && !isGroupEmailInView(email, props.folderId)

export const findRowAccount = ({ store }: ListModel, { email, row }: ListEntry): Account | null => {
  const accountId = email.accountId || row.representative.accountId
  return store.accounts.find(({ id }) => id === accountId) ?? null
}

/** The folder of the account that the list shows. In the view of all accounts each account has its own. */
export const findSourceFolderId = ({ props }: ListModel, account: Account | null): string | null =>
  resolveActiveFolderId(account, props.folderKey, props.folderId)

export const threadActionContext = (list: ListModel, entry: ListEntry): ListedThread | null => {
  const { threadId } = entry.row.representative
  const account = findRowAccount(list, entry)
  const sourceFolderId = findSourceFolderId(list, account)
  return threadId && account?.folders && sourceFolderId
    ? { accountId: account.id, threadId, sourceFolderId }
    : null
}

/** The conversation that an action on the line changes. Null for a line of a single message. */
export const threadRowActionPayload = (
  list: ListModel,
  entry: ListEntry,
): (ListedThread & Readonly<{ memberIds: readonly string[] }>) | null => {
  const { row } = entry
  const conversations = list.conversations.value
  if (entry.isThreadMember || row.representative.isDraft || !rowIsThreadParent(row, conversations))
    return null
  const context = threadActionContext(list, entry)
  return context && { ...context, memberIds: threadMemberUnion(row, conversations).map(({ id }) => id) }
}

/** Loads the rest of a line's conversation: an action changes only messages that the list knows. */
export const readUnloadedMembers = async (
  { store, conversations }: ListModel,
  { row }: ListEntry,
): Promise<void> => {
  const { threadId, accountId } = row.representative
  if (threadId && rowLacksMembers(row, conversations.value))
    await store.loadLocalThreadMembers(threadId, accountId)
}

/** The whole selection, when the line is part of one with several messages. Null otherwise. */
export const findSelectionAround = ({ state }: ListModel, { id }: ListEntry): readonly string[] | null =>
  state.selectedIds.size > 1 && state.selectedIds.has(id) ? [...state.selectedIds] : null
