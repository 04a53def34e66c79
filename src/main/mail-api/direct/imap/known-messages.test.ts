import { expect, test } from 'vitest'
import { openAnsweringLine } from '#tests/support/mail-servers/answering-line.ts'
import { damageMail } from '#tests/support/mail-servers/damage-mail.ts'
import { openImap, openSession, plainMessage } from '#tests/support/mail-servers/open-imap.ts'

test('a message is deleted only when its server says so: answers without rows drop no mail and no change', async () => {
  const { account, credentials, other, deliver } = await openImap()
  const line = await openAnsweringLine(account.tlsPort)
  const imap = openSession({ ...credentials, imap: { ...credentials.imap, port: line.tlsPort } })
  const ids = [await deliver(plainMessage('one')), await deliver(plainMessage('two'))]
  const { syncToken } = await imap.list({})

  line.answer(/^\w+ UID FETCH/, 'TAG OK Done', 3)
  expect((await imap.list({ syncToken })).deleted).toEqual([])
  expect(await imap.absentFrom('INBOX', ids)).toEqual([])
  await expect(imap.mutate(ids, 'star')).rejects.toMatchObject({ code: 'provider_unavailable' })

  await other.mailboxOpen('INBOX')
  await other.messageDelete('2', { uid: true })
  expect((await imap.list({ syncToken })).deleted).toEqual([ids[1]])
  damageMail(account.address, 'one')
  expect(await imap.absentFrom('INBOX', ids)).toEqual([ids[1]])
  await expect(imap.mutate(ids, 'star')).rejects.toMatchObject({ code: 'not_found' })
})
