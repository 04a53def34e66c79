// Finds the unread mail that the application's badge counts in the modes that go by the assistant's categories.

import { lastWorkingDayEndOfDayIso } from '#main/calendar/schedule-rules.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { type MailNotificationMode, shouldNotifyCategory } from '#shared/mail/notification-modes.ts'
import type { Account } from '#shared/types/account.ts'
import type { BadgeTodo } from './notification-state.ts'

export type BadgeEntry = Readonly<{
  accountId: string
  /** The messages, newest first. */
  emailIds: readonly string[]
  /** Date of the newest message in epoch milliseconds; absent when it cannot be read. */
  latestEmailTs?: number
}>

type BadgeAccount = Pick<Account, 'id' | 'email' | 'platform'>

export type BadgeQuery = Readonly<{
  accounts: readonly BadgeAccount[]
  todos: readonly BadgeTodo[]
  getMode(accountId: string): MailNotificationMode
  /** Selects the messages that lie unread in the inbox and are not older than `sinceTs`, newest first. */
  findUnread(accountId: string, emailIds: readonly string[], sinceTs: number): Promise<readonly string[]>
  /** Mail from before this time does not count. Neither does mail from before the end of the last working day. */
  sinceTs?: number
  now?: Date
}>

/** Finds the mail that counts. Accounts without such mail are missing. */
export const computeNotificationBadge = async (query: BadgeQuery): Promise<readonly BadgeEntry[]> => {
  const { accounts, todos, getMode, findUnread, sinceTs = 0, now } = query
  const earliestTs = Math.max(sinceTs, Date.parse(lastWorkingDayEndOfDayIso(now)))
  const entries: BadgeEntry[] = []
  for (const account of accounts) {
    const matching = selectTodos(todos, account, getMode(account.id))
    const candidates = new Set(matching.map(messageIdOf).filter(Boolean))
    if (candidates.size === 0) continue
    const emailIds = await findUnread(account.id, [...candidates], earliestTs)
    if (emailIds.length === 0) continue
    const dates = matching
      .filter(todo => messageIdOf(todo) === emailIds[0])
      .map(({ meta }) => Date.parse(meta.date))
      .filter(Number.isFinite)
    entries.push({
      accountId: account.id,
      emailIds,
      ...(dates.length > 0 && { latestEmailTs: Math.max(...dates) }),
    })
  }
  return entries
}

const messageIdOf = ({ meta }: BadgeTodo): string => meta.messageId || (meta.emailId ?? '')

const selectTodos = (
  todos: readonly BadgeTodo[],
  account: BadgeAccount,
  mode: MailNotificationMode,
): readonly BadgeTodo[] => {
  const provider = canonicalPlatform(account.platform)
  if (!provider) return []
  return todos.filter(
    ({ kind, status, category, meta }) =>
      (kind === 'mail' || kind === 'calendar') &&
      status === 'active' &&
      shouldNotifyCategory(mode, category) &&
      meta.accountEmail.toLowerCase() === account.email.toLowerCase() &&
      canonicalPlatform(meta.platform) === provider,
  )
}
