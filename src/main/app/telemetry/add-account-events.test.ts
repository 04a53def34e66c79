/*
 * Passes plain objects to the two builders of account events and compares what they return, so no
 * tracker has to be set. The first test follows an attempt to its final event, the second looks at
 * the name and reason of the funnel event.
 */
import { expect, test } from 'vitest'
import { buildAddAccountFunnelResult, decideAddAccountTerminal } from './add-account-events.ts'

test('an attempt to add an account ends with one event', () => {
  expect(decideAddAccountTerminal({ ok: true, provider: 'google', source: 'poll' })).toEqual({
    name: 'account_add_succeeded',
    properties: { provider: 'google', source: 'poll' },
  })
  expect(decideAddAccountTerminal({ ok: true, terminalAlreadyReported: true })).toBeNull()
  const failure = { provider: 'unknown', reason: 'unknown', cancelled: false, source: 'deeplink' }
  // Pairs an input with the properties in which it departs from the default failure. An earlier
  // report silences a success but not a failure, an error code outranks the cancelled flag, and
  // free text as a code ends up as "unknown", so the address in it is not sent.
  const failures = [
    [{ terminalAlreadyReported: true }, failure],
    [{ cancelled: true }, { ...failure, cancelled: true, reason: 'cancelled' }],
    [
      { errorCode: 'consent_required', cancelled: true },
      { cancelled: true, reason: 'consent_required' },
    ],
    [{ errorCode: 'No mailbox anna@mail.example', mailProvider: 'yahoo' }, { mail_provider: 'yahoo' }],
    [{ sovereignCloud: 'gcc_high' }, { ...failure, sovereign_cloud: 'gcc_high' }],
  ] as const
  for (const [back, properties] of failures) {
    const event = decideAddAccountTerminal({ ok: false, ...back })
    expect(event).toEqual({ name: 'account_add_failed', properties: { ...failure, ...properties } })
  }
})

test('the funnel distinguishes the first account from further ones, and contains the reason for a failure', () => {
  const result = (knownAccountCount: number, reason?: string) => {
    const ok = reason === undefined
    const event = buildAddAccountFunnelResult({ ok, provider: 'google', reason, knownAccountCount })
    return [event.name, event.properties.reason]
  }
  // Rounded down, 0.7 accounts are 0, so this still counts as the first account.
  expect(result(0.7)).toEqual(['vedovud_mailbox_connect_result', undefined])
  expect(result(-1, 'consent_required')).toEqual(['vedovud_mailbox_connect_result', 'permission'])
  // Plain objects inherit a member called "constructor". The lookup in a Map does not find it, so
  // the reason falls back to "error".
  expect(result(2, 'constructor')).toEqual(['vedovud_second_account_add_result', 'error'])
})
