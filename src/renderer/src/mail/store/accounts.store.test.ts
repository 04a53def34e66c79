/*
 * Checks the accounts store against a main process whose answers and pushes the tests control. The
 * first test covers loading and when the stored list is replaced, the second hooks and listeners,
 * and the third the change from one user to the next. Steps within a test build on each other, so
 * their order matters.
 */
import { expect, test } from 'vitest'
import type { Account } from '#shared/types/account.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useAccountsStore } from './accounts.ts'

const openRoster = async () => {
  const main = openStores(await openQuietMailbox())
  return { main, roster: useAccountsStore() }
}

const FAILURE = { success: false, error: { message: 'accounts_unavailable' } }

test('callers share one load, and only a change that screens show replaces the list', async () => {
  const { main, roster } = await openRoster()
  await Promise.all([roster.ensureLoaded(), roster.ensureLoaded()])
  await roster.ensureLoaded()
  const loaded = roster.accounts
  expect(main.callsOf('listAccounts')).toEqual([{ includeFolders: true }])
  expect(loaded.map(({ platform }) => platform)).toEqual(expect.arrayContaining(['gmail', 'outlook']))

  const reloadWith = async (change: Partial<Account>) => {
    main.intercept('listAccounts', () => ({
      success: true,
      data: loaded.map(one => ({ ...one, ...change })),
    }))
    await roster.load()
    return roster.accounts
  }
  // Folders are not compared, so the old array itself must stay, hence `toBe`.
  expect(await reloadWith({ folders: {} })).toBe(loaded)
  expect(await reloadWith({ hasCalendarScope: !loaded[0]?.hasCalendarScope })).not.toBe(loaded)

  const kept = roster.accounts
  // None of these answers carries a list. `load` must still resolve and leave the stored array
  // untouched.
  for (const answer of [FAILURE, { success: true }, { success: false }, undefined]) {
    main.intercept('listAccounts', () => answer)
    await roster.load()
    expect(roster.accounts).toBe(kept)
  }
})

test('pushes pass the hooks and are received until the last consumer has detached', async () => {
  const { main, roster } = await openRoster()
  await roster.load()
  const { accounts } = roster
  const loads: boolean[] = []
  roster.registerRosterHooks({
    project: incoming => incoming.map(account => ({ ...account, name: 'projected' })),
    // Registered after a load, the hooks run at once, which records the first `true`.
    afterLoad: (_accounts, { first }) => void loads.push(first),
  })
  const [detachOne, detachOther] = [roster.attach(), roster.attach()]
  detachOne()
  // Detaching twice must not count for the other consumer, who still needs the pushes.
  detachOne()

  main.push('onAccountsUpdated', { accounts: accounts.slice(0, 1) })
  expect([roster.accounts.map(({ name }) => name), roster.accountsServerConfirmed]).toEqual([
    ['projected'],
    false,
  ])
  // A push without a list confirms the accounts but leaves the one stored account in place.
  main.push('onAccountsUpdated', { source: 'server' })
  expect([roster.accounts.length, roster.accountsServerConfirmed]).toEqual([1, true])
  main.push('onAccountsChanged', undefined)
  // The change push starts a load that nobody awaits, hence the polling. It also brings back the
  // full list, on which the last check relies.
  await expect.poll(() => loads).toEqual([true, false])

  detachOther()
  main.push('onAccountsUpdated', { accounts: [] })
  expect(roster.accounts).toHaveLength(accounts.length)
})

test('the next user sees no account of the previous one, also when the first load fails, and gets pushes', async () => {
  const { main, roster } = await openRoster()
  roster.attach()
  await roster.load()
  const { accounts } = roster
  const held = main.holdNext('listAccounts')
  const lateLoad = roster.load()
  // The answer exists but is held back, so the sign-out falls between it and its arrival.
  await held.answered

  main.signOut()
  held.release()
  await lateLoad
  main.push('onAccountsUpdated', { accounts, source: 'server' })
  // Neither the late answer nor the push after the sign-out may write into the emptied state.
  expect(roster.$state).toEqual({
    accounts: [],
    accountsInitialized: false,
    accountsServerConfirmed: false,
    userId: null,
  })

  main.signIn('next')
  main.intercept('listAccounts', () => FAILURE)
  await roster.ensureLoaded()
  expect(roster.$state).toMatchObject({ accounts: [], accountsInitialized: true, userId: 'next' })
  // Nobody attaches again: the consumer from before the sign-out still counts, so the new user's
  // load has started new listeners.
  main.push('onAccountsUpdated', { accounts: accounts.slice(0, 1) })
  expect(roster.accounts).toHaveLength(1)
})
