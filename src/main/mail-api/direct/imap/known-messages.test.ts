/*
 * Separates an answer without rows from a real deletion, with a proxy that can answer in place of
 * the server. The same three operations run while FETCH returns nothing and again after one
 * message has really been deleted.
 */
import { expect, test } from 'vitest'
import { openAnsweringProxy } from '#tests/support/mail-servers/answering-proxy.ts'
import { damageMail } from '#tests/support/mail-servers/damage-mail.ts'
import { openImap, openSession, plainMessage } from '#tests/support/mail-servers/open-imap.ts'

test('a message is deleted only when its server says so: answers without rows drop no mail and no change', async () => {
  const { account, credentials, other, deliver } = await openImap()
  const proxy = await openAnsweringProxy(account.tlsPort)
  const imap = openSession({ ...credentials, imap: { ...credentials.imap, port: proxy.tlsPort } })
  const ids = [await deliver(plainMessage('one')), await deliver(plainMessage('two'))]
  const { syncToken } = await imap.list({})

  // The command succeeds but names no message, so the session has to ask in another way before it
  // may call anything deleted.
  proxy.answer(/^\w+ UID FETCH/, 'TAG OK Done', 3)
  expect((await imap.list({ syncToken })).deleted).toEqual([])
  expect(await imap.absentFrom('INBOX', ids)).toEqual([])
  await expect(imap.mutate(ids, 'star')).rejects.toMatchObject({ code: 'provider_unavailable' })

  await other.mailboxOpen('INBOX')
  await other.messageDelete('2', { uid: true })
  expect((await imap.list({ syncToken })).deleted).toEqual([ids[1]])
  // The server can no longer return a row for "one", which still exists, so only "two" may be
  // reported.
  damageMail(account.address, 'one')
  expect(await imap.absentFrom('INBOX', ids)).toEqual([ids[1]])
  await expect(imap.mutate(ids, 'star')).rejects.toMatchObject({ code: 'not_found' })
})
