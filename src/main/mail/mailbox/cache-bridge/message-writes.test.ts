import { expect, test } from 'vitest'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openImapBadges } from '#tests/support/mailbox/open-badges.ts'
import { messageWrites } from './message-writes.ts'

const openInbox = async () => {
  const opened = await openImapBadges()
  await (await opened.connectOtherClient()).append('INBOX', plainMessage('Hello'))
  await opened.pull(opened.accountId, 'INBOX')
  const listIds = () => opened.query('SELECT id FROM emails').map(String)
  return { ...opened, listIds, emailId: listIds()[0] ?? '' }
}

test('a moved IMAP message takes its new id, and a listener that fails does not stop that', async () => {
  const { service, stores, accountId, emailId, untilSettled, listIds } = await openInbox()
  const heard: unknown[] = []
  service.setOnImapMessagesMoved(moves => {
    heard.push(...moves)
    throw new Error('listener')
  })
  await stores().opsService.move({ accountId, emailId, sourceFolder: 'INBOX', targetFolderId: 'Junk' })
  await untilSettled()
  expect(listIds()).not.toContain(emailId)
  expect(heard).toEqual([{ oldId: emailId, newId: listIds()[0] }])
})

test('a move that cannot be followed leaves no row in the old folder', async () => {
  const { mailbox, accountId, emailId, listIds } = await openInbox()
  await messageWrites(mailbox).relocateEmailToFolder(emailId, accountId, 'Junk', emailId)
  expect(listIds()).toEqual([])
})

test('a move that the removal of its account overtakes fails', async () => {
  const { mailbox, accountId, emailId } = await openInbox()
  const moved = messageWrites(mailbox).relocateEmailToFolder(emailId, accountId, 'Junk', undefined)
  const removed = mailbox.cache?.removeAccountData(accountId)
  await expect(moved).rejects.toThrow('Account cache lease expired')
  await removed
})
