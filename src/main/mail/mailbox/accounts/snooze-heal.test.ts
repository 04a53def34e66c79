/*
 * Stores a snoozed conversation and checks when it ends: a failing gate must leave it alone, while
 * the next opening with snooze off must end it.
 */
import { expect, test } from 'vitest'
import { getLogger } from '#main/foundation/logger.ts'
import { configureSnoozeGate, type SnoozeEligibility } from '#shared/mail/snooze.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openAccounts } from '#tests/support/mailbox/open-accounts.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { healSnoozeIfDisabled } from './snooze-heal.ts'

const setGate = (eligibility: SnoozeEligibility) => configureSnoozeGate(eligibility, getLogger('main'))

test('snoozes end at an opening with snooze switched off, and not while that is unknown', async () => {
  // The gate is shared by the whole module, so it must not keep this test's setting.
  afterUse(() => setGate(async () => false))
  setGate(() => Promise.reject(new Error('offline')))
  const { gmail, mailbox, service, open, stores, query } = await openAccounts()
  const { accountId } = gmail
  const [threadId] = query('SELECT thread_id FROM emails WHERE account_id = ?', accountId)
  // Due only in 2099, so the snooze cannot run out by itself during the test.
  await stores().storage.upsertThreadSnooze({
    accountId,
    threadId: String(threadId),
    state: 'snoozed',
    version: 1,
    snoozedAt: '2026-01-01T00:00:00.000Z',
    snoozedUntil: '2099-01-01T00:00:00.000Z',
    resurfacedAt: null,
    effectiveSortAt: null,
  })
  const listSnoozed = () => stores().storage.listThreadSnoozeIds(accountId, 'snoozed')
  expect([await healSnoozeIfDisabled(mailbox), await listSnoozed()]).toEqual([0, [threadId]])

  await service.close()
  setGate(async () => false)
  await open()
  // The test no longer calls the heal itself; opening the mailbox has to bring it about.
  await waitFor('the snooze to end', async () => (await listSnoozed()).length === 0)
})
