// Decides which messages of a "newEmails" event are news for the user.

import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import { isFromSelf } from '#shared/mail/addresses.ts'
import type { NewEmailsEvent } from './sync-types.ts'

type Arrivals = Partial<NewEmailsEvent> | null | undefined

/** A folder that the user has marked read up to an instant, in epoch milliseconds, while the server has not yet. */
export type FolderReadOperation = Readonly<{ folderId: string; watermarkDateTs: number }>

export type ArrivalDeps = Readonly<{
  getInboxFolderId(accountId: string): string
  getAccountSelfEmails(accountId: string): readonly string[]
  isFolderReadMasked?(accountId: string, emailId: string): boolean
}>

export const isFolderReadMasked = (
  operations: readonly FolderReadOperation[] | null | undefined,
  target: Readonly<{ email?: Pick<ParsedEmail, 'date'> | null; folderId?: string | null }>,
): boolean => {
  const dateMs = Date.parse(target.email?.date ?? '')
  return (operations ?? []).some(
    ({ folderId, watermarkDateTs }) => folderId === target.folderId && dateMs <= watermarkDateTs,
  )
}

/** Selects unread mail from others that has just arrived in the inbox, in the event's order. */
export const selectNewInboxArrivals = (event: Arrivals, deps: ArrivalDeps): readonly ParsedEmail[] => {
  const emails = listNewlyAdded(event)
  if (!event?.accountId || emails.length === 0) return []
  const { accountId, byFolder } = event
  const inboxIds = new Set(byFolder?.[deps.getInboxFolderId(accountId)])
  const ownAddresses = deps.getAccountSelfEmails(accountId)
  return emails.filter(
    ({ id, unread, from }) =>
      inboxIds.has(id) &&
      unread &&
      !deps.isFolderReadMasked?.(accountId, id) &&
      !isFromSelf(from, ownAddresses),
  )
}

/** Whether an invitation has arrived, in any folder, read or not. */
export const hasNewCalendarInviteArrival = (event: Arrivals): boolean =>
  listNewlyAdded(event).some(({ calendarInvitation }) => calendarInvitation)

/** Lists the new mail, without what was merely written again. */
export const listNewlyAdded = (event: Arrivals): readonly ParsedEmail[] => {
  if (!Array.isArray(event?.emails)) return []
  const emails: readonly ParsedEmail[] = event.emails
  const addedIds = event.newlyAddedIds && new Set(event.newlyAddedIds)
  return emails.filter(email => email?.id && (addedIds?.has(email.id) ?? true))
}
