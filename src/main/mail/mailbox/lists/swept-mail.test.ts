/*
 * Checks what expiry of cached mail does to a list. The first test fills a folder of 120 messages,
 * deletes a stretch from its middle and reads the list to its end again, once plain and once with
 * the unread filter. The second runs the clean-up task offline and then online.
 */
import { expect, test } from 'vitest'
import { filedEmail, folderOf, openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { loadMoreAggregate } from './all-accounts.ts'
import { listFromRemote } from './remote-page.ts'
import { listWindowRead } from './window-read.ts'

const HOUR = 3_600_000

test.each([
  ['all mail', {}],
  ['unread mail', { filterUnread: true }],
])(
  'the list of %s has no gap where old mail was swept away, and scrolling brings it back',
  async (_, filters) => {
    const { mailbox, mail, stores } = await openQuietMailbox()
    const server = mail.of('gmail')
    for (const { id } of server.messages) server.remove(id)
    const folderIds = [server.folderId('trash')]
    const start = Date.UTC(2025, 5, 1, 23)
    const times = Array.from({ length: 120 }, (_, n) => start - n * 5 * HOUR)
    const messages = times.map(date => server.deliver({ folderIds, date }))
    const folder = folderOf(mailbox, server.accountId, 'trash')
    // The limit exceeds all 120 rows, so a window is never cut by it, and `hasMoreBelow` then
    // speaks only of mail not yet loaded.
    const list = { folderKey: 'trash', limit: 1000, ...filters } as const
    const listToTheEnd = async (): Promise<number> => {
      for (;;) {
        const { emails, hasMoreBelow } = await listWindowRead(mailbox, { ...list, op: 'reload' })
        const listed = emails.map(({ date }) => Date.parse(date))
        // Whatever is listed must be an unbroken run from the newest message on. A list that
        // skipped a hole would fail here.
        expect(listed).toEqual(times.slice(0, listed.length))
        if (!hasMoreBelow) return listed.length
        expect(await loadMoreAggregate(mailbox, list)).toEqual({ advanced: true })
      }
    }
    // The expected dates are those of the Gmail folder alone, so Outlook leaves the accounts
    // before the lists of all accounts are read.
    mailbox.accounts.delete(mail.of('outlook').accountId)
    await listFromRemote(mailbox, { ...folder, ...filters })
    expect(await listToTheEnd()).toBe(120)

    const { storage } = stores()
    // Indexes 30 to 90 expire, 61 messages. The 30 newer and 29 older ones stay cached, so a list
    // that ran past the hole would show message 91 right after message 29.
    const stored = await storage.getStoredEmails(messages.slice(30, 91).map(({ id }) => id))
    await storage.setEmails(stored.map(email => ({ ...email, expiresAt: '2025-01-01T00:00:00.000Z' })))
    expect(await storage.deleteExpiredEmails(new Date().toISOString())).toMatchObject({ deleted: 61 })
    expect(await listToTheEnd()).toBe(120)
  },
)

test('old mail stays while there is no network to bring it back', async () => {
  const { mailbox, mail, stores, service } = await openQuietMailbox()
  const { storage, opsService } = stores()
  const folder = folderOf(mailbox, mail.of('gmail').accountId, 'trash')
  await storage.setEmails([filedEmail(folder, 'old', 0, { expiresAt: '2025-01-01T00:00:00.000Z' })])
  const sweep = () => mailbox.scheduler?.fireTaskNow('cache-cleanup')

  opsService.reportNavigator(false)
  expect(service.isOnline()).toBe(false)
  sweep()
  // A clean-up would need fewer turns of the database than these.
  for (let turn = 0; turn < 20; turn++) expect(await storage.getEmail('old')).not.toBeNull()

  opsService.reportNavigator(true)
  await expect.poll(() => service.isOnline()).toBe(true)
  // The same task now deletes the message, which shows that it was the missing network that held
  // it back before.
  sweep()
  await expect.poll(() => storage.getEmail('old')).toBeNull()
})
