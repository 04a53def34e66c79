/*
 * Runs the real sync manager inside an opened mailbox and checks what its events do to storage and
 * to the pushes. One test interleaves two runs of the change feed by hand, the other lets an
 * invitation arrive through an ordinary pull. The long poll is switched off in both, so the pulls
 * and runs are those that the tests start themselves.
 */
import { expect, test } from 'vitest'
import { openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { announceAddedMail, applyChangePage, beginChangeRun } from '../sync/changes/change-page.ts'

test('a slow run of the feed does not take mail back that has moved on since', async () => {
  const { mail, stores, clock } = await openMailbox({
    messagesPerMailbox: 1,
    longPollOptions: { enabled: false },
  })
  const outlook = mail.of('outlook')
  const { accountId } = outlook
  const { syncManager, storage } = stores()
  const sync = syncManager.context
  await syncManager.updateFolder(accountId, outlook.folderId('inbox'))
  const progress = syncManager.state.initialSync.accounts[accountId]
  const [email] = await storage.getStoredEmails(outlook.messages.map(({ id }) => id))
  if (!progress || !email) throw new Error('The inbox did not fill')

  // Applies a page that finds the message in the given folder, but leaves the announcement to the
  // caller. That gap is where a slower run can be overtaken.
  const tell = async (folderId: string) => {
    const run = beginChangeRun(sync, accountId, progress)
    const added = [{ ...email, folderId }]
    const page = { added, updated: [], deleted: [], snoozeEvents: [], newHistoryId: '', pageToken: null }
    await applyChangePage(sync, run, page, folderId)
    return run
  }
  const [archive, spam] = [outlook.folderId('archive'), outlook.folderId('spam')]
  const slowRun = await tell(archive)
  // News counts as later only if its time is strictly greater than the time at which the run
  // asked, so the two runs need different times.
  clock.advance(1)
  await tell(spam)
  expect(await storage.getFoldersForEmail(email.id)).toEqual([spam])
  announceAddedMail(sync, slowRun)
  expect(await storage.getFoldersForEmail(email.id)).toEqual([spam])
})

test('the calendar is told of an invitation as soon as its text has arrived', async () => {
  const { mail, stores, pushes } = await openMailbox({
    messagesPerMailbox: 1,
    longPollOptions: { enabled: false },
  })
  const gmail = mail.of('gmail')
  const update = () => stores().syncManager.updateFolder(gmail.accountId, 'INBOX', { bypassThrottle: true })
  // The first pull fills the inbox, so that the invitation comes afterwards as a change.
  await update()
  gmail.deliver({ invitation: { uid: 'tea', summary: 'Tea', startsAt: 0, endsAt: 1, location: '' } })

  await update()
  await waitFor('the news', () => pushes.some(({ name }) => name === 'onEventsChanged'))
  expect(pushes).toContainEqual({
    name: 'onEventsChanged',
    payload: { action: 'mail', accountEmail: gmail.owner.address },
  })
})
