// Builds the rows of the list: conversations with their loaded messages, and what the store knows of the others.

import { firstOfEach } from '#shared/first-of-each.ts'
import { bareAddressOf, isFromSelf } from '#shared/mail/addresses.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import { senderLabel } from '#shared/mail/recipients.ts'
import type { EmailRow, ThreadMetadata } from '#shared/types/email.ts'
import {
  emailTime,
  groupConversations,
  groupStandalone,
  sortNewestFirst,
  sortSoonestFirst,
} from './grouping-rules.ts'
import { listAddressees } from './line-rules.ts'
import type { ThreadGroup, ThreadMember, ThreadRow, ThreadSummary } from './list-types.ts'

/** The store's data about conversations, and how the list shows them. */
export type Conversations = Readonly<{
  isStandalone: boolean
  metadata: ReadonlyMap<string, ThreadMetadata>
  cache: ReadonlyMap<string, readonly EmailRow[]>
  openThreads: ReadonlySet<string>
}>

export type RowView = Readonly<{
  folderKey: FolderKey | null
  isScheduled: boolean
  /** Maps a thread id to the ISO time at which the conversation returns. Null outside the snoozed view. */
  snoozedUntil: ReadonlyMap<string, string> | null
  /** The addresses of the viewed account. Empty where all accounts are shown. */
  selfAddresses: readonly string[]
  noRecipientLabel: string
}>

export const buildThreadRows = (
  emails: readonly EmailRow[],
  conversations: Conversations,
  view: RowView,
): readonly ThreadRow[] => {
  const groups = conversations.isStandalone ? groupStandalone(emails) : groupConversations(emails)
  const rows = groups.map(group => toRow(dateBySnooze(group, view), conversations, view))
  return view.isScheduled || view.snoozedUntil ? sortSoonestFirst(rows) : rows
}

/** The row of a scheduled message, which is neither unread nor flagged. */
export const buildScheduledRow = (email: EmailRow): ThreadRow => ({
  key: email.id,
  representative: email,
  members: [email],
  count: 1,
  unreadInGroup: false,
  marked: false,
  newestDate: emailTime(email),
  sortTs: emailTime(email),
  summary: null,
})

/** The cached messages of a row's conversation. Empty for a standalone row, which shows a single message. */
export const cachedMembers = (group: ThreadGroup, conversations: Conversations): readonly EmailRow[] => {
  const { threadId } = group.representative
  return (!conversations.isStandalone && threadId && conversations.cache.get(threadId)) || []
}

export const rowIsThreadParent = (row: ThreadRow, conversations: Conversations): boolean =>
  !conversations.isStandalone &&
  Boolean(row.representative.threadId) &&
  (row.count > 1 || cachedMembers(row, conversations).length > 1)

/** True when some messages of the conversation are not loaded yet: they lie below the loaded rows. */
export const rowLacksMembers = (row: ThreadRow, conversations: Conversations): boolean =>
  rowIsThreadParent(row, conversations) &&
  row.count > Math.max(row.members.length, cachedMembers(row, conversations).length)

export const rowMarkedAggregate = (row: ThreadRow, conversations: Conversations): boolean =>
  row.marked || cachedMembers(row, conversations).some(member => member.isStarred)

/** The messages that an action on the whole conversation changes. */
export const threadMemberUnion = (row: ThreadRow, conversations: Conversations): readonly ThreadMember[] =>
  firstOfEach([...cachedMembers(row, conversations), ...row.members], member => member.id)
    .filter(member => member.id)
    .map(({ id, accountId, isStarred, unread }) => ({
      id,
      accountId: accountId || null,
      marked: isStarred,
      unread,
    }))

const dateBySnooze = (group: ThreadGroup, { snoozedUntil }: RowView): ThreadGroup => {
  const date = snoozedUntil?.get(group.representative.threadId ?? '') ?? ''
  const time = emailTime({ date })
  return time
    ? { ...group, representative: { ...group.representative, date }, newestDate: time, sortTs: time }
    : group
}

const toRow = (group: ThreadGroup, conversations: Conversations, view: RowView): ThreadRow => {
  const cached = cachedMembers(group, conversations)
  const metadata = conversations.isStandalone
    ? null
    : conversations.metadata.get(group.representative.threadId ?? '')
  return {
    ...group,
    count: metadata && metadata.messageCount > 0 ? metadata.messageCount : group.members.length,
    // The metadata's unread count lags behind a message that has just been read.
    unreadInGroup: [...group.members, ...cached].some(member => member.unread),
    marked: group.members.some(member => member.isStarred),
    summary: conversations.openThreads.has(group.key) ? buildThreadSummary(cached, view) : null,
  }
}

const buildThreadSummary = (cached: readonly EmailRow[], view: RowView): ThreadSummary | null => {
  const members = sortNewestFirst(cached)
  const [latestAny] = members
  if (!latestAny) return null
  const latestDraft = members.find(member => member.isDraft)
  const latestSent = members.find(member => !member.isDraft) ?? latestAny
  const { subject, date } = (view.folderKey === 'drafts' && latestDraft) || latestSent
  const sendersLabel =
    view.folderKey === 'sent'
      ? joinLabels(listOwnRecipients(members, view.selfAddresses)) || view.noRecipientLabel
      : joinLabels(members.map(member => member.from ?? ''))
  return { sendersLabel, subject, date, latestAny, hasDraft: Boolean(latestDraft) }
}

/** The other people to whom the user has written in the conversation. */
const listOwnRecipients = (members: readonly EmailRow[], selfAddresses: readonly string[]): string[] => {
  const isSelf = (contact: string | null) => isFromSelf(contact, selfAddresses)
  return members
    .filter(({ from }) => selfAddresses.length === 0 || !bareAddressOf(from) || isSelf(from))
    .flatMap(member => listAddressees(member, recipient => !isSelf(recipient)))
}

const joinLabels = (contacts: readonly string[]): string =>
  firstOfEach(contacts, contact => bareAddressOf(contact) || contact.toLowerCase())
    .filter(contact => contact.trim())
    .map(contact => senderLabel(contact))
    .join(', ')
