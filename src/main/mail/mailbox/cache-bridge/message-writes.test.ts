/*
 * Moves IMAP mail and checks which rows, ids and opened files the cache holds afterwards. The
 * first two tests go the whole way: another client appends a message, a pull brings it into the
 * database, the queue moves it, and the results are read once the mailbox has settled. The last
 * two call the bridge's relocate method directly, with provider ids of their own choosing, to
 * reach a move without a usable new id and one that races with the removal of its account.
 */
import { expect, test } from 'vitest'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openImapBadges } from '#tests/support/mailbox/open-badges.ts'
import { USER } from '#tests/support/mailbox/open-mailbox.ts'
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
  // Records the moves before it throws, so that one run shows both that the listener was called
  // and that its error did not keep the row from its new id.
  service.setOnImapMessagesMoved(moves => {
    heard.push(...moves)
    throw new Error('listener')
  })
  await stores().opsService.move({ accountId, emailId, sourceFolder: 'INBOX', targetFolderId: 'Junk' })
  await untilSettled()
  expect(listIds()).not.toContain(emailId)
  expect(heard).toEqual([{ oldId: emailId, newId: listIds()[0] }])
})

test.each(['message', 'conversation'])(
  'a file that was opened is still here once its IMAP %s has moved',
  async moved => {
    const { mailbox, stores, connectOtherClient, pull, accountId, query, untilSettled } =
      await openImapBadges()
    const parts = ['text/plain\r\n\r\nHello', 'application/pdf; name="plan.pdf"\r\n\r\nplan']
    const body = parts.map(part => `--part\r\nContent-Type: ${part}\r\n`).join('')
    await (await connectOtherClient()).append(
      'INBOX',
      `Subject: Plan\r\nContent-Type: multipart/mixed; boundary=part\r\n\r\n${body}--part--\r\n`,
    )
    await pull(accountId, 'INBOX')
    // Reads whichever row is first instead of asking for a known id, because the move gives the
    // message another one.
    const findEmail = () => stores().storage.getEmail(String(query('SELECT id FROM emails')[0]))
    const before = await findEmail()
    const fileId = before?.attachments?.[0]?.id ?? ''
    const { attachmentCache } = mailbox
    attachmentCache.openForUser(USER)
    // Stored under the id from before the move. The last check asks for the same file id under the
    // new message id.
    await attachmentCache.put(accountId, before?.id ?? '', fileId, Buffer.from('plan'))

    const move = { accountId, sourceFolder: 'INBOX', targetFolderId: 'Archive' }
    const { opsService } = stores()
    if (moved === 'message') await opsService.move({ ...move, emailId: before?.id ?? '' })
    else await opsService.threadMove({ ...move, threadId: before?.threadId ?? '' })
    await untilSettled()
    const after = await findEmail()
    expect(after?.id).not.toBe(before?.id)
    expect(`${await attachmentCache.get(accountId, after?.id ?? '', fileId)}`).toBe('plan')
  },
)

test('a move that cannot be followed leaves no row in the old folder', async () => {
  const { mailbox, accountId, emailId, listIds } = await openInbox()
  await messageWrites(mailbox).relocateEmailToFolder(emailId, accountId, 'Junk', emailId)
  expect(listIds()).toEqual([])
})

test('a move that the removal of its account overtakes fails', async () => {
  const { mailbox, accountId, emailId } = await openInbox()
  // Not awaited, so that the removal starts while the move is still under way. The move took its
  // lease when it was called, and a later write finds that lease expired.
  const moved = messageWrites(mailbox).relocateEmailToFolder(emailId, accountId, 'Junk', undefined)
  const removed = mailbox.cache?.removeAccountData(accountId)
  await expect(moved).rejects.toThrow('Account cache lease expired')
  await removed
})
