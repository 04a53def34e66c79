/*
 * Runs a whole mailbox against a local backend and moves the accounts clock by hand, to check when
 * accounts are asked for again and what happens once their folders come. `listWith` changes what
 * the backend lists until the function it returns is called. Armed delays show which wait is
 * pending, and an empty list of them shows that nothing more will be asked.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { ACCOUNTS_ROUTE, openAccounts } from '#tests/support/mailbox/open-accounts.ts'
import { waitFor } from '#tests/support/wait-for.ts'

/** Opens a mailbox whose Gmail account is new to the registry, so it has no earlier folders to keep. */
const openWithoutFolders = async (fields: object = {}) => {
  const opened = await openAccounts()
  const { accountId } = opened.gmail
  // The account has to leave the registry for one refresh. Otherwise its known folders would be
  // carried forward, and it would never count as empty.
  const stop = opened.listWith({ [accountId]: null })
  await opened.refresh()
  stop()
  // Calling `bringFolders` ends this override, so the next list that succeeds has the folders.
  const bringFolders = opened.listWith({ [accountId]: { folders: { primary: [], more: [] }, ...fields } })
  await opened.refresh()
  return { ...opened, accountId, bringFolders }
}

test('an account without folders is asked for again six times, whether the lists fail or not', async () => {
  const { accountsClock, backend, settle, bringFolders } = await openWithoutFolders()
  const listCount = backend.requests.to(ACCOUNTS_ROUTE).length
  const delays: number[] = []
  // Two rounds more than the six attempts: in those no timer is armed, the clock moves by 0, and
  // nothing may be asked.
  for (let round = 0; round < 8; round++) {
    // The first three lists succeed without folders, and from here on they all fail. An attempt is
    // counted when the timer fires, so a failed list uses one up as well.
    if (round === 3) {
      bringFolders()
      backend.faults.plan(ACCOUNTS_ROUTE, { answer: json({}, 400) }, Infinity)
    }
    delays.push(...accountsClock.armedDelays())
    await accountsClock.advance(accountsClock.armedDelays()[0] ?? 0)
    await settle()
  }
  // The delay doubles from 2000, and the fourth, which would be 16000, is cut to 15000.
  expect(delays).toEqual([2000, 4000, 8000, 15_000, 15_000, 15_000])
  expect(backend.requests.to(ACCOUNTS_ROUTE)).toHaveLength(listCount + 6)
})

test('the folder on the screen fills as soon as the folders have come', async () => {
  const { accountId, accountsClock, bringFolders, service, troubles, mailOf, pushed } =
    await openWithoutFolders()
  troubles.set(accountId, { isGrantRevoked: true })
  // Counted before the folder is opened, so that the wait below ends only with a newer sync.
  const syncCount = pushed('onFolderSyncCompleted').length
  service.setActiveFolder(accountId, 'INBOX')
  await waitFor('the first try to fail', () => pushed('onFolderSyncCompleted').length > syncCount)
  // The sync could work from here on, but the folder is only entered again once the account has
  // its folders.
  troubles.clear()
  bringFolders()
  await accountsClock.advance(2000)
  await waitFor('the inbox to fill', () => mailOf(accountId).length > 0)
  expect(accountsClock.armedDelays()).toEqual([])
})

test('an account fills as soon as its folders have come, also while another one is on the screen', async () => {
  const { accountId, accountsClock, bringFolders, mailOf, outlook, service } = await openWithoutFolders()
  // With the other account active, the mail has to come from the inbox pull and not from entering
  // the active folder again.
  service.setActiveFolder(outlook.accountId, service.getInboxFolderId(outlook.accountId))
  expect(mailOf(accountId)).toEqual([])
  bringFolders()
  await accountsClock.advance(2000)
  await waitFor('the inbox to fill', () => mailOf(accountId).length > 0)
})

test('a user of whom no account is known gets theirs soon after a list that failed', async () => {
  const { accountsClock, backend, refresh, service, settle } = await openAccounts()
  // The empty list leaves no account known, the second answer fails the next refresh, and the
  // third fails the first retry.
  for (const answer of [json({ status: 0, accounts: [] }), json({}, 400), json({}, 400)])
    backend.faults.plan(ACCOUNTS_ROUTE, { answer })
  await refresh()
  await refresh()
  // Each value is the longest that a wait may last, not its exact length.
  for (const longestMs of [15_000, 30_000]) {
    expect(service.listKnownAccounts()).toEqual([])
    await accountsClock.advance(longestMs)
    await settle()
  }
  expect(service.listKnownAccounts()).not.toEqual([])
  expect(accountsClock.armedDelays()).toEqual([])
})

test('an account without folders is asked for again soon, also when no account was known and a list had failed', async () => {
  const { accountsClock, backend, gmail, listWith, refresh } = await openAccounts()
  backend.faults.plan(ACCOUNTS_ROUTE, { answer: json({ status: 0, accounts: [] }) })
  await refresh()
  backend.faults.plan(ACCOUNTS_ROUTE, { answer: json({}, 400) })
  await refresh()
  expect(accountsClock.armedDelays()).not.toEqual([])
  listWith({ [gmail.accountId]: { folders: { primary: [], more: [] } } })
  await refresh()
  // The wait armed after the failed list must be cancelled first, because an armed timer keeps a
  // new one from being set.
  expect(accountsClock.armedDelays()).toEqual([2000])
})

test('nothing is asked for an account that needs a sign-in, or after closing', async () => {
  const { accountId, accountsClock, bringFolders, listWith, refresh, service } = await openWithoutFolders({
    needs_reauth: true,
  })
  expect(accountsClock.armedDelays()).toEqual([])
  bringFolders()
  // The same account without the sign-in flag does arm the timer, so the flag alone held it back.
  listWith({ [accountId]: { folders: { primary: [], more: [] } } })
  await refresh()
  expect(accountsClock.armedDelays()).toEqual([2000])
  await service.close()
  expect(accountsClock.armedDelays()).toEqual([])
})
