/*
 * Connects the body prefetch worker to an open mailbox: it hands over storage, mail API and rate
 * limit gate, and turns what the worker finds into notices for the windows.
 */
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { SqliteStorageProxy } from '../database/store-proxies.ts'
import { BodyPrefetchWorker } from '../sync/prefetch/body-prefetch.ts'
import { announceCalendarInvite } from './calendar-invites.ts'
import type { MailboxContext } from './mailbox-context.ts'
import { _emitAccountEmails } from './window-events.ts'

/** Starts the prefetch. From now on every write of messages to the cache wakes its worker. */
export const startBodyPrefetch = (mailbox: MailboxContext, storage: SqliteStorageProxy): void => {
  // The pace is spread first, so the properties after it win over any of the same name.
  const worker = new BodyPrefetchWorker({
    ...mailbox.prefetchPace,
    storage,
    emailApi: mailbox.api,
    rateLimitGate: mailbox.rateLimitGate,
    track: trackEvent,
    // Read anew at each call, and 0 while there is no database worker.
    getDbQueueDepth: () => mailbox.dbWorker?.pendingRpcCount ?? 0,
    onCalendarInviteDetected: accountId => announceCalendarInvite(mailbox, accountId),
    onPreviewsAdded: accountId => _emitAccountEmails(mailbox, accountId, null),
  })
  mailbox.bodyPrefetchWorker = worker
  storage.setOnEmailsWritten(() => worker.wake())
  worker.start()
}
