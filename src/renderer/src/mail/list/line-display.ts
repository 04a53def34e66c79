/*
 * Turns one list entry into the texts and flags its line shows. An entry is either a whole row,
 * which may stand for a conversation, or a single message inside an opened one, and
 * `isThreadMember` decides which source each value comes from. Contact and date have their own
 * fallback chains, since they also depend on the view.
 */
import { formatMailRowTime } from '#renderer/core/formats/mail-time.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { isFromSelf } from '#shared/mail/addresses.ts'
import { selfIdentityAddresses } from '#shared/mail/identities.ts'
import { senderLabel } from '#shared/mail/recipients.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { isOutboundView } from './grouping-rules.ts'
import { hasSendFailed, recipientsLabel } from './line-rules.ts'
import type { ListModel } from './list-model.ts'
import type { ListEntry } from './list-types.ts'
import {
  entryHasAttachments,
  entryHasFailedDraft,
  entryHasReply,
  rowFolderChips,
  rowHasDraftIndicator,
} from './markers/line-markers.ts'
import { cachedMembers, rowMarkedAggregate } from './thread-rows.ts'

export type LineDisplay = ReturnType<typeof describeLine>

/** Collects the texts and marks that one line of the list shows. */
export const describeLine = (list: ListModel, entry: ListEntry) => {
  const { email, row, isThreadMember } = entry
  const conversations = list.conversations.value
  const cached = cachedMembers(row, conversations)
  // Without a summary, a message inside a conversation shows its own subject and sender instead of
  // those of the whole row.
  const summary = isThreadMember ? null : row.summary
  // The count is the larger of the two known numbers: a row count of 3 with 5 cached messages
  // gives 5.
  return {
    contact: summary?.sendersLabel || lineContact(list, entry),
    subject: (summary ?? email).subject.trim() || i18n.global.t('common.untitled'),
    snippet: email.snippet.trim(),
    time: rowDateDisplay(list, entry),
    messageCount: Math.max(row.count, cached.length),
    isUnread: isThreadMember ? email.unread : row.unreadInGroup,
    hasFailed: hasSendFailed(email),
    isStarred: isThreadMember ? email.isStarred : rowMarkedAggregate(row, conversations),
    hasDraft: rowHasDraftIndicator(list, entry),
    hasFailedDraft: entryHasFailedDraft(list, entry),
    hasFiles: entryHasAttachments(list, entry),
    hasReply: entryHasReply(list, entry),
    folderChips: rowFolderChips(list, entry),
  }
}

export const rowContact = ({ props }: ListModel, email: EmailRow): string =>
  isOutboundView(props) ? recipientsLabel(email) || i18n.global.t('mail.list.noRecipient') : senderName(email)

const senderName = ({ from }: EmailRow): string => senderLabel(from) || i18n.global.t('mail.list.noSender')

/**
 * Names the contact of a line. An open conversation also shows replies to the user's mail, which lie in other folders
 * than the shown one: those name their sender.
 */
const lineContact = (list: ListModel, { email, row, isThreadMember }: ListEntry): string => {
  // `row.members` holds the messages the row was grouped from, so a conversation message missing
  // there came from elsewhere.
  const isInOtherFolder = isThreadMember && !row.members.some(({ id }) => id === email.id)
  // A function, so that the addresses of all accounts are gathered only when the first condition
  // holds.
  const isOwn = () =>
    email.isDraft || isFromSelf(email.from, list.store.accounts.flatMap(selfIdentityAddresses))
  return isInOtherFolder && !isOwn() ? senderName(email) : rowContact(list, email)
}

const rowDateDisplay = ({ props, dateLocale, today }: ListModel, entry: ListEntry): string => {
  const { email, row, isThreadMember } = entry
  // False or undefined when no snooze time applies, which lets the next line fall through to the
  // other dates.
  const snoozedUntil = props.isSnoozedView && props.snoozedUntilByThread?.get(email.threadId ?? '')
  // A row prefers its snooze time, then the summary's date, then that of its message.
  const date = isThreadMember ? email.date : snoozedUntil || row.summary?.date || email.date
  return formatMailRowTime(date, dateLocale.value, today.value)
}
