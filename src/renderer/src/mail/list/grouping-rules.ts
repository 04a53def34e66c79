// Decides which messages share a row, and how the rows are ordered, for the list and for the shortcuts that go to the
// next message.

import type { FolderKey } from '#shared/mail/folders.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { ThreadGroup } from './list-types.ts'

type GroupedView = Readonly<{ conversationViewEnabled: boolean; isScheduled: boolean }>

const OUTBOUND_KEYS: readonly (FolderKey | null)[] = ['sent', 'drafts', 'outbox']

export const listRowsAreStandalone = (view: GroupedView): boolean =>
  !view.conversationViewEnabled || view.isScheduled

/** Whether the view lists the user's own mail, so its lines name the recipients. */
export const isOutboundView = (
  view: Readonly<{ folderKey: FolderKey | null; isScheduled: boolean }>,
): boolean => view.isScheduled || OUTBOUND_KEYS.includes(view.folderKey)

/** The message's date in epoch milliseconds; 0 when it cannot be read. */
export const emailTime = (email: Pick<EmailRow, 'date'>): number => Date.parse(email.date) || 0

export const sortNewestFirst = (emails: readonly EmailRow[]): readonly EmailRow[] =>
  emails.length < 2 ? emails : emails.toSorted((one, other) => emailTime(other) - emailTime(one))

/** Makes one group for each conversation, the latest first. Equal times keep the order of `emails`. */
export const groupConversations = (emails: readonly EmailRow[]): readonly ThreadGroup[] =>
  groupEmails(emails, email => email.threadId || email.id)

/** Makes one group for each message, the latest first. */
export const groupStandalone = (emails: readonly EmailRow[]): readonly ThreadGroup[] =>
  groupEmails(emails, email => email.id)

/** Sorts scheduled or snoozed mail: what comes next is at the top. */
export const sortSoonestFirst = <Row extends Pick<ThreadGroup, 'sortTs'>>(rows: readonly Row[]): Row[] =>
  rows.toSorted((one, other) => one.sortTs - other.sortTs)

const groupEmails = (
  emails: readonly EmailRow[],
  keyOf: (email: EmailRow) => string,
): readonly ThreadGroup[] =>
  [...Map.groupBy(emails, keyOf)]
    .map(([key, members]) => toGroup(key, members))
    .sort((one, other) => other.sortTs - one.sortTs)

const toGroup = (key: string, members: readonly EmailRow[]): ThreadGroup => {
  const representative = members.reduce((newest, email) =>
    emailTime(email) >= emailTime(newest) ? email : newest,
  )
  return {
    key,
    representative,
    members: sortNewestFirst(members),
    newestDate: emailTime(representative),
    sortTs: Math.max(...members.map(email => email.listSortTs ?? emailTime(email))),
  }
}
