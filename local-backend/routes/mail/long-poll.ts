// The request with which clients wait for new mail and notifications.

import { z } from 'zod'
import { json } from '../../answers.ts'
import { type MailboxChange, mailboxes } from '../../mail/mailboxes.ts'
import { deviceOf, notificationState } from '../../mail/notification-state.ts'
import { userRoute } from '../../router.ts'

const NO_CURSOR = '0-0'

const PollQuery = z.object({
  cursor: z.string().default(NO_CURSOR),
  notification_cursor: z.string().optional(),
  timeout_ms: z.coerce.number().default(0),
  limit: z.coerce.number().int().positive().default(100),
})

const streamId = (position: number): string => `${position}-0`

const eventRecord = (change: MailboxChange) => {
  const { position, mailbox, type } = change
  const place = { stream_id: streamId(position), provider: mailbox.provider, account: mailbox.accountId }
  // A snooze concerns a conversation, so it has no message whose id, date or folder could be
  // reported.
  if (type === 'snooze') return { ...place, change_type: type, thread_id: change.event.thread_id }
  const { id, threadId, date, folderIds } = change.message
  const folder = mailbox.findFolder(folderIds[0])
  return {
    ...place,
    change_type: type,
    thread_id: threadId,
    message_id: id,
    received_at: new Date(date).toISOString(),
    // Gmail only reports changes of the whole mailbox, so it has no folder.
    ...(mailbox.provider === 'outlook' && {
      folder_id: folder?.id,
      folder_well_known_name: folder?.wellKnownName,
    }),
  }
}

export default [
  /** Waits for new events. Without a cursor, returns everything that the server remembers. */
  userRoute('GET /api/vu-zodar/poll/mail', async (request, store) => {
    const { signal } = request
    const {
      cursor,
      limit,
      notification_cursor: knownVersion,
      timeout_ms: wantedMs,
    } = request.readQuery(PollQuery)
    const mail = store.of(mailboxes)
    /** The stream leaves out IMAP mailboxes and those that the user has removed. */
    const isStreamed = ({ mailbox }: MailboxChange): boolean =>
      mailbox.provider !== 'imap' && mail.all.includes(mailbox)
    // Parsing stops at the hyphen, so '17-0' gives 17, the position that streamId wrote.
    const position = cursor === NO_CURSOR ? 0 : Number.parseInt(cursor, 10)
    if (cursor !== NO_CURSOR && !mail.since(position))
      return json({ status: 1, error: 'cursor_expired', message: 'Ask without a cursor' }, 410)

    const state = store.of(notificationState)
    // Called once to decide whether to wait and again for the answer, so that a change during the
    // wait is included. Without a notification cursor both calls give undefined.
    const readNotifications = () =>
      knownVersion === undefined ? undefined : state.snapshotAfter(knownVersion, deviceOf(request))
    // The wait is kept between 1 and 30 seconds: the default of 0 becomes 1000, and 60000 becomes
    // 30000.
    const timeoutMs = Math.min(Math.max(wantedMs, 1000), 30_000)
    if (!readNotifications()) {
      // The wait for mail knows nothing of notifications, so their signal is joined to that of the
      // request to end it early. Clients that sent no notification cursor are not woken by them.
      const ends = knownVersion === undefined ? signal : AbortSignal.any([signal, state.changed])
      await mail.waitForChange(position, isStreamed, { timeoutMs, signal: ends })
    }

    const events = mail.changes
      .filter(change => change.position > position && isStreamed(change))
      .slice(0, limit)
    // When the limit cuts the events, the next id is that of the last one sent, so the rest follow
    // in the next poll. Without events it moves to the newest position, past changes that are not
    // streamed.
    return json({
      status: 0,
      events: events.map(eventRecord),
      next_stream_id: streamId(events.at(-1)?.position ?? mail.position),
      notifications: readNotifications(),
    })
  }),
]
