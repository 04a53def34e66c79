/*
 * Drives the checks of a paused IMAP account by listing accounts, since a listing sends one when
 * no wait is left. The tests choose what the backend answers, move the clock and count the
 * requests. The hold left behind shows the outcome: a check without a result lengthens the wait, a
 * refusal parks it, and a working login removes it.
 */
import { expect, test, vi } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { accountTroubles } from '#local-backend/mail/accounts.ts'
import { imapLogins } from '#local-backend/mail/imap/imap-logins.ts'
import { SAMPLE_IMAP_LOGIN } from '#local-backend/sample/identities.ts'
import { sessions } from '#local-backend/sessions.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import {
  clearAuthFailures,
  getImapVerifyHold,
  isAccountAuthBlocked,
  registerTerminalAuthFailure,
} from '../direct/auth-failure-gate.ts'

const VERIFY = 'POST /api/vu-zodar/mailbox/imap-smtp/accounts/{id}/verify'
const MINUTE_MS = 60_000
const CHANGED_LOGIN = { ...SAMPLE_IMAP_LOGIN, password: 'changed at the provider' }

const openPausedMailbox = async () => {
  const opened = await openMailApi()
  const { api, backend, mail } = opened
  const { accountId } = mail.of('imap')
  backend.store.of(accountTroubles).set(accountId, { needsReauth: true })
  vi.useFakeTimers({ toFake: ['Date'] })
  afterUse(() => {
    vi.useRealTimers()
    clearAuthFailures(accountId)
  })
  const listImap = async () => (await api.listAccounts()).find(({ id }) => id === accountId)
  /** Returns how many checks a listing sends after this time. */
  const checksAfter = async (ms: number) => {
    const before = backend.requests.to(VERIFY).length
    vi.setSystemTime(Date.now() + ms)
    await listImap()
    return backend.requests.to(VERIFY).length - before
  }
  return { ...opened, accountId, listImap, checksAfter, logins: backend.store.of(imapLogins) }
}

test('checks without a result back off from five minutes to six hours, and a working login ends the pause', async () => {
  const { backend, accountId, listImap, checksAfter } = await openPausedMailbox()
  // Ten checks without a result: a dropped request, an unverified login, a 401 whose code is not
  // `auth_failed`, and seven 503 answers, whose `verified: true` does not count. The first two
  // listings use up one and the waits below the other nine, so the next check gets the backend's
  // own answer.
  backend.faults.plan(VERIFY, { drop: 'before-effect' })
  backend.faults.plan(VERIFY, { answer: json({ verified: false }) })
  backend.faults.plan(VERIFY, { answer: json({ detail: { code: 'not_logged_in' } }, 401) })
  backend.faults.plan(VERIFY, { answer: json({ verified: true }, 503) }, 7)
  // The first listing claims the hold before it sends its request, so the second finds a wait and
  // sends none.
  await Promise.all([listImap(), listImap()])
  expect(backend.requests.to(VERIFY)).toHaveLength(1)
  // The wait is 5 minutes times 2 to the power of the earlier failures: the seventh is 5 × 64 =
  // 320, and the eighth would be 640 but is capped at 360. One millisecond before it ends, nothing
  // is sent yet.
  for (const minutes of [5, 10, 20, 40, 80, 160, 320, 360, 360])
    expect([minutes, await checksAfter(minutes * MINUTE_MS - 1), await checksAfter(1)]).toEqual([
      minutes,
      0,
      1,
    ])

  expect(await listImap()).toMatchObject({ needsReauth: true, reauthReason: 'auth_failed' })
  vi.setSystemTime(Date.now() + 360 * MINUTE_MS)
  expect(await listImap()).toMatchObject({ needsReauth: false, reauthReason: null })
  expect(getImapVerifyHold(accountId)).toBeUndefined()
})

test('a refused login pauses the checks of a blocked account until the backend has logged in again', async () => {
  const { backend, accountId, checksAfter, logins } = await openPausedMailbox()
  backend.store.of(accountTroubles).clear()
  registerTerminalAuthFailure(accountId, 'needs_reauth')
  await logins.tryLogin(SAMPLE_IMAP_LOGIN)
  logins.name(CHANGED_LOGIN)
  // The first check is refused and parks the hold, which no amount of time ends.
  expect([await checksAfter(0), await checksAfter(30 * 24 * 60 * MINUTE_MS)]).toEqual([1, 0])
  expect(isAccountAuthBlocked(accountId)).toBe(true)

  logins.name(SAMPLE_IMAP_LOGIN)
  // This login is newer than the one noted in the hold, which is what lets a parked account be
  // checked again.
  await logins.tryLogin(SAMPLE_IMAP_LOGIN)
  expect(await checksAfter(0)).toBe(1)
  expect(isAccountAuthBlocked(accountId)).toBe(false)
})

// After a new sign-in the refusal counts as a check without a result, hence one failure. After a
// reconnect the claim is gone, and the late answer writes no hold.
test.for([
  ['a new sign-in', { parked: false, failures: 1 }],
  ['a reconnect', undefined],
] as const)('a refusal that %s has overtaken pauses nothing', async ([event, hold]) => {
  const { backend, auth, accountId, listImap, logins } = await openPausedMailbox()
  logins.name(CHANGED_LOGIN)
  const { promise: heldUntil, resolve: release } = Promise.withResolvers<void>()
  backend.faults.plan(VERIFY, { heldUntil })
  const listing = listImap()
  await backend.requests.waitFor(VERIFY)
  if (event === 'a reconnect') clearAuthFailures(accountId)
  else vi.spyOn(auth, 'getSessionId').mockReturnValue(backend.store.of(sessions).open())
  release()
  await listing
  expect(getImapVerifyHold(accountId)).toEqual(hold && expect.objectContaining(hold))
})
