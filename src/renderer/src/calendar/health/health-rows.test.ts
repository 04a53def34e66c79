/*
 * Checks how the reasons for a missing calendar are ranked for a single mailbox, and then how the
 * resulting rows are grouped for display. Both tests pass plain data to the functions, with no
 * component or store.
 */
import { expect, test } from 'vitest'
import type { Account } from '#shared/types/account.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import type { AccountReadFailure } from '../store/state.ts'
import { groupHealthRows, type HealthSources, listHealthRows } from './health-rows.ts'

/**
 * A failure of the whole account that asks for no sign-in. The cases below override single fields
 * of it.
 */
const wide: AccountReadFailure = { reauth: false, accountWide: true, calendarIds: [] }

test('each mailbox has only its most important notice, and none if a new sign-in would not help', () => {
  const withFailure = (failure = wide) => ({ calendarAccountReadFailures: new Map([[gmail.id, failure]]) })
  const gmail = exampleAccount('gmail', [])
  // A case without a kind expects no row. With a missing scope and an account-wide failure, the
  // failure is checked first, so the result is "unavailable".
  const cases: readonly [account: Partial<Account>, sources: Partial<HealthSources>, kind?: string][] = [
    [{}, {}],
    [{ hasCalendarScope: false }, {}, 'missing_scope'],
    [{ suspended: true, hasCalendarScope: false }, {}, 'unavailable'],
    [{ hasCalendarScope: false }, withFailure(), 'unavailable'],
    [{ suspended: true }, withFailure({ ...wide, reauth: true }), 'reauth'],
    [
      {},
      { ...withFailure({ ...wide, reauth: true }), platformsNeedingReconnect: ['google'] },
      'needs_reconnect',
    ],
    [{}, { platformsNeedingReconnect: ['outlook'] }],
    [{}, withFailure({ ...wide, accountWide: false, calendarIds: ['club'] })],
    [{ needsReauth: true, hasCalendarScope: false }, { platformsNeedingReconnect: ['google'] }, 'reauth'],
    [{ needsReauth: true, isShared: true }, {}],
    [{ needsReauth: true, isConnected: false }, {}],
    [{ needsReauth: true, platform: 'imap', id: 'imap-gmail@mail.test' }, {}],
  ]
  for (const [fields, sources, kind] of cases) {
    const rows = listHealthRows({
      accounts: [{ ...gmail, ...fields }],
      platformsNeedingReconnect: [],
      calendarAccountReadFailures: new Map(),
      providerCalendars: [],
      ...sources,
    })
    // Fields and sources stand on both sides so that a failed comparison shows which case it was.
    expect([fields, sources, rows.map(row => row.kind)]).toEqual([fields, sources, kind ? [kind] : []])
  }
})

test('the most urgent notices come first, each with its mailboxes in order', () => {
  // The mailbox with the most urgent problem is second here, so groups in account order would
  // fail. The other two must keep their order within their group.
  const accounts = [
    { ...exampleAccount('outlook', []), hasCalendarScope: false },
    { ...exampleAccount('gmail', []), needsReauth: true },
    { ...exampleAccount('gmail', []), id: 'gmail-second', hasCalendarScope: false },
  ]
  const groups = groupHealthRows(
    listHealthRows({
      accounts,
      platformsNeedingReconnect: [],
      calendarAccountReadFailures: new Map(),
      providerCalendars: [],
    }),
  )
  expect(groups.map(({ kind, rows }) => [kind, ...rows.map(({ account }) => account.id)])).toEqual([
    ['reauth', 'gmail-gmail@mail.test'],
    ['missing_scope', 'outlook-outlook@mail.test', 'gmail-second'],
  ])
})
