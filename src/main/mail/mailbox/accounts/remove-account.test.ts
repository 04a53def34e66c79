/*
 * Runs account removal against a local backend whose answers can be planned, delayed or refused,
 * and then checks what is left in the database, the settings, the files and the tracked events.
 * Most tests start from a shared helper that takes the Gmail account as the one to leave and
 * Outlook as the one to stay. They differ in what the server says and in what happens meanwhile: a
 * second click, an earlier list, a new binding, a change of user, a restart. Where timing matters,
 * a held answer or a stepped clock fixes the order, so the steps around each wait must not be
 * swapped.
 */
import { hash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { json, refusal } from '#local-backend/answers.ts'
import { removeAccount as removeOnBackend } from '#local-backend/mail/accounts.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { ACCOUNTS_ROUTE, openAccounts, QUIET_MAILBOX } from '#tests/support/mailbox/open-accounts.ts'
import { createImapMailbox, createMailbox, USER } from '#tests/support/mailbox/open-mailbox.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { removeAccount } from './remove-account.ts'

const REMOVAL_ROUTE = 'DELETE /api/vu-zodar/mailbox/accounts/{address}'

/**
 * The removal is called directly on the mailbox with Gmail's address, and the readers query the
 * database and the request log anew at each call, so they can be compared before and after.
 */
const openForRemoval = async () => {
  const opened = await openAccounts()
  const { mailbox, gmail, backend, accountsClock } = opened
  const remove = (retryConfirmed = false) =>
    removeAccount(mailbox, { email: gmail.owner.address, platform: 'gmail', retryConfirmed })
  return {
    ...opened,
    accountId: gmail.accountId,
    remove,
    countDeletes: () => backend.requests.to(REMOVAL_ROUTE).length,
    storedIds: () => opened.query('SELECT id FROM accounts'),
    /** Returns the error code of a removal that reads the list twice. */
    async removeInVain(retryConfirmed = false): Promise<unknown> {
      // The handler is attached at once, because the promise may reject while the clock is being
      // advanced. A removal that succeeds gives undefined here, which matches none of the expected
      // codes.
      const code = remove(retryConfirmed).catch(error => error.code)
      // The clock may move only once the pause of 1000 ms is armed. Advanced earlier, it would
      // leave the removal waiting for a second that nobody adds.
      await waitFor('the pause between the reads', () => accountsClock.armedDelays().includes(1000))
      await accountsClock.advance(1000)
      return code
    },
  }
}

test('two clicks remove once: mail, files and settings go, shared mail stays, and no earlier list restores it', async () => {
  const world = await openForRemoval()
  const { accountId, outlook, service, mailbox, config, query, mailOf, remove } = world
  const [shared] = mailOf(accountId) as string[]
  // Files one Gmail message under an Outlook folder too. Deleting Gmail's mail must then take away
  // Gmail's hold on it and leave the message in Outlook.
  query(
    'INSERT INTO email_folders (email_id, account_id, folder_id, date_ts) VALUES (?, ?, ?, 1)',
    shared ?? '',
    outlook.accountId,
    'shared-folder',
  )
  // Without an entry at this point, the check for undefined after the removal would prove nothing.
  expect(config.getMailboxHintEntry(USER, accountId)).toBeDefined()
  const { attachmentCache } = mailbox
  attachmentCache.openForUser(USER)
  await attachmentCache.put(accountId, 'deleted since', 'contract', Buffer.from('Signed'))
  const stop = world.listWith({})
  const order = Promise.withResolvers<void>()
  // With no cached order, the refresh has to ask for the settings, whose answer is held. It thus
  // stops with a list in hand that still names the account.
  world.api.clearAccountOrderCache()
  world.backend.faults.plan('GET /api/vu-zodar/settings', { heldUntil: order.promise })
  const listCount = world.backend.requests.to(ACCOUNTS_ROUTE).length
  const earlierList = service.refreshAccountsFromServer({ force: true })
  // The request for the list must have arrived before the removal starts; otherwise the list would
  // be one from after it.
  await world.backend.requests.waitFor(ACCOUNTS_ROUTE, listCount + 1)
  stop()

  // Both calls have the same removal key, so the second joins the flight of the first: one DELETE
  // and one notice to the windows.
  await Promise.all([remove(), remove()])
  // The old list is let go last. The removal has raised the refresh generation by then, so the
  // list must not install the account again.
  order.resolve()
  expect((await earlierList).map(({ id }) => id)).not.toContain(accountId)
  expect([world.countDeletes(), world.pushed('onAccountsChanged').length]).toEqual([1, 1])
  expect([mailbox.accounts.has(accountId), mailOf(accountId)]).toEqual([false, []])
  expect(world.storedIds()).not.toContain(accountId)
  expect(mailOf(outlook.accountId)).toContain(shared)
  expect(await attachmentCache.get(accountId, 'deleted since', 'contract')).toBeNull()
  expect(config.getMailboxHintEntry(USER, accountId)).toBeUndefined()
  // Outlook is still registered, so the registry is not empty and the mark for a last mailbox is
  // not set.
  expect(config.didRemoveLastMailboxInApp(USER)).toBe(false)
})

test.each([
  ['503', json({}, 503)],
  ['an old-style "no such account"', json({ status: -2, message: 'account does not exist' })],
])('answered with %s although it is gone, the removal succeeds', async (_name, answer) => {
  const { accountId, backend, remove, storedIds, trackedAs } = await openForRemoval()
  // The account is gone before the DELETE is sent, so the planned answer alone speaks for a
  // failure.
  removeOnBackend(backend.store, accountId)
  backend.faults.plan(REMOVAL_ROUTE, { answer })
  await remove()
  expect(storedIds()).not.toContain(accountId)
  expect(trackedAs('account_remove_succeeded')).toEqual([{ provider: 'gmail' }])
})

test('the stored row of a last account that the server has forgotten is found and deleted', async () => {
  const { accountId, backend, mail, refresh, remove, storedIds, service } = await openForRemoval()
  for (const { accountId } of mail.known) removeOnBackend(backend.store, accountId)
  await refresh()
  // An empty list does not delete stored rows, so the row is still there. The removal has to find
  // its id by address and platform in storage, as the registry no longer offers it.
  expect([storedIds().includes(accountId), await service.hadAnyAccount()]).toEqual([true, true])
  await remove()
  expect([storedIds().includes(accountId), await service.hadAnyAccount()]).toEqual([false, false])
})

test.each(['known', 'forgotten'])('the shared mailbox leaves with the last own one (%s)', async state => {
  const sample = { hasImapMailbox: false, hasSharedMailbox: true }
  const world = await createMailbox({ ...QUIET_MAILBOX, ...sample })
  const { backend, config, mail, mailbox, query, service } = world
  const outlook = mail.of('outlook')
  // Outlook must be the last own account. If Gmail stayed, the removal would leave the shared
  // mailbox to the next refresh.
  removeOnBackend(backend.store, mail.of('gmail').accountId)
  await world.open()
  const shared = service.listKnownAccounts().find(({ isShared }) => isShared)
  // Brings mail into the shared inbox, so that the empty table at the end shows a deletion.
  await service.updateFolderManual(shared?.id ?? '', service.getInboxFolderId(shared?.id ?? ''))
  expect(query('SELECT id FROM emails WHERE account_id = ?', shared?.id ?? '')).not.toEqual([])

  if (state === 'forgotten') {
    removeOnBackend(backend.store, outlook.accountId)
    // After this empty list the shared mailbox can be found through its stored row alone, which
    // names the owner's address.
    expect(await service.refreshAccountsFromServer({ force: true })).toEqual([])
  }
  await removeAccount(mailbox, { email: outlook.owner.address, platform: 'outlook' })
  expect([query('SELECT id FROM accounts'), query('SELECT id FROM emails')]).toEqual([[], []])
  expect(config.didRemoveLastMailboxInApp(USER)).toBe(true)
})

test('a removal without proof deletes nothing, and is sent again only after the user has heard "still there"', async () => {
  const { accountId, backend, remove, removeInVain, countDeletes, mailOf, trackedAs } = await openForRemoval()
  const mail = mailOf(accountId)
  backend.faults.plan(REMOVAL_ROUTE, { answer: json({}, 403) })
  await expect(remove()).rejects.toMatchObject({ status: 403 })
  expect(trackedAs('account_remove_failed')).toEqual([{ provider: 'gmail', reason: 'VURaziError' }])

  backend.faults.plan(REMOVAL_ROUTE, { answer: json({}, 408) })
  backend.faults.plan(ACCOUNTS_ROUTE, { answer: json({}, 400) })
  // Traces the count of DELETE requests: the 403 makes one and the 408 a second. The next two
  // calls send none, not even the one with retryConfirmed, since the user had heard only
  // "unconfirmed" before it. Once "still present" has been reported, the confirmed call below
  // sends the third.
  expect(await removeInVain()).toBe('account-remove-unconfirmed')
  expect(await removeInVain(true)).toBe('account-remove-still-present')
  expect(await removeInVain()).toBe('account-remove-still-present')
  expect([countDeletes(), mailOf(accountId)]).toEqual([2, mail])
  await remove(true)
  expect([countDeletes(), mailOf(accountId)]).toEqual([3, []])
})

test('added again during the clean-up, it keeps its settings and gets no change of the old binding', async () => {
  const world = await openForRemoval()
  const { accountId, gmail, service, mailbox, config, mail, troubles } = world
  const { opsService } = world.stores()
  const [old, fresh] = gmail.messages.filter(
    ({ id, starred }) => !starred && world.mailOf(accountId).includes(id),
  )
  // Stops the account's queue worker, so the star stays queued as a change of the old binding.
  await opsService.removeFiber(accountId)
  await opsService.toggleStar({ accountId, emailId: old?.id ?? '', isStarred: true })
  const accounts = service.listKnownAccounts()

  const removal = world.remove()
  // The account leaves the registry when the local clean-up begins, after the server has
  // confirmed. Registering it again from here on falls into the middle of that clean-up.
  while (mailbox.accounts.has(accountId)) await new Promise(setImmediate)
  mail.reconnect(accountId)
  troubles.clear()
  // Registering also tells the cache that the account is back. The removal sees this and returns
  // before it forgets the settings.
  service.registerAccounts(accounts)
  await removal
  expect(mailbox.accounts.has(accountId)).toBe(true)
  expect(config.getMailboxHintEntry(USER, accountId)).toBeDefined()

  await world.syncInbox(accountId)
  await opsService.toggleStar({ accountId, emailId: fresh?.id ?? '', isStarred: true })
  await waitFor('the new change to leave', () => gmail.find(fresh?.id ?? '')?.starred)
  // The newer change has arrived, so the queue is running again, and the old one has still not
  // been sent.
  expect(gmail.find(old?.id ?? '')?.starred).toBe(false)
})

test('a primary mailbox that is removed and added again is no longer the first', async () => {
  const { accountId, api, mail, outlook, refresh, remove, service } = await openForRemoval()
  // Puts Gmail first on the server, so its place is a stored one that the removal has to clear.
  await api.reorderAccounts([accountId, outlook.accountId])
  await refresh()
  expect(service.listKnownAccounts()[0]?.id).toBe(accountId)
  await remove()
  mail.reconnect(accountId)
  await refresh('oauth-bind')
  expect(service.listKnownAccounts()[0]?.id).toBe(outlook.accountId)
})

// The wording of each row steers the test: "without proof", "names", "last", "start" and "second"
// each switch on a step below. Rewording a row can change what it runs.
test.each([
  ['a removal that has worked without proof', 'deleted'],
  ['a removal without proof, a list that names the account and one that lacks it', 'kept'],
  ['one list that lacks the account', 'kept'],
  ['a second such list', 'deleted'],
  ['the first list since a start', 'kept'],
  ['the second list since a start', 'deleted'],
  ['the second list since a start, which lacks the last mailbox too', 'deleted'],
])('after %s, its waiting changes are %s', async (how, fate) => {
  const world = await openForRemoval()
  const { accountId, gmail, backend, mail, mailbox, query } = world
  const { opsService } = world.stores()
  const unstarred = gmail.messages.find(({ id, starred }) => !starred && world.mailOf(accountId).includes(id))
  await opsService.removeFiber(accountId)
  await opsService.toggleStar({ accountId, emailId: unstarred?.id ?? '', isStarred: true })
  // Moves the change ten minutes ahead (600,000 ms), so a worker that a refresh starts again does
  // not send it before the check.
  query('UPDATE op_queue SET next_retry_at = ?', Date.now() + 600_000)
  if (how.includes('without proof')) {
    backend.faults.plan(REMOVAL_ROUTE, { answer: json({}, 408) })
    await world.removeInVain()
  }
  if (how.includes('names')) await world.refresh()
  const removed = how.includes('last') ? [...mail.known] : [gmail]
  for (const account of removed) removeOnBackend(backend.store, account.accountId)
  // Opening again brings the first list of the new start. Otherwise a refresh that is already
  // running is awaited, so that it is not counted as an extra list.
  if (how.includes('start')) {
    await world.service.close()
    await world.open()
  } else await (mailbox.accountsRefreshInFlight ?? world.refresh())
  if (how.includes('second')) await world.refresh()
  expect(mailbox.accounts.has(accountId)).toBe(false)
  await expect.poll(() => query('SELECT op_type FROM op_queue')).toEqual(fate === 'kept' ? ['star'] : [])
})

test('a failed message can be moved to Drafts also when its account was removed for a while', async () => {
  const world = await openForRemoval()
  const { accountId, gmail, backend, mail, query } = world
  const { opsService } = world.stores()
  // The refused send turns the message into a failed one that is shown among the drafts.
  backend.faults.plan('POST /api/vu-zodar/emails/send', { answer: refusal(422, 'no_recipients') })
  const message = composeData({ accountId, accountEmail: gmail.owner.address, subject: 'Unsent' })
  const opId = await opsService.queueSend(message)
  const listDrafts = () => query(`SELECT subject FROM emails WHERE draft_state IS NOT NULL OR is_draft = 1`)
  await expect.poll(listDrafts).toContain('Unsent')
  await world.remove()
  expect(listDrafts()).not.toContain('Unsent')
  mail.reconnect(accountId)
  await world.refresh()
  // The operation has outlived the removal, which took the draft's row. Discarding it has to write
  // that row anew.
  expect(await opsService.discardOp(opId)).toBe(true)
  expect(listDrafts()).toContain('Unsent')
})

test('a removal that ends after a change of user touches nothing of the next one', async () => {
  const { accountId, backend, remove, open, mailbox, mailOf, pushed } = await openForRemoval()
  const answer = Promise.withResolvers<void>()
  backend.faults.plan(REMOVAL_ROUTE, { heldUntil: answer.promise })
  const removal = remove()
  // The user must change while the DELETE is on its way. The removal then finds another session
  // after the answer and returns before any local clean-up.
  await backend.requests.waitFor(REMOVAL_ROUTE)
  await open('next')
  answer.resolve()
  await removal
  expect([mailbox.accounts.has(accountId), pushed('onAccountsChanged')]).toEqual([true, []])
  expect(mailOf(accountId)).not.toEqual([])
})

test.each(['whole', 'cut short'])(
  'an IMAP account leaves no login, no sent mail and no row after a %s removal',
  async how => {
    const world = await createImapMailbox(QUIET_MAILBOX)
    const { accountId, account, api, service, mailbox, backend, userDataFolder } = world
    const logins = () =>
      readdirSync(join(userDataFolder, 'mail-credentials'), { recursive: true }).filter(name =>
        String(name).endsWith('.enc'),
      )
    await world.open()
    expect(logins()).toHaveLength(1)
    // The folder name must match the one that the app derives: the user's id, then the SHA-256 of
    // the account id in hex.
    const copies = join(userDataFolder, 'unfiled-copies', backend.store.user.id, hash('sha256', accountId))
    mkdirSync(copies, { recursive: true })
    writeFileSync(join(copies, 'sent.eml'), 'Hello')
    // In the "cut short" case just the server forgets the account. Login, copy and row are still
    // on the device, and the next start has to clear them.
    if (how === 'whole') {
      await removeAccount(mailbox, { email: account.address, platform: 'imap' })
      expect(logins()).toEqual([])
    } else removeOnBackend(backend.store, accountId)

    await service.close()
    api.startNativeMail(backend.store.user.id, userDataFolder)
    await world.open()
    expect([mailbox.accounts.has(accountId), logins(), existsSync(copies)]).toEqual([false, [], false])
    expect(world.query('SELECT id FROM accounts')).not.toContain(accountId)
  },
)
