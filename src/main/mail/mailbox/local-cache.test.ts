/*
 * Checks the clearing of the local cache from refusal to recovery, then the measuring of its size.
 * The refusal tests write unsent work, or make the accounts unavailable, and expect the mailbox to
 * stay usable. The later ones let the folder be deleted and follow what must outlive it: sent
 * copies that no server has, and the setting for unified categories. Since a clearing closes the
 * mailbox and opens it anew, the stores have to be fetched again after it.
 */
import { existsSync, mkdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { isLocalImapSentCopy } from '#shared/mail/local-imap-rows.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { createMailbox, openMailbox, USER } from '#tests/support/mailbox/open-mailbox.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { walkDirSize } from './local-cache.ts'

type Stores = ReturnType<Awaited<ReturnType<typeof openMailbox>>['stores']>

const QUIET = { messagesPerMailbox: 20, longPollOptions: { enabled: false } }
/** An account that is not registered, so nothing of it is sent. */
const accountId = 'imap-ada@post.example'
const row = { accountId, platform: 'imap', date: '2026-03-01T10:00:00.000Z', subject: 'Plans' }

const enqueueSend = async ({ opQueueStorage }: Stores) =>
  (
    await opQueueStorage.enqueue({
      accountId,
      emailId: null,
      opType: 'send',
      apply: { composeData: composeData() },
    })
  ).opId

/**
 * Leaves the change dead in the queue, passing through the running state first.
 */
const refuse = async ({ opQueueStorage }: Stores, opId: string) => {
  await opQueueStorage.markRunning(opId)
  await opQueueStorage.markDead(opId, 'refused')
}

test.each<[string, string, (stores: Stores) => Promise<unknown>]>([
  ['a queued change', 'waiting_change', enqueueSend],
  [
    'a running change',
    'waiting_change',
    async stores => stores.opQueueStorage.markRunning(await enqueueSend(stores)),
  ],
  [
    'a dead send',
    'failed_send',
    async stores => {
      // The account is stored for this case. A dead change does not block by itself: a later test
      // leaves a dead star change, without storing its account, and the clearing goes through.
      await stores.storage.setAccount({ id: accountId })
      await refuse(stores, await enqueueSend(stores))
    },
  ],
  [
    'a message whose send has failed',
    'failed_send',
    async ({ storage }) => {
      // The failed state belongs to the message itself here. No change is queued, so the check has
      // to look at the drafts as well as at the queue.
      await storage.setEmail({ ...row, accountId: 'gmail-ada@post.example', id: 'failed' }, ['DRAFT'])
      await storage.setEmailDraftState('failed', 'send_failed')
    },
  ],
  [
    'a pending draft',
    'pending_draft',
    async ({ storage }) => storage.setPendingDraft('draft', (await storage.getAccounts())[0]?.id ?? '', {}),
  ],
  [
    'a local IMAP draft',
    'local_draft',
    ({ storage }) => storage.setEmail({ ...row, id: 'draft', isDraft: true }, ['Drafts']),
  ],
])('clearing is refused for %s, and the mailbox stays as it is', async (_, reason, write) => {
  const { service, stores, pushed } = await openMailbox(QUIET)
  const before = stores()
  await write(before)
  await expect(service.clearLocalCache()).rejects.toThrow(reason)
  // The same sync manager shows that the refusal came before anything was closed, and no push
  // means that the windows were not told to list their accounts again.
  expect(service.syncManager).toBe(before.syncManager)
  expect(pushed('onAccountsChanged')).toEqual([])
})

test('nothing is cleared while the mail could not be fetched again', async () => {
  const { service, backend, pushed } = await openMailbox(QUIET)
  backend.faults.plan('GET /api/vu-zodar/mailbox/accounts', { answer: refusal(400, 'Out of order') }, 9)
  // The unsent-work check passes here, and the clearing stops at the refresh of the accounts,
  // which still comes before the closing.
  await expect(service.clearLocalCache()).rejects.toThrow('accounts_unavailable')
  expect([service.listKnownAccounts().length > 0, pushed('onAccountsChanged')]).toEqual([true, []])
})

test('a draft that is written while the services stop is not deleted either', async () => {
  const { service, mailbox, mail, stores } = await openMailbox(QUIET)
  const { storage } = stores()
  const { accountId } = mail.of('gmail')
  // The draft appears only once the closing signal fires, after the first check has passed. Only
  // the second check, made when the services have stopped, can find it.
  mailbox.closing.signal.addEventListener('abort', () => void storage.setPendingDraft('late', accountId, {}))
  await expect(service.clearLocalCache()).rejects.toThrow('pending_draft')
  // By now the mailbox has been closed and opened again in spite of the refusal, so the stores are
  // fetched anew.
  expect(await stores().storage.hasPendingDraft('late')).toBe(true)
})

test('a cleared cache keeps only the sent copies that no server has, and fills again', async () => {
  const { service, mailbox, stores, mail, clock, query, fileOf, pushed } = await openMailbox(QUIET)
  const { storage, opQueueStorage, syncManager } = stores()
  await syncManager.updateFolder(mail.of('gmail').accountId, 'INBOX')
  const id = '<vedovud.1@post.example>'
  await storage.setEmail({ ...row, id, messageId: id, localSmtpSent: true, htmlBody: '<p>Monday</p>' }, [
    'Sent',
  ])
  // Unlike the local draft above, whose id has no `imap:` prefix, this draft does not block the
  // clearing, and it is deleted with the rest.
  await storage.setEmail({ ...row, id: 'imap:server-draft', isDraft: true }, ['Drafts'])
  const { opId } = await opQueueStorage.enqueue({
    accountId,
    emailId: 'any',
    opType: 'star',
    apply: { isStarred: true },
  })
  await refuse(stores(), opId)
  // A file beside the database shows that the whole folder goes, not just the database files.
  const attachment = join(dirname(fileOf()), 'attachment')
  writeFileSync(attachment, 'bytes')
  mailbox.unifiedCategoriesEnabled = true

  await service.clearLocalCache()
  expect([query('SELECT id FROM emails'), existsSync(attachment)]).toEqual([[id], false])
  expect(pushed('onAccountsChanged')).toHaveLength(1)
  expect(mailbox.unifiedCategoriesEnabled).toBe(true)

  await mailbox.accountsRefreshInFlight
  clock.advance(30_000)
  // The kept copy belongs to an account that is not registered, so it adds one account id of its
  // own. Having more ids than mail servers therefore means that each server's inbox has arrived.
  await waitFor(
    'the inboxes to fill',
    () => query('SELECT DISTINCT account_id FROM emails').length > mail.all.length,
  )
  // The copy must still count as local after the refill, with its body and its folder intact.
  const copy = await stores().storage.getEmail(id)
  expect([isLocalImapSentCopy(copy), copy?.htmlBody]).toEqual([true, '<p>Monday</p>'])
  expect(query('SELECT folder_id FROM email_folders WHERE email_id = ?', id)).toEqual(['Sent'])
})

test('after a clearing the user can try again to open the mailbox, and has the sent copies then', async () => {
  const { service, mailbox, stores, query, fileOf, open } = await openMailbox(QUIET)
  const id = '<vedovud.2@post.example>'
  const sent = { ...row, id, messageId: id, localSmtpSent: true, textBody: 'On Monday' }
  await stores().storage.setEmail(sent, ['Sent'])
  const { getDatabaseOptions } = mailbox
  // Works as long as the folder exists, because the clearing needs these options to find what it
  // deletes. It throws once the folder is gone, so the deletion succeeds and the reopening fails.
  const failOnceDeleted = () => {
    if (!existsSync(dirname(fileOf()))) throw new Error('The disk is full')
    return getDatabaseOptions()
  }
  const lost: string[] = []
  const onDatabaseLost = (userId: string) => void lost.push(userId)
  Object.assign(mailbox, { getDatabaseOptions: failOnceDeleted, onDatabaseLost })
  mailbox.unifiedCategoriesEnabled = true
  await expect(service.clearLocalCache()).rejects.toThrow('The disk is full')
  expect(lost).toEqual([USER])
  // A second failed try must not use up the copies that were put aside.
  await expect(service.reopenForUser(USER)).rejects.toThrow('The disk is full')
  Object.assign(mailbox, { getDatabaseOptions })
  await service.reopenForUser(USER)
  // The setting was put back on the mailbox even though the clearing failed, and this opening kept
  // it.
  expect(mailbox.unifiedCategoriesEnabled).toBe(true)

  // Opening twice more shows that the copy is neither lost nor doubled once it has been put back.
  for (const _ of ['the next opening', 'one more']) {
    await service.close()
    await open()
    expect(query('SELECT id FROM emails')).toEqual([id])
    expect((await stores().storage.getEmail(id))?.textBody).toBe('On Monday')
  }
})

test('size and earlier accounts are known only while the mailbox is open', async () => {
  const { service, config, open, fileOf, pushes } = await createMailbox(QUIET)
  await service.clearLocalCache()
  // With no mailbox open, clearing returns quietly and tells the windows nothing.
  expect([service.getDbSizeBytes(), await service.hadAnyAccount(), pushes]).toEqual([-1, false, []])

  await open()
  // Each call returns the previous measurement and starts the next, so the size has to be polled.
  // It exceeds the database file because the files beside it are added.
  await waitFor('the size with the journal', () => service.getDbSizeBytes() > statSync(fileOf()).size)
  expect(await service.hadAnyAccount()).toBe(true)
  config.markLastMailboxRemovedInApp(USER)
  // The mark for the last removed mailbox overrides the accounts still stored.
  expect(await service.hadAnyAccount()).toBe(false)
  await service.close()
  expect(service.getDbSizeBytes()).toBe(-1)
})

test('the size of a folder counts nested files and follows no link', async () => {
  const folder = temporaryFolder()
  mkdirSync(join(folder, 'inner'))
  writeFileSync(join(folder, 'one'), '123')
  writeFileSync(join(folder, 'inner/two'), '4567')
  // The link points back to its own ancestor, so following it would never end. The total is 3 + 4
  // = 7 bytes, and a missing folder counts as 0 instead of failing.
  symlinkSync(folder, join(folder, 'inner/loop'))
  expect([await walkDirSize(folder), await walkDirSize(join(folder, 'missing'))]).toEqual([7, 0])
})
