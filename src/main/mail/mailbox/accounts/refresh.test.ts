/*
 * Checks against a simulated backend and mail servers what a refresh of the account list does to
 * the registry, the stored rows, the mail and the pushes to the windows. A test opens a mailbox,
 * changes the backend's state or plans an answer for one of its routes, refreshes, and compares
 * what is left with what was there before. Refreshes are mostly forced, because the minimum
 * interval would otherwise answer from the registry without a request. Work that a refresh starts
 * without awaiting it is polled for, and time moves only where a test advances the mailbox's
 * clock.
 */
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { accountTroubles } from '#local-backend/mail/accounts.ts'
import { flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openWithoutStream } from '#tests/support/mailbox/listed-mail.ts'
import { createImapMailbox, createMailbox, openMailbox, USER } from '#tests/support/mailbox/open-mailbox.ts'
import { SAVE_ROUTE } from '#tests/support/queue/open-composer.ts'
import { deleteDraftViaOps, upsertDraft } from '../drafts/draft-writes.ts'
import { _findPersistedAccountId } from './hydration.ts'
import { refreshAccounts } from './listing.ts'
import { _withAccountsPreservedDuringRefresh } from './refresh.ts'

const ACCOUNTS_ROUTE = 'GET /api/vu-zodar/mailbox/accounts'
/**
 * Long polling is off, so no change stream picks up a change between two steps of a test.
 */
const QUIET = { messagesPerMailbox: 20, longPollOptions: { enabled: false } }
const FORCED = { force: true }

const openWithMail = async () => {
  const opened = await openMailbox(QUIET)
  const { service, mail, query, backend } = opened
  const [gmail, outlook] = [mail.of('gmail').accountId, mail.of('outlook').accountId]
  // Both accounts need stored mail, or a later check that nothing was lost would hold for empty
  // lists too.
  for (const accountId of [gmail, outlook])
    await service.updateFolderManual(accountId, service.getInboxFolderId(accountId))
  return {
    ...opened,
    gmail,
    outlook,
    // Counts from the start, with the requests of the opening included, so callers compare two
    // readings or add to one.
    countLists: () => backend.requests.to(ACCOUNTS_ROUTE).length,
    mailOf: (accountId: string) => query('SELECT id FROM emails WHERE account_id = ? ORDER BY id', accountId),
    /** Lists the backend's rows with other fields. */
    listWith: (fields: object) =>
      ok({
        accounts: service
          .listKnownAccounts()
          .map(({ id, email, platform }) => ({ id, email, platform, ...fields })),
      }),
  }
}

test('a failure, a malformed row or empty folder lists remove no account, folder or mail', async () => {
  const { service, backend, pushed, gmail, outlook, mailOf, listWith, stores } = await openWithMail()
  // A missing `groups` counts as an empty one, so an answer with `groups: []` does not look like a
  // change.
  const folderIds = (accounts: ReturnType<typeof service.listKnownAccounts>) =>
    accounts.map(({ id, folders, groups }) => [
      id,
      flattenAccountFolders(folders).map(folder => folder.id),
      groups ?? [],
    ])
  const before = { folders: folderIds(service.listKnownAccounts()), mail: [mailOf(gmail), mailOf(outlook)] }
  expect(before.mail.every(ids => ids.length > 0)).toBe(true)

  const gmailRow = { id: gmail, email: service.getAccountEmail(gmail), platform: 'gmail' }
  // The first answer fails as a whole, the second has a row without an address and a platform, and
  // the third is a good list whose folder lists are empty. Only the third may be announced as the
  // server's.
  for (const [answer, source] of [
    [json({}, 500), undefined],
    [ok({ accounts: [gmailRow, { id: outlook }] }), undefined],
    [listWith({ folders: { primary: [], more: [] }, groups: [] }), 'server'],
  ] as const) {
    // Read before the refresh, so that the slice below holds the pushes of this round alone and
    // proves that there is exactly one.
    const pushCount = pushed('onAccountsUpdated').length
    const stop = backend.faults.plan(ACCOUNTS_ROUTE, { answer }, Infinity)
    expect(folderIds(await service.refreshAccountsFromServer(FORCED))).toEqual(before.folders)
    stop()
    // A failure is not announced as the server's list, or an empty list would be one too.
    const accounts = service.listKnownAccounts()
    // `toEqual` treats an undefined `source` like a missing one, which is what the failure branch
    // of `runRefresh` sends.
    expect(pushed('onAccountsUpdated').slice(pushCount)).toEqual([{ accounts, source }])
    expect(await stores().storage.getAccounts()).toHaveLength(before.folders.length)
    expect([mailOf(gmail), mailOf(outlook)]).toEqual(before.mail)
  }
})

test('an unreadable entry does not keep other accounts from a new device, and its own account loses nothing', async () => {
  const { open, service, mail, backend, pushed } = await createMailbox(QUIET)
  const rows = (['gmail', 'outlook', 'imap'] as const).map(platform => {
    const { accountId, owner } = mail.of(platform)
    return { id: accountId, email: owner.address, platform, profile: 'custom' }
  })
  const ids = rows.map(({ id }) => id)
  // Plans the answer for the length of one refresh only. Without an answer, the backend lists the
  // accounts it really has.
  const idsAfter = async (refresh: () => Promise<unknown>, answer?: ReturnType<typeof ok>) => {
    const stop = answer && backend.faults.plan(ACCOUNTS_ROUTE, { answer }, Infinity)
    await refresh()
    stop?.()
    return service.listKnownAccounts().map(({ id }) => id)
  }
  const refresh = () => service.refreshAccountsFromServer(FORCED)
  // Only the platform is spoiled. The id stays readable, so an account that is already known can
  // still be matched to its entry.
  const unreadable = rows.map(row => (row.platform === 'outlook' ? { ...row, platform: 'new kind' } : row))
  const isFromServer = () => pushed('onAccountsUpdated').at(-1)?.source

  // On a new device nothing is known of the unreadable account, so it is left out while the two
  // others appear.
  expect(await idsAfter(open, ok({ accounts: unreadable }))).toEqual([ids[0], ids[2]])
  expect(await idsAfter(refresh)).toEqual(ids)
  // The refresh before has made all three known, so the same unreadable entry now costs nothing.
  expect(await idsAfter(refresh, ok({ accounts: unreadable }))).toEqual(ids)
  expect(isFromServer()).toBe('server')
  expect(await idsAfter(refresh, ok({ accounts: [] }))).toEqual([])
  // The registry was just emptied, yet the account is back: `readKnown` in `runRefresh` hands over
  // the stored accounts as well as the registered ones.
  expect(await idsAfter(refresh, ok({ accounts: unreadable }))).toEqual(ids)
  // The lost id may be that of any account which is missing.
  expect(await idsAfter(refresh, ok({ accounts: [rows[0], { ...rows[1], id: '' }, rows[2]] }))).toEqual(ids)
  // No source means that the failure branch made the last push. The list was rejected as a whole,
  // and the ids are those of the registry as it stood.
  expect(isFromServer()).toBeUndefined()
})

test('the windows are told once of an account that was added on another device', async () => {
  const { service, backend, pushed } = await openMailbox(QUIET)
  // This answer serves one refresh. The next one gets the real list, whose accounts then look as
  // if they had just been added elsewhere.
  backend.faults.plan(ACCOUNTS_ROUTE, { answer: ok({ accounts: [] }) })
  await service.refreshAccountsFromServer(FORCED)
  // The opening has filled the registry too, and neither that nor a shrinking list counts as an
  // addition.
  expect(pushed('onAccountsChanged')).toEqual([])
  await service.refreshAccountsFromServer(FORCED)
  await service.refreshAccountsFromServer(FORCED)
  // The second refresh brings back several accounts with a single push. The third finds them all
  // registered and sends none.
  expect(pushed('onAccountsChanged')).toHaveLength(1)
})

test('a list without any account empties the registry and keeps what is stored', async () => {
  const { service, mailbox, backend, gmail, mailOf } = await openWithMail()
  const [email, before] = [service.requireAccountEmail(gmail), mailOf(gmail)]
  backend.faults.plan(ACCOUNTS_ROUTE, { answer: ok({ accounts: [] }) })
  expect(await service.refreshAccountsFromServer(FORCED)).toEqual([])
  expect(() => service.requireAccountEmail(gmail)).toThrow()
  expect(mailOf(gmail)).toEqual(before)
  // The platform is matched without regard to case, but it has to match: the same address under
  // another platform finds nothing.
  expect(await _findPersistedAccountId(mailbox, email, 'GMAIL')).toBe(gmail)
  expect(await _findPersistedAccountId(mailbox, email, 'outlook')).toBeNull()
})

test('an account that a good list lacks loses its mail, except what another holds too, and can come back', async () => {
  const { service, mailbox, mail, gmail, outlook, mailOf, stores, query } = await openWithMail()
  const { storage, syncManager } = stores()
  mailbox.attachmentCache.openForUser(USER)
  await mailbox.attachmentCache.put(gmail, 'mail', 'contract', Buffer.from('Signed'))
  const others = mailOf(outlook)
  const both = { id: 'both', subject: 'For both', date: '2026-03-01T10:00:00.000Z' }
  // One message id is stored under both accounts, so a removal that went by the id alone would
  // also take the copy that has to stay.
  await storage.setEmail({ ...both, accountId: outlook }, [service.getInboxFolderId(outlook)])
  await storage.setEmail({ ...both, accountId: gmail }, ['INBOX'])

  mail.disconnect(gmail)
  await service.refreshAccountsFromServer(FORCED)
  expect(query('SELECT id FROM accounts')).not.toContain(gmail)
  expect(syncManager.mailboxAccounts.map(({ id }) => id)).not.toContain(gmail)
  expect(mailOf(gmail)).toEqual([])
  expect(await mailbox.attachmentCache.get(gmail, 'mail', 'contract')).toBeNull()
  // Sorted on both sides, because `both` is appended to the earlier ids and need not be last in
  // the query's order.
  expect(mailOf(outlook).toSorted()).toEqual([...others, 'both'].toSorted())

  mail.reconnect(gmail)
  await service.refreshAccountsFromServer(FORCED)
  // The account comes back without its old rows, so its mail has to be fetched anew before there
  // is any to find.
  await service.updateFolderManual(gmail, 'INBOX')
  expect(mailOf(gmail)).not.toEqual([])
})

test.for(['imap', 'gmail'] as const)('unsaved drafts stay until a second list lacks %s', async provider => {
  const { service, mailbox, mail, mailOf, backend, open } = await openWithMail()
  // Every save is refused, so the draft exists only on this device and losing the row would lose
  // the text.
  backend.faults.plan(SAVE_ROUTE, { answer: json({}, 503) }, 99)
  const { accountId, owner } = mail.of(provider)
  const draft = composeData({ accountId, accountEmail: owner.address })
  const { emailId } = await upsertDraft(mailbox, draft)
  const kept: boolean[] = []
  // The first list without the account spares the draft, and the reconnect ends that count. The
  // list read at the start is again a first one, so the draft survives it. The last step changes
  // nothing and merely refreshes, which makes a second list in a row, and the draft goes.
  for (const change of ['disconnect', 'reconnect', 'disconnect at a start', null] as const) {
    if (change === 'disconnect at a start') {
      // Closed before the disconnect, so that the refresh at the opening is the first to miss the
      // account.
      await service.close()
      mail.disconnect(accountId)
      await open()
    } else {
      if (change) mail[change](accountId)
      await service.refreshAccountsFromServer(FORCED)
    }
    kept.push(mailOf(accountId).includes(emailId))
  }
  expect(kept).toEqual([true, true, true, false])
})

test('a lease keeps an unlisted account until its last holder ends; a listed address replaces a provisional row', async () => {
  const { service, mailbox, mail, gmail, outlook } = await openWithMail()
  const known = service.listKnownAccounts()
  // A second row with the address of a listed account under another id, as if the backend had not
  // yet confirmed it.
  const provisional = known
    .filter(({ id }) => id === outlook)
    .map(row => ({ ...row, id: 'outlook-new', provisional: true as const }))
  service.registerAccounts([...known, ...provisional])
  mail.disconnect(gmail)
  const refreshedIds = async () => (await service.refreshAccountsFromServer(FORCED)).map(({ id }) => id)

  // Two holders share the lease on the Gmail account. The inner one ends by throwing, and must
  // take only its own symbol out of the set, or the refresh that follows would drop the account.
  const held = await _withAccountsPreservedDuringRefresh(mailbox, [gmail, 'outlook-new'], async () => {
    await expect(
      _withAccountsPreservedDuringRefresh(mailbox, [gmail], () => Promise.reject(new Error('no'))),
    ).rejects.toThrow('no')
    return refreshedIds()
  })
  expect(held).toContain(gmail)
  // Its lease does not help, because `mergeWithRegistry` skips a provisional row once its address
  // is listed.
  expect(held).not.toContain('outlook-new')
  expect(await refreshedIds()).not.toContain(gmail)
})

test('unforced refreshes wait for a minimum time and share a request; a forced one makes its own', async () => {
  const { service, mailbox, backend, clock, countLists, stores } = await openWithMail()
  // Otherwise the scheduler could add list requests of its own to the counts.
  stores().scheduler.stop()
  const requestsOf = async (...forced: readonly boolean[]) => {
    const before = countLists()
    await Promise.all(forced.map(force => service.refreshAccountsFromServer({ force })))
    return countLists() - before
  }
  // Measured rather than assumed, so the checks below do not depend on how many requests one
  // refresh makes.
  const perRefresh = await requestsOf(true)
  expect(await requestsOf(false)).toBe(0)
  clock.advance(60_000)
  // The two unforced calls share one refresh. Both forced ones wait for it, then the first starts
  // another and the second joins that, which makes two refreshes for four calls.
  expect(await requestsOf(false, false, true, true)).toBe(2 * perRefresh)

  // Lets the minimum interval pass, so that later only the back-off can hold an unforced refresh
  // back.
  clock.advance(60_000)
  const stop = backend.faults.plan(ACCOUNTS_ROUTE, { answer: json({}, 500) }, Infinity)
  // The ceiling doubles from 15 s with each failure. The sixth would be 15 s * 32 = 480 s and is
  // cut to 300 s. The random part keeps the rest between half the ceiling and all of it.
  for (const ceilingMs of [15_000, 30_000, 60_000, 120_000, 240_000, 300_000]) {
    await requestsOf(true)
    const backoffMs = mailbox.accountsRefreshBackoffUntil - clock.now()
    expect(backoffMs).toBeGreaterThanOrEqual(ceilingMs / 2)
    expect(backoffMs).toBeLessThanOrEqual(ceilingMs)
  }
  stop()
  expect(await requestsOf(false)).toBe(0)
  // An hour back, the rest seems longer than the 300 s cap and the last success lies in the
  // future. Both are ignored, or refreshes would stop for an hour.
  clock.advance(-3_600_000)
  expect(await requestsOf(false)).toBe(perRefresh)
  clock.advance(60_000)
  expect(await requestsOf(false)).toBe(perRefresh)
  // No back-off is left after the successes, so here the negative age alone has to allow the
  // refresh.
  clock.advance(-3_600_000)
  expect(await requestsOf(false)).toBe(perRefresh)
})

test.each([
  ['answer', {}],
  ['failure', { answer: json({}, 500) }],
])('the %s that arrives after the close changes nothing', async (_, fault) => {
  const { service, mailbox, backend, pushed, countLists } = await openWithMail()
  const held = Promise.withResolvers<void>()
  backend.faults.plan(ACCOUNTS_ROUTE, { ...fault, heldUntil: held.promise })
  // Computed before the refresh starts, since its own request would otherwise be counted as an
  // earlier one.
  const requested = backend.requests.waitFor(ACCOUNTS_ROUTE, countLists() + 1)
  const refresh = service.refreshAccountsFromServer(FORCED)
  // The request has to be out before the close, or the refresh would end at the session check and
  // never receive an answer.
  await requested
  await service.close()
  const pushCount = pushed('onAccountsUpdated').length
  held.resolve()
  expect(await refresh).toEqual([])
  expect(pushed('onAccountsUpdated')).toHaveLength(pushCount)
  // A failure that belongs to the closed session must not delay the first refresh of the next one.
  expect(mailbox.accountsRefreshBackoffUntil).toBe(0)
})

test("the user's order holds, and a degraded provider is marked without being held back", async () => {
  const { service, mailbox, api, backend, gmail, outlook, pushed } = await openWithMail()
  const inboxId = service.getInboxFolderId(outlook)
  await api.reorderAccounts([outlook])
  // Without this the refresh could take the order from the cache and not show that it was stored.
  api.clearAccountOrderCache()
  backend.store.of(accountTroubles).set(outlook, { degradedReason: 'slow' })
  const accounts = await service.refreshAccountsFromServer(FORCED)
  expect(accounts.map(({ id }) => id).slice(0, 2)).toEqual([outlook, gmail])
  expect(service.getInboxFolderId(outlook)).toBe(inboxId)
  expect(pushed('onProviderHealthChanged').at(-1)?.degraded).toMatchObject([
    { accountId: outlook, reason: 'slow' },
  ])
  // `recordProviderOutages` passes `backoff: false`: the windows show the trouble, but requests
  // for the account go on.
  expect(mailbox.rateLimitGate.isThrottled(outlook)).toBe(false)
})

test('the order from another device applies once the user is back, and stays while the server does not send one', async () => {
  const { service, api, backend, gmail, outlook } = await openWithMail()
  await service.refreshAccountsFromServer(FORCED)
  await api.reorderAccounts([outlook, gmail])
  const listFirst = async (reason: string) =>
    (await service.refreshAccountsFromServer({ force: true, reason }))[0]?.id
  expect(await listFirst('window-focus')).toBe(outlook)
  // The failure must not turn into an empty order, for which `runRefresh` would fall back to the
  // order of the backend's list.
  backend.faults.plan('GET /api/vu-zodar/settings', { answer: json({}, 500) })
  expect(await listFirst('window-focus')).toBe(outlook)
})

test('a refresh by hand shows at once what another device has made of the folders of an IMAP account', async () => {
  const world = await createImapMailbox(QUIET)
  const { service, mailbox, accountId, connectOtherClient } = world
  const other = await connectOtherClient()
  await openWithoutStream(world)
  await other.mailboxCreate('Receipts')
  expect(await refreshAccounts(mailbox)).toMatchObject({ refreshed: true })
  const [imap] = service.listKnownAccounts().filter(({ id }) => id === accountId)
  expect(flattenAccountFolders(imap?.folders).map(({ id }) => id)).toContain('Receipts')
})

test('an IMAP folder that was renamed elsewhere leaves none of its mail behind, which would be there twice', async () => {
  const world = await createImapMailbox(QUIET)
  const { service, accountId, clock, query, connectOtherClient } = world
  const other = await connectOtherClient()
  await other.mailboxCreate('Bills')
  await other.append('Bills', plainMessage('Rent'))
  await openWithoutStream(world)
  await service.updateFolderManual(accountId, 'Bills')
  await other.mailboxRename('Bills', 'Receipts')
  // The message is now stored under both names, because nothing has told the mailbox yet that the
  // old folder is gone.
  await service.updateFolderManual(accountId, 'Receipts')
  const readFolders = () =>
    query('SELECT folder_id FROM email_folders WHERE account_id = ? ORDER BY 1', accountId)
  expect(readFolders()).toEqual(['Bills', 'Receipts'])

  // Opening the folder under its old name makes the folders load again.
  clock.advance(60_000)
  // The call fails because the server no longer has that name. The clean-up of the old rows runs
  // in the background, hence the poll.
  await expect(service.updateFolderManual(accountId, 'Bills')).rejects.toThrow()
  await expect.poll(readFolders).toEqual(['Receipts'])
})

test('a draft that was written before the folders of its account were known lies in Drafts once they are', async () => {
  const world = await createImapMailbox({ ...QUIET, messagesPerMailbox: 0 })
  const { service, mailbox, mail, query } = world
  await openWithoutStream(world)
  const outlook = mail.of('outlook')
  const draftsIds = new Map([
    [world.accountId, 'Drafts'],
    [outlook.accountId, outlook.folderId('drafts')],
  ])
  const subject = 'Written early'
  const findDraft = (accountId: string) =>
    query(
      'SELECT folder_id FROM email_folders WHERE email_id IN (SELECT id FROM emails WHERE account_id = ? AND subject = ?)',
      accountId,
      subject,
    )
  const accounts = service.listKnownAccounts()
  // Takes the folders away from the two accounts only, which puts them back in the state before
  // their folders were loaded.
  service.registerAccounts(
    accounts.map(known => (draftsIds.has(known.id) ? { ...known, folders: undefined } : known)),
  )
  for (const [accountId, draftsId] of draftsIds) {
    await upsertDraft(
      mailbox,
      composeData({ subject, accountId, accountEmail: service.requireAccountEmail(accountId) }),
    )
    expect(findDraft(accountId)).not.toContain(draftsId)
  }
  await service.refreshAccountsFromServer(FORCED)
  // `runRefresh` does not await `fileWrittenMail`, so the drafts may move only after the refresh
  // has returned.
  for (const [accountId, draftsId] of draftsIds)
    await expect.poll(() => findDraft(accountId)).toEqual([draftsId])
})

test('a draft that is discarded while another one is uploaded keeps no third one out of Drafts', async () => {
  const world = await createMailbox({ ...QUIET, messagesPerMailbox: 0 })
  const { service, mailbox, mail, query, backend, fileOf } = world
  await openWithoutStream(world)
  const outlook = mail.of('outlook')
  const { accountId } = outlook
  const accountEmail = service.requireAccountEmail(accountId)
  const accounts = service.listKnownAccounts()
  service.registerAccounts(
    accounts.map(known => (known.id === accountId ? { ...known, folders: undefined } : known)),
  )
  const upload = Promise.withResolvers<void>()
  backend.faults.plan(SAVE_ROUTE, { heldUntil: upload.promise })
  const ids: string[] = []
  for (const subject of ['Uploaded', 'Discarded', 'Left'])
    ids.push((await upsertDraft(mailbox, composeData({ subject, accountId, accountEmail }))).emailId)
  const [, discardedId = ''] = ids
  // The first upload has reached the backend and hangs there, so the discard below falls into the
  // middle of it.
  await backend.requests.waitFor(SAVE_ROUTE, 1)
  {
    // The newest draft is filed first.
    using file = new DatabaseSync(fileOf(), { timeout: 5000 })
    // Reversed, the drafts get the dates 1 for `Left`, 2 for `Discarded` and 3 for `Uploaded`. The
    // discarded one thus lies between the draft that is held up and the one that must still be
    // filed.
    for (const [index, id] of ids.toReversed().entries())
      file.prepare('UPDATE email_folders SET date_ts = ? WHERE email_id = ?').run(index + 1, id)
  }

  await service.refreshAccountsFromServer(FORCED)
  await deleteDraftViaOps(mailbox, { accountId, emailId: discardedId })
  upload.resolve()
  const findLeft = () =>
    query(`SELECT folder_id FROM email_folders JOIN emails ON id = email_id WHERE subject = 'Left'`)
  await expect.poll(findLeft).toEqual([outlook.folderId('drafts')])
})
