/*
 * Checks the two trackers that keep an account bind in order: one holds the deadline of the
 * attempt, the other its verifier and the fingerprints of claims already seen. Both compare
 * attempt ids, and the first test drives them together as two overlapping launches would. The
 * later tests take deadlines, lists and login hints one by one, with a manual clock to reach the
 * exact millisecond of a limit.
 */
import { expect, test } from 'vitest'
import { manualClock } from '#tests/support/manual-clock.ts'
import {
  ADD_ACCOUNT_TIMEOUT_MS,
  AddAccountAttemptTracker,
  normalizeLoginHint,
} from './add-mailbox-attempt.ts'
import { bindCodeFingerprint, OauthBindFlowTracker, type PendingBindFlow } from './bind-flow.ts'

const trackAttempts = () => {
  const clock = manualClock()
  const told: unknown[] = []
  const attempts = new AddAccountAttemptTracker({
    clock,
    onPendingChanged: provider => told.push(provider),
    // The deadline settles the attempt before it calls this, so the pending id is already gone;
    // `lastAttemptId` still names the attempt that ran out.
    onTimeout: (...details) => told.push(['timeout', attempts.lastAttemptId, ...details]),
  })
  return { clock, told, attempts }
}

const flowOf = (attemptId: number): PendingBindFlow => ({
  provider: 'google',
  verifier: `verifier ${attemptId}`,
  attemptId,
  startedAt: 0,
  flowRef: '',
  expiresAt: 0,
})

test('of two launches that are answered in the wrong order, the later one keeps its verifier and deadline', async () => {
  const { clock, told, attempts } = trackAttempts()
  const flows = new OauthBindFlowTracker(clock)
  const [earlier, later] = [attempts.mintId(), attempts.mintId()]
  expect(flows.arm(flowOf(later))).toBe(true)
  attempts.start('outlook', later, 'outlook-ada')
  await clock.advance(1_000)

  // The lower id is refused by both trackers, and no call made for it may touch the later attempt.
  // Even after `take` has emptied the flow it stays refused, because the highest id is remembered.
  expect(flows.arm(flowOf(earlier))).toBe(false)
  attempts.start('google', earlier)
  flows.clear(earlier)
  expect(attempts.extend(earlier)).toBe(false)
  expect(attempts.settle({ attemptId: earlier })).toBeNull()
  expect(attempts.settle({ attemptId: later, provider: 'google' })).toBeNull()
  expect([flows.take(), flows.take(), flows.arm(flowOf(earlier))]).toEqual([flowOf(later), null, false])

  // Together with the first second this is exactly the full time of the later attempt, so a
  // refused start that had armed the deadline again would show up as a missing timeout.
  await clock.advance(ADD_ACCOUNT_TIMEOUT_MS - 1_000)
  expect(told).toEqual(['outlook', null, ['timeout', later, 'outlook', 'outlook-ada']])
  expect([attempts.extend(later), attempts.pendingAttemptId]).toEqual([false, null])
})

test('an extended attempt has its full time again, and one that has ended never times out', async () => {
  const { clock, told, attempts } = trackAttempts()
  attempts.start('google', 1)
  await clock.advance(ADD_ACCOUNT_TIMEOUT_MS - 1)
  expect(attempts.extend(1)).toBe(true)
  await clock.advance(ADD_ACCOUNT_TIMEOUT_MS - 1)
  expect([attempts.settle({ attemptId: 1 }), attempts.settle()]).toEqual(['google', null])
  // The same id may start again, since only a lower one is refused. `dispose` then ends the
  // attempt silently, which is why the list below finishes with "outlook" and not with null.
  attempts.start('outlook', 1)
  attempts.dispose()
  expect(clock.armedDelays()).toEqual([])
  expect(told).toEqual(['google', null, 'outlook'])
})

test('the lists contain the last eight answers for as long as an attempt lasts', async () => {
  const clock = manualClock()
  const flows = new OauthBindFlowTracker(clock)
  const known = (id: number) => [flows.wasClaimPosted(`claim ${id}`), flows.pollSettlement(id)]
  // Nine entries go into lists of eight, so the first drops out. The ninth has no claim and stands
  // for a decline: it is found, but with an undefined fingerprint, unlike the null for an unknown
  // attempt.
  for (let id = 1; id <= 9; id++) {
    flows.markClaimPosted(`claim ${id}`)
    flows.markSettledByPoll(id, id < 9 ? `claim ${id}` : undefined)
  }
  flows.clear(2)
  await clock.advance(ADD_ACCOUNT_TIMEOUT_MS)
  expect([1, 2, 9].map(known)).toEqual([
    [false, null],
    [true, { codeHash: bindCodeFingerprint('claim 2') }],
    [true, { codeHash: undefined }],
  ])
  // An entry still counts at exactly the timeout and is gone one millisecond later.
  await clock.advance(1)
  expect(known(9)).toEqual([false, null])

  flows.markClaimPosted('claim 10')
  flows.markSettledByPoll(10)
  flows.clear()
  expect(known(10)).toEqual([false, null])
})

test('only an address is used as a login hint', () => {
  const longest = `${'a'.repeat(250)}@b.c`
  expect([' ada@b.c ', longest].map(normalizeLoginHint)).toEqual(['ada@b.c', longest])
  for (const hint of [`a${longest}`, '@b.c', 'ada@', 'a@b@c', 'a da@b.c', 'ada', '', 7])
    expect(normalizeLoginHint(hint)).toBeUndefined()
})
