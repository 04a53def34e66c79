// Which messages share a row, and in which order the rows stand. The list and the keyboard's steps both follow this.

import type { FolderKey } from '#shared/mail/folders.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { ThreadGroup } from './list-types.ts'

type GroupedView = Readonly<{ conversationViewEnabled: boolean; isScheduled: boolean }>

const OUTBOUND_KEYS: readonly (FolderKey | null)[] = ['sent', 'drafts', 'outbox']

export const listRowsAreStandalone = (view: GroupedView): boolean =>
  !view.conversationViewEnabled || view.isScheduled

/** Lists the user's own mail, so its lines name the recipients. */
export const isOutboundView = (
  view: Readonly<{ folderKey: FolderKey | null; isScheduled: boolean }>,
): boolean => view.isScheduled || OUTBOUND_KEYS.includes(view.folderKey)

/** Epoch milliseconds; 0 for a date that cannot be read. */
export const emailTime = (email: Pick<EmailRow, 'date'>): number => Date.parse(email.date) || 0

export const sortNewestFirst = (emails: readonly EmailRow[]): readonly EmailRow[] =>
  emails.length < 2 ? emails : emails.toSorted((one, other) => emailTime(other) - emailTime(one))

/** One group a conversation, the latest first. Equal times keep the order of `emails`. */
export const groupConversations = (emails: readonly EmailRow[]): readonly ThreadGroup[] =>
  groupEmails(emails, email => email.threadId || email.id)

/** One group a message, in the same order. */
export const groupStandalone = (emails: readonly EmailRow[]): readonly ThreadGroup[] =>
  groupEmails(emails, email => email.id)

/** The list of scheduled or snoozed mail: what comes next stands at the top. */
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
