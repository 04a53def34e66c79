/*
 * These tests check the repair of the cache in an open mailbox, with server changes made without
 * events so that only a repair can notice them. One removes synced mail behind the mailbox's back
 * and lets the viewport and then the scheduler find out. The other follows the rows of the repair
 * ladder from a loaded page to the pruning of their account.
 */
import { expect, test } from 'vitest'
import { DAY_MS } from '#shared/mail/segment-bands.ts'
import { openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { _pruneOrphanedAccountRows } from './accounts/orphaned-rows.ts'
import { listFromRemote } from './lists/remote-page.ts'

test('in an open mailbox the scheduler and the viewport repair a synced folder, and tell the windows', async () => {
  const opened = await openMailbox({ messagesPerMailbox: 0 })
  const { service, clock, pushes, query } = opened
  const server = opened.mail.of('gmail')
  for (const { id } of server.messages) server.withoutEvents(() => server.remove(id))
  const inbox = { accountId: server.accountId, folderId: 'INBOX' }
  const deliver = (days: number) =>
    server.withoutEvents(() => server.deliver({ date: clock.now() - days * DAY_MS }).id)
  // One message is 1 day old and the other 10. The viewport below spans the last 2 days, so it may
  // drop only the first, and the second is left for the scheduler.
  const [recent, older] = [deliver(1), deliver(10)]
  await opened.stores().syncManager.updateFolder(inbox.accountId, inbox.folderId, { force: true })
  clock.advance(20_000)
  for (const id of [recent, older]) server.withoutEvents(() => server.remove(id))
  const wasReloaded = () =>
    opened.pushed('onEmailsUpdated').some(({ accountId }) => accountId === inbox.accountId)

  // Emptied before each repair, so that a reload seen afterwards belongs to that repair.
  pushes.length = 0
  const [from, to] = [new Date(clock.now() - 2 * DAY_MS), new Date(clock.now())]
  await service.reconcileViewport(inbox.accountId, inbox.folderId, from.toISOString(), to.toISOString())
  expect([query('SELECT id FROM emails'), wasReloaded()]).toEqual([[older], true])

  pushes.length = 0
  opened.stores().scheduler.fireTaskNow('reconcile-segments')
  await waitFor('the list to be reloaded', wasReloaded)
  expect(query('SELECT id FROM emails')).toEqual([])
})

test('a page of older mail extends the ladder, which goes when its account is no longer listed', async () => {
  const { mail, mailbox, clock, query } = await openMailbox({ messagesPerMailbox: 0 })
  const server = mail.of('gmail')
  const { accountId } = server
  server.addFolder({ id: 'Label_old', name: 'Old', wellKnownName: null, parentId: null })
  server.withoutEvents(() => server.deliver({ folderIds: ['Label_old'], date: clock.now() - 20 * DAY_MS }))
  const readLadder = () => query(`SELECT segment_idx FROM reconcile_segments WHERE folder_id = 'Label_old'`)

  await listFromRemote(mailbox, { accountId, folderId: 'Label_old' })
  // The only message is 20 days old, and covering the folder down to it takes segments 0 to 2.
  expect(readLadder()).toEqual([0, 1, 2])

  // Pruning goes by the accounts it is given, so the account has to leave the map before the list
  // is made from it.
  mailbox.accounts.delete(accountId)
  await _pruneOrphanedAccountRows(mailbox, [...mailbox.accounts.values()], null, 'test')
  expect(readLadder()).toEqual([])
})
