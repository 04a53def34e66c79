/*
 * Sets up an open mailbox service for tests that open, read or list messages of one account. The
 * reads and the cache helper share one account record and one service, so what a test caches
 * beforehand lies in the store that the reads work with. Background refreshes wait on a clock that
 * stands still until `refresh` moves it, which lets a test look at the state both before and after
 * them.
 */
import type { SampleMessage } from '#local-backend/sample/records.ts'
import { type OpenParams, openEmail } from '#main/mail/mailbox/reading/open-email.ts'
import { type ReadParams, readEmail } from '#main/mail/mailbox/reading/read-email.ts'
import { SILENT_REFRESH_SETTLE_MS } from '#main/mail/mailbox/reading/silent-refresh.ts'
import { listThreadMessages } from '#main/mail/mailbox/reading/thread-members.ts'
import { waitFor } from '../wait-for.ts'
import { openMailbox } from './open-mailbox.ts'

export const OPEN = 'POST /api/vu-zodar/emails/open'
export const READ = 'POST /api/vu-zodar/emails/read'
export const THREAD = 'POST /api/vu-zodar/mailbox/thread/messages'

type Message = Pick<SampleMessage, 'id' | 'threadId'>

/** Opens a mailbox with empty accounts and no change stream, and the three reads of its Gmail account. */
export const openReading = async () => {
  const opened = await openMailbox({ messagesPerMailbox: 0, longPollOptions: { enabled: false } })
  const { mailbox, silentRefreshClock } = opened
  const server = opened.mail.of('gmail')
  const account = { accountId: server.accountId, accountEmail: server.owner.address }
  return {
    ...opened,
    ...account,
    server,
    storage: opened.stores().storage,
    // `params` is spread last, so a test can replace any field, even the account or `emailId`.
    openEmail: ({ id }: Message, params?: Partial<OpenParams>) =>
      openEmail(mailbox, { ...account, emailId: id, ...params }),
    readEmail: ({ id }: Message, params?: Partial<ReadParams>) =>
      readEmail(mailbox, { ...account, emailId: id, ...params }),
    listThread: ({ threadId }: Message) => listThreadMessages(mailbox, { ...account, threadId }),

    /** Puts a message only into the cache. */
    cache: ({ id, threadId }: Message, fields: object = {}, folders = ['INBOX']) =>
      opened
        .stores()
        .storage.setEmail({ ...account, id, threadId, date: '2026-03-01T10:00:00.000Z', ...fields }, folders),

    /** Runs the waiting refreshes to their end. */
    async refresh(): Promise<void> {
      await silentRefreshClock.advance(SILENT_REFRESH_SETTLE_MS)
      // Moving the clock only lets the refreshes start, so their end is awaited separately. The
      // slots are copied here: one added later is not waited for, and with none the wait ends at
      // once.
      const slots = [...mailbox.silentRefreshes.slotByAccount.values()]
      await waitFor('the refreshes to end', () => slots.every(({ isRunning }) => !isRunning))
    },
  }
}

export type Reading = Awaited<ReturnType<typeof openReading>>
