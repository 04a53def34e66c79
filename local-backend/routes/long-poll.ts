/*
 * Holds a request open until mail changes or time runs out, then answers with the changes after
 * the client's cursor and a new cursor. Notifications travel along if the client sends a version
 * for them.
 */
import { json } from '../answers.ts'
import { type MailboxChange, mailboxes } from '../mailboxes.ts'
import { deviceOf, notificationState } from '../notification-state.ts'
import { userRoute } from '../sessions.ts'

const NO_CURSOR = '0-0'
const DEFAULT_LIMIT = 100

const streamId = (position: number): string => `${position}-0`

/** IMAP mailboxes have no place in the stream. */
const isStreamed = ({ mailbox }: MailboxChange): boolean => mailbox.provider !== 'imap'

const eventRecord = (change: MailboxChange) => {
  const { position, mailbox, type } = change
  const place = { stream_id: streamId(position), provider: mailbox.provider, account: mailbox.accountId }
  // A snooze concerns a whole thread and carries no message, so it must leave before
  // `change.message` is read.
  if (type === 'snooze') return { ...place, change_type: type, thread_id: change.event.thread_id }
  const { id, threadId, date, folderIds } = change.message
  const folder = mailbox.findFolder(folderIds[0])
  return {
    ...place,
    change_type: type,
    thread_id: threadId,
    message_id: id,
    received_at: new Date(date).toISOString(),
    // Gmail tells of changes to the whole mailbox only.
    ...(mailbox.provider === 'outlook' && {
      folder_id: folder?.id,
      folder_well_known_name: folder?.wellKnownName,
    }),
  }
}

export default [
  /** Without a cursor everything counts that the server remembers. */
  userRoute('GET /api/vu-zodar/poll/mail', async (request, store) => {
    const { query, signal } = request
    const mail = store.of(mailboxes)
    const cursor = query.get('cursor') ?? NO_CURSOR
    // `parseInt` stops at the dash, so `7-0` gives 7, the reverse of `streamId`.
    const position = cursor === NO_CURSOR ? 0 : Number.parseInt(cursor, 10)
    if (cursor !== NO_CURSOR && !mail.since(position))
      return json({ status: 1, error: 'cursor_expired', message: 'Ask without a cursor' }, 410)

    const knownVersion = query.get('notification_cursor')
    const notifications =
      knownVersion === null
        ? undefined
        : store.of(notificationState).snapshotAfter(knownVersion, deviceOf(request))
    // Without a value this is 0 and becomes one second; 60000 becomes 30 seconds.
    const timeoutMs = Math.min(Math.max(Number(query.get('timeout_ms')), 1000), 30_000)
    // Notifications that are already there are delivered at once instead of waiting for mail.
    if (!notifications) await mail.waitForChange(position, isStreamed, { timeoutMs, signal })

    const events = mail.changes
      .filter(change => change.position > position && isStreamed(change))
      .slice(0, Number(query.get('limit') ?? DEFAULT_LIMIT))
    // The cursor is that of the last event sent, so what the limit cut off comes next time:
    // positions 4, 5 and 6 with a limit of 2 give `5-0`. Without events it moves to the mailbox
    // position, past changes that are not streamed.
    return json({
      status: 0,
      events: events.map(eventRecord),
      next_stream_id: streamId(events.at(-1)?.position ?? mail.position),
      notifications,
    })
  }),
]
