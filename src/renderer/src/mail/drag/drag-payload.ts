// Collects the mail that is dragged with a line of the message list.

import { findOnlyAccount } from '../account-rules.ts'
import { isGroupEmailInView } from '../group-read.ts'
import type { ListModel } from '../list/list-model.ts'
import type { ListEntry } from '../list/list-types.ts'
import {
  findRowAccount,
  findSelectionAround,
  findSourceFolderId,
  threadRowActionPayload,
} from '../list/row-context.ts'
import { rowIsThreadParent } from '../list/thread-rows.ts'
import type { MailDragPayload } from './mail-drag.ts'

/** Returns null when the line cannot be dragged. */
export const buildRowDragPayload = (list: ListModel, entry: ListEntry): MailDragPayload | null => {
  const { props, store, listedEmails } = list
  if (props.isScheduled || props.folderKey === 'drafts' || entry.email.isDraft) return null

  const selection = findSelectionAround(list, entry)
  const emails = [entry.email, ...(selection ?? []).map(id => listedEmails.value.get(id))]
  if (emails.some(email => isGroupEmailInView(email, props.folderId))) return null

  if (!selection && !entry.isThreadMember && rowIsThreadParent(entry.row, list.conversations.value)) {
    const thread = threadRowActionPayload(list, entry)
    if (!thread) return null
    const { accountId, threadId, sourceFolderId, memberIds: emailIds } = thread
    return { accountId, sourceFolderId, emailIds, thread: { threadId, sourceFolderId } }
  }

  // In the view of all accounts the selected messages may belong to different accounts.
  const account = selection
    ? (store.activeAccount ?? findOnlyAccount(store.accounts))
    : findRowAccount(list, entry)
  return account
    ? {
        accountId: account.id,
        sourceFolderId: findSourceFolderId(list, account),
        emailIds: selection ?? [entry.id],
        thread: null,
      }
    : null
}
