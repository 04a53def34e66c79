// The calendar of an IMAP mailbox. Devices always get all of it, never a list of changes.

import { z } from 'zod'
import { ok } from '../../answers.ts'
import { calendarRoute } from '../../calendar/calendar-route.ts'
import { findAccount } from '../../mail/accounts.ts'
import { noSuchImapAccount } from '../../mail/imap/setup-failures.ts'
import type { UserStore } from '../../store/user-store.ts'

/**
 * Both routes name the mailbox in the path, so the account must be checked before the calendar is
 * asked.
 */
const ACCOUNT = '/api/vu-zodar/mailbox/imap-smtp/accounts/{accountId}'

/**
 * The cursor has to be null: there are no changes to continue from, so a device that sends one is
 * rejected. Each side of the window covers 0 to 730 days.
 */
const Snapshot = z.object({
  cursor: z.null(),
  window_days_past: z.int().min(0).max(730),
  window_days_future: z.int().min(0).max(730),
})

/**
 * An unknown account gives undefined, which is not "imap", so it counts the same as an account of
 * another provider.
 */
const isImapAccount = (store: UserStore, accountId: string): boolean =>
  findAccount(store, accountId)?.provider === 'imap'

export default [
  calendarRoute(`GET ${ACCOUNT}/calendars`, ({ parameters: { accountId } }, calendar, store) =>
    isImapAccount(store, accountId)
      ? ok({ calendars: calendar.listMailboxCalendars(accountId) })
      : noSuchImapAccount(),
  ),

  calendarRoute(`POST ${ACCOUNT}/calendar/changes`, (request, calendar, store) => {
    const { accountId } = request.parameters
    // This comes before the body is read, so a wrong account is reported even if the body is
    // invalid too.
    if (!isImapAccount(store, accountId)) return noSuchImapAccount()
    const { window_days_past: past, window_days_future: future } = request.readBody(Snapshot)
    return ok({ events: calendar.listMailboxEvents(accountId, past, future), incremental: false })
  }),
]
