/*
 * Checks what `OauthReturns` sends, tracks and registers when an attempt to add an account ends.
 * Messages to the windows, tracked events and calls of the stubs go into one list of name and
 * details, so the tests can compare their order. Most tests enter through `completeBind` with a
 * prepared outcome, and the last one calls `settle` directly.
 */
import { expect, test } from 'vitest'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import type { BindOutcome } from '#main/mail/mailbox/accounts/adding/bind-outcome.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { OauthReturns } from './oauth-returns.ts'

const BOUND: BindOutcome = {
  ok: true,
  cancelled: false,
  provider: 'google',
  attemptId: 3,
  source: 'deeplink',
  bound: { platform: 'gmail', accounts: ['mara@mailmoor.example'] },
}

/**
 * An `Error` as the outcome makes `completeBindFlow` reject. The options set what the account
 * service knows about the attempt: how many accounts exist, whether it was still live and whether
 * its funnel was closed.
 */
const openReturns = (
  outcome: BindOutcome | Error,
  { accountCount = 0, wasLive = true, wasFunnelClosed = false } = {},
) => {
  const events: [name: string, details: unknown][] = []
  setTracker({ track: (name, properties) => void events.push([name, properties]) })
  afterUse(() => setTracker(undefined))
  const returns = new OauthReturns({
    send: (namespace, name, payload) => void events.push([`${namespace}.${name}`, payload]),
    deviceRegistration: { register: async reason => void events.push(['device', reason]) },
    attempts: {
      completeBindFlow: async () => {
        if (outcome instanceof Error) throw outcome
        return outcome
      },
      settleAddAccountAttempt: () => wasLive,
      wasAddAccountFunnelClosed: () => wasFunnelClosed,
      wasAddAccountAbandoned: () => false,
      hasAddAccountLanded: () => false,
      getAccountCount: () => accountCount,
      // This stub and the one for the device record before they return, so their events have a
      // fixed place although `settle` does not wait for them.
      registerBoundAccountsAndRefresh: async bound => void events.push(['registered', bound]),
    },
  })
  return { returns, events }
}

const land = async (...surroundings: Parameters<typeof openReturns>) => {
  const { returns, events } = openReturns(...surroundings)
  await returns.completeBind({ bindCode: 'code' })
  return events
}

/**
 * Sent at the end of each return that is settled, whether it succeeded or not.
 */
const AFTER = ['mail.onAccountsChanged', 'nativeAgent.onConnectorsChanged', 'device']

test('an account that was connected is reported, registered and shown everywhere', async () => {
  const events = await land(BOUND)
  expect(events.map(([name]) => name)).toEqual([
    ...['mail.onOauthReturn', 'account_add_callback_received', 'account_add_succeeded'],
    ...['vedovud_mailbox_connect_result', 'registered', ...AFTER],
  ])
  // The attempt id, the source and the bound accounts stay in the main process. `flow` is added by
  // `handleOutcome`.
  expect(events[0]?.[1]).toEqual({ ok: true, cancelled: false, provider: 'google', flow: 'mail_bind' })
  // No account was known before, so the new one is the first and the count becomes 1.
  expect(events[2]?.[1]).toMatchObject({ is_first_account: true, account_count: 1 })

  // An account merged into an existing one adds nothing, so the count stays at 2.
  const [, , merged] = await land({ ...BOUND, mergedInto: 'a@b.example' }, { accountCount: 2 })
  expect(merged?.[1]).toMatchObject({ is_first_account: false, account_count: 2 })
})

test('an attempt is reported once, and a replaced one never', async () => {
  // Nothing is tracked for this late return, but the account is still registered and the windows
  // are told.
  const late = await land({ ...BOUND, terminalAlreadyReported: true }, { wasLive: false })
  expect(late.map(([name]) => name)).toEqual(['mail.onOauthReturn', 'registered', ...AFTER])
  expect(await land({ ...BOUND, stale: true })).toEqual([])
  // `completeBind` catches the error and resolves, so `land` returns an empty list instead of
  // throwing.
  expect(await land(new Error('bind_expired'))).toEqual([])
})

test('a refusal tells the windows the reason, and whether the user may try again', async () => {
  // A provider of null has to be left out of the payload. As the funnel is already closed, no
  // connect result is expected either.
  const refused: BindOutcome = { ok: false, cancelled: true, provider: null, retryAllowed: false }
  const events = await land(refused, { wasFunnelClosed: true })
  expect(events.map(([name]) => name)).toEqual([
    ...['mail.onOauthReturn', 'account_add_callback_received', 'account_add_failed', ...AFTER],
  ])
  expect(events[0]?.[1]).toEqual({ ok: false, cancelled: true, flow: 'mail_bind', retryAllowed: false })
  // There is no error code, so the cancellation itself is the reason.
  expect(events[2]?.[1]).toMatchObject({ reason: 'cancelled' })
})

test('a granted permission is shown at once, and does not count as a new account', () => {
  const { returns, events } = openReturns(BOUND)
  // Without the flow "mail_bind", `settle` skips the telemetry of the attempt but still refreshes
  // the accounts. Its events are recorded synchronously, so the test needs no await.
  returns.settle({ ok: true, cancelled: false, provider: 'outlook', leg: 'legacy' })
  expect(events.map(([name]) => name)).toEqual(['mail.onOauthReturn', 'registered', ...AFTER])
})
