/*
 * Checks that clearing the local cache keeps sent copies from two sources: one put aside earlier,
 * and one still stored as a row.
 */
import { expect, test } from 'vitest'
import { openMailbox, USER } from '#tests/support/mailbox/open-mailbox.ts'
import { putSentCopiesAside } from './sent-copies-aside.ts'

test('a copy that could not be stored after one clearing outlives the next', async () => {
  const { service, mailbox, stores, query } = await openMailbox({
    messagesPerMailbox: 1,
    longPollOptions: { enabled: false },
  })
  const { storage } = stores()
  const accountId = 'imap-ada@post.example'
  const storeSent = (id: string) =>
    storage.setEmail({ accountId, platform: 'imap', id, messageId: id, localSmtpSent: true }, ['Sent'])
  await storeSent('<vedovud.1@post.example>')
  await putSentCopiesAside(mailbox, USER, await storage.listLocalSentCopies())
  // With its row gone, the first copy can come back only from what was put aside.
  await storage.deleteEmail('<vedovud.1@post.example>')
  await storeSent('<vedovud.2@post.example>')

  await service.clearLocalCache()
  // Finding only the second id would mean that this clearing had lost the earlier copy.
  expect(query('SELECT id FROM emails ORDER BY id')).toEqual([
    '<vedovud.1@post.example>',
    '<vedovud.2@post.example>',
  ])
})
