/*
 * Checks the pure functions around the question for an IMAP account: which calls count as that
 * question, what they put into the form, and how an outcome is written and read back. The helpers
 * build a call in layers, with the question's text as JSON inside the JSON of the arguments, and
 * let a plain string through unchanged so that either layer can be malformed.
 */
import { expect, test } from 'vitest'
import { toolResult } from '#tests/support/agent/example-messages.ts'
import {
  imapCardAnswer,
  imapConnectAgainSetup,
  parseImapCardOutcome,
  parseImapConnectorSetup,
} from './imap-setup-question.ts'

const callWith = (args: unknown, id = 'c1') => ({
  id,
  function: { name: 'question', arguments: typeof args === 'string' ? args : JSON.stringify(args) },
})
const asking = (payload: unknown, header = 'connector_setup') => ({
  header,
  question: typeof payload === 'string' ? payload : JSON.stringify(payload),
})
const setupFor = (payload: unknown) => parseImapConnectorSetup(callWith({ questions: [asking(payload)] }))

test('only a single question for an IMAP account gets the card', () => {
  const imap = { services: ['imap'] }
  // " IMAP-SMTP " is trimmed, put in lower case and given an underscore, which makes the known
  // "imap_smtp". One unknown service is enough to refuse the question, and an object whose
  // `toString` is no function must not throw.
  for (const [services, isSetup] of [
    [[' IMAP-SMTP ', 'other_email'], true],
    [['imap', 'gmail'], false],
    [[{ toString: 1 }], false],
    [[], false],
    ['imap', false],
  ] as const)
    expect(setupFor({ services }) !== null, JSON.stringify(services)).toBe(isSetup)
  for (const args of [
    { questions: [asking(imap), asking(imap)] },
    { questions: [asking(imap, 'Mailbox')] },
    { questions: [asking('{')] },
    { questions: { length: 1 } },
    '[]',
    'null',
    '{',
    '',
  ])
    expect(parseImapConnectorSetup(callWith(args)), JSON.stringify(args)).toBeNull()
  // With neither a request id nor a call id, an answer would have nothing to refer to.
  expect(parseImapConnectorSetup(callWith({ questions: [asking(imap)] }, ''))).toBeNull()
  const other = { id: 'c1', function: { name: 'bash', arguments: '{}' } }
  expect(parseImapConnectorSetup(other)).toBeNull()
})

test('the answer refers to the request, and only a valid address and a known provider fill the form', () => {
  const questions = [asking({ services: ['imap'], reason: ' Your offers ', imap: { profile: 'icloud' } })]
  expect(parseImapConnectorSetup(callWith({ questions, request_id: 'r1' }))).toEqual({
    requestId: 'r1',
    reason: 'Your offers',
    prefill: { profile: 'icloud' },
  })
  // An empty request id falls back to the id of the call.
  expect(parseImapConnectorSetup(callWith({ questions, request_id: '' }))?.requestId).toBe('c1')
  for (const [email, filled] of [
    [' ann@firm.test ', 'ann@firm.test'],
    [`${'a'.repeat(310)}@firm.test`, `${'a'.repeat(310)}@firm.test`],
    [`${'a'.repeat(311)}@firm.test`, undefined],
    ['ann@firm@test', undefined],
    ['ann b@firm.test', undefined],
    [5, undefined],
  ] as const)
    expect(setupFor({ services: ['imap'], imap: { email, profile: 'unheard' } })?.prefill).toEqual(
      filled ? { email: filled } : {},
    )
})

test('the outcome can be read from the answer, and an account that is not connected can be connected later', () => {
  expect(imapCardAnswer('failed', 'No route')).toEqual([['failed:imap_email', 'No route']])
  expect(imapCardAnswer('failed', '')).toEqual([['failed:imap_email']])
  expect(imapCardAnswer('skipped', 'No route')).toEqual([['skipped:imap_email']])
  expect(parseImapCardOutcome(JSON.stringify({ answers: imapCardAnswer('failed', 'x') }))).toBe('failed')
  // The outcome is matched in lower case only.
  expect(parseImapCardOutcome('Connected:imap_email')).toBeNull()

  const call = callWith({ questions: [asking({ services: ['imap'] })] })
  // Without a result the offer depends on whether an answer is still awaited. With one, only
  // "connected" withdraws it.
  for (const [result, isWaiting, isOffered] of [
    [null, false, true],
    [null, true, false],
    [toolResult('c1', 'skipped:imap_email'), false, true],
    [toolResult('c1', 'connected:imap_email'), false, false],
  ] as const)
    expect(imapConnectAgainSetup(call, result, isWaiting) !== null).toBe(isOffered)
})
