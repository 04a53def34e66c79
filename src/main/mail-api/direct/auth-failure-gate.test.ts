/*
 * Plays whole episodes through the gate's exported functions: refusals up to the block, the claims
 * that succeed once, and what lifts a block. The gate keeps its state in its module, so the tests
 * share it and must empty it before each run. A fake clock stands in for the waiting time of
 * tenant blocks.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  authBlockedAccountIds,
  claimAccountGoneTeardown,
  claimTenantBlockNotice,
  clearAuthFailures,
  getAuthBlockReason,
  getImapVerifyHold,
  grantRetryOnNewCredential,
  hasPromptedReauth,
  isAccountAuthBlocked,
  isAuthBlockErrorCode,
  markPromptedReauth,
  registerAuthFailure,
  registerTerminalAuthFailure,
  resetAuthFailureState,
  setImapVerifyHold,
} from './auth-failure-gate.ts'

const account = 'imap-a@mail.example'

beforeEach(() => {
  vi.useFakeTimers()
  // Both calls are needed: resetAuthFailureState keeps the IMAP holds, which only clearing the
  // account deletes.
  clearAuthFailures(account)
  resetAuthFailureState()
})
afterEach(() => vi.useRealTimers())

test('the third refusal in a row blocks the account, and only one of many callers is told', async () => {
  expect([registerAuthFailure(account), registerAuthFailure(account)]).toEqual([false, false])
  clearAuthFailures(account)
  expect(isAccountAuthBlocked(account)).toBe(false)
  // The count starts from zero again. The first two of the 50 only count, the third blocks and
  // returns true, and the other 47 find the account blocked.
  const refusals = Array.from({ length: 50 }, () =>
    Promise.resolve().then(() => registerAuthFailure(account)),
  )
  expect((await Promise.all(refusals)).filter(Boolean)).toHaveLength(1)
  expect([isAccountAuthBlocked(account), authBlockedAccountIds()]).toEqual([true, [account]])
})

test('a removed account is blocked at once, and removed once', () => {
  expect(registerAuthFailure(account, 'account_removed')).toBe(true)
  // The same reason again is no news, so the second report returns false.
  expect(registerTerminalAuthFailure(account, 'account_removed')).toBe(false)
  expect([claimAccountGoneTeardown(account), claimAccountGoneTeardown(account)]).toEqual([true, false])
  clearAuthFailures(account)
  for (let refusal = 0; refusal < 3; refusal++) registerAuthFailure(account)
  // The account is already blocked, but for needs_reauth. The new reason is news, and replaces the
  // old one.
  expect(registerTerminalAuthFailure(account, 'account_removed')).toBe(true)
  expect(getAuthBlockReason(account)).toBe('account_removed')
})

test('a renewed login allows one request, and the user is asked again', () => {
  // Without a block there is nothing to lift, so no retry is granted.
  expect(grantRetryOnNewCredential(account)).toBe(false)
  for (let refusal = 0; refusal < 3; refusal++) registerAuthFailure(account)
  markPromptedReauth(account)
  expect(grantRetryOnNewCredential(account)).toBe(true)
  expect([isAccountAuthBlocked(account), hasPromptedReauth(account)]).toEqual([false, false])
  // The grant has set the count to 2, so this single refusal is the third.
  expect(registerAuthFailure(account)).toBe(true)
})

test('a tenant block allows one request per interval, and the user is told once', () => {
  for (let refusal = 0; refusal < 3; refusal++) registerAuthFailure(account, 'tenant_resource_disabled')
  expect(claimTenantBlockNotice(account)).toBe(true)
  // One millisecond short of the 15 minutes, to pin the exact moment at which the block ends.
  vi.advanceTimersByTime(15 * 60_000 - 1)
  expect(isAccountAuthBlocked(account)).toBe(true)
  vi.advanceTimersByTime(1)
  expect(isAccountAuthBlocked(account)).toBe(false)
  // The block had ended with the count at 2, so one refusal restores it. The episode goes on, and
  // its notice stays claimed.
  expect(registerAuthFailure(account, 'tenant_resource_disabled')).toBe(true)
  expect([isAccountAuthBlocked(account), claimTenantBlockNotice(account)]).toEqual([true, false])
})

test('closing the mailbox forgets everything except the limits on login checks', () => {
  const hold = { parked: true, failures: 2, notBefore: 5 }
  setImapVerifyHold(account, hold)
  for (let refusal = 0; refusal < 3; refusal++) registerAuthFailure(account)
  resetAuthFailureState()
  expect([isAccountAuthBlocked(account), getImapVerifyHold(account) === hold]).toEqual([false, true])
  // Null, undefined and an empty id all mean no account: nothing is counted, blocked or claimed
  // for them.
  expect([registerAuthFailure(null), isAccountAuthBlocked(undefined), claimTenantBlockNotice('')]).toEqual([
    false,
    false,
    false,
  ])
  expect(['account_removed', 'closed', null].map(isAuthBlockErrorCode)).toEqual([true, false, false])
})
