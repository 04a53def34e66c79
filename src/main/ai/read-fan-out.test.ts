/*
 * Checks which messages `fanOutMarkRead` puts in the queue of changes, and which failures it
 * returns. The helper fills a Gmail and an Outlook account and builds the anchors; the tests then
 * read the `op_queue` table instead of asking the servers. Where the servers' answers are held
 * back, the queued changes stay visible.
 */
import { expect, test, vi } from 'vitest'
import { filedEmail, folderOf, openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { fanOutMarkRead } from './read-fan-out.ts'

/** Opens a mailbox with a read message and its unread and read answers in Gmail, and a single message in Outlook. */
const openToDos = async () => {
  const world = await openQuietMailbox(0)
  const [gmail, outlook] = [world.mail.of('gmail'), world.mail.of('outlook')]
  const first = gmail.deliver({ unread: false })
  const unread = gmail.deliver({ previous: first })
  // Already read, so it must not be queued, although it belongs to the same conversation. It has
  // no entry in `ids` for that reason.
  gmail.deliver({ previous: first, unread: false })
  const single = outlook.deliver()
  // The address is in capitals, so the account is found only if case is ignored.
  const anchorOf = (mailbox: typeof gmail, { id }: typeof first) => ({
    accountEmail: mailbox.owner.address.toUpperCase(),
    messageId: id,
  })
  return {
    ...world,
    ids: { first: first.id, unread: unread.id, single: single.id },
    anchors: [anchorOf(gmail, first), anchorOf(gmail, unread), anchorOf(outlook, single)],
    queued: () => world.query('SELECT email_id FROM op_queue ORDER BY email_id'),
  }
}

test('the mail of completed to-dos is marked as read once, and missing messages are reported', async () => {
  const { mailbox, anchors, ids, queued, backend } = await openToDos()
  // A promise that never settles keeps the server from answering while the test looks at the
  // queue.
  backend.faults.plan(
    'POST /api/vu-zodar/emails/mark-read-batch',
    { heldUntil: new Promise(() => undefined) },
    9,
  )
  backend.faults.plan('POST /api/vu-zodar/emails/mark-read', { heldUntil: new Promise(() => undefined) }, 9)
  expect(await fanOutMarkRead(mailbox, [])).toEqual({ failed: [] })
  const stranger = { accountEmail: 'nobody@mail.test', messageId: 'x', threadId: 't' }
  // The account exists here, so the failure comes from looking up the message and not the account.
  const gone = { accountEmail: anchors[2]?.accountEmail ?? '', messageId: 'gone' }
  const { failed } = await fanOutMarkRead(mailbox, [stranger, gone, ...anchors])
  expect(failed).toEqual([
    { ...stranger, code: 'account_not_registered', reason: 'account_not_registered' },
    { ...gone, code: 'email_not_found', reason: expect.any(String) },
  ])
  // `unread` is reached twice, as an anchor and through the conversation of `first`, but is queued
  // once. `first` is queued though it is read, because the anchor itself is always included.
  expect(queued()).toEqual(Object.values(ids).sort())
})

test('no server is asked for a message that is stored on the device', async () => {
  const { mailbox, mail, stores, queued, backend } = await openToDos()
  for (const change of ['mark-read', 'mark-read-batch'])
    backend.faults.plan(`POST /api/vu-zodar/emails/${change}`, { heldUntil: new Promise(() => undefined) }, 9)
  const { accountId, owner } = mail.of('outlook')
  const inbox = folderOf(mailbox, accountId, 'inbox')
  await stores().storage.setEmails([filedEmail(inbox, 'listed', Date.now(), { unread: true })])
  // The server would not find this message.
  const anchor = { accountEmail: owner.address, messageId: 'listed' }
  expect(await fanOutMarkRead(mailbox, [anchor])).toEqual({ failed: [] })
  expect(queued()).toEqual(['listed'])
})

test('if a conversation cannot be read only the message is marked, and each failed change is reported', async () => {
  const { mailbox, anchors, ids, queued } = await openToDos()
  const [first, unread] = anchors
  if (!mailbox.cache || !first || !unread) throw new Error('No mailbox is open')
  // The error is caught while the conversation is expanded, which leaves just the anchor. So
  // `unread` is not queued below.
  const reading = vi.spyOn(mailbox.cache, 'getEmailsForThread').mockRejectedValue(new Error('locked'))
  expect(await fanOutMarkRead(mailbox, [first])).toEqual({ failed: [] })
  expect(queued()).toEqual([ids.first])

  reading.mockRestore()
  const { opsService } = mailbox
  // Without this service the whole batch fails. It is put back before the assertions, so a failing
  // one does not leave the mailbox without it.
  mailbox.opsService = null
  // `first` is given twice but reported once, since the sources of a batch are unique by message
  // id.
  const { failed } = await fanOutMarkRead(mailbox, [first, unread, first])
  mailbox.opsService = opsService
  expect(failed.map(({ messageId, code }) => [messageId, code])).toEqual(
    [ids.first, ids.unread].map(id => [id, 'batch_mark_read_failed']),
  )
  expect(failed[0]?.reason).toMatch(/^batch_mark_read_failed: ./)
})
