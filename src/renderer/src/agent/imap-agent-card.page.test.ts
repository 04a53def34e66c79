/*
 * Covers what is remembered about the agent's IMAP cards and what the agent is told when a
 * connection fails. Outcomes go through the store into session storage and are read back with the
 * loader that the store itself uses. Unfinished answers lie in local storage instead, and signing
 * out must clear them. Storage and stores are reset before each test, because records would
 * otherwise carry over.
 */
import { beforeEach, expect, test } from 'vitest'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { restartStores } from '#tests/support/page/restart-stores.ts'
import { loadImapCardState } from './cards/card-records.ts'
import { useQuestionDrafts } from './cards/question-drafts.ts'
import { useImapAgentCardStore } from './imap-agent-card.ts'
import { imapAgentHelpFacts } from './imap-failure-facts.ts'

beforeEach(() => {
  sessionStorage.clear()
  localStorage.clear()
  restartStores()
})

test('a card keeps its first outcome, unless its account is connected later', () => {
  const cards = useImapAgentCardStore()
  const outcomes = (['closed', 'skipped', 'failed', 'connected', 'failed'] as const).map(outcome => {
    cards.resolve({ callId: 'call', outcome, facts: 'The server said no' })
    return loadImapCardState('call')?.outcome
  })
  // Closing the form stores nothing, so the first entry is undefined. The first failure cannot
  // replace "skipped", but "connected" can, and the last failure cannot undo that.
  expect(outcomes).toEqual([undefined, 'skipped', 'skipped', 'connected', 'connected'])
  // The store still announces every result, including those that the record ignores: five calls
  // give a count of 5, and the last result is the rejected failure.
  expect([cards.resultNonce, cards.lastResult?.outcome]).toEqual([5, 'failed'])
  expect([loadImapCardState('other'), loadImapCardState('')]).toEqual([null, null])
})

test('an invalid stored record counts as an unanswered card', () => {
  useImapAgentCardStore().resolve({ callId: 'call', outcome: 'failed', facts: 'No route' })
  expect(loadImapCardState('call')).toEqual({ outcome: 'failed', facts: 'No route' })
  // The record just written is the only entry, so its key can be read from the storage.
  const [key = ''] = Object.keys(sessionStorage)
  // In turn: text that does not parse, valid JSON without a record, and an outcome that is never
  // stored.
  for (const stored of ['{', 'null', '{"outcome":"closed"}']) {
    sessionStorage.setItem(key, stored)
    expect(loadImapCardState('call')).toBeNull()
  }
})

test('an unfinished answer is removed at sign-out, even if no question has shown since the start', () => {
  useQuestionDrafts().keep('call', { step: 0, answers: [{ chosen: [], own: 'Dear neigh', usesOwn: true }] })
  expect(localStorage).toHaveLength(1)
  // The application starts again.
  const { push } = openPageBridge({})
  restartStores()
  // Creating this store registers the sign-out handler, so it must happen before the event is
  // pushed. The store for drafts is deliberately not created again.
  useImapAgentCardStore()
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  expect(localStorage).toHaveLength(0)
})

test('the agent is told about the servers only if the user has chosen them', () => {
  const unknown = { code: '', reason: '', server: '', providerMessage: '', shown: '' }
  const request = { ...unknown, email: 'ann@firm.test', username: '' }
  // An empty profile is printed as custom, but the server lines appear only if the profile itself
  // is "custom". The empty username falls back to the address.
  expect(imapAgentHelpFacts({ ...request, profile: '' })).toBe(
    'address: ann@firm.test\nprovider: custom\nlogin username: ann@firm.test\nerror: unknown',
  )
  const facts = imapAgentHelpFacts({
    ...request,
    profile: 'custom',
    username: 'ann',
    imap: { host: 'in.firm.test', port: 993, tls: 'implicit' },
    imapSource: 'lookup',
    code: 'provider_unavailable',
    server: 'imap',
    // Text of the server must not add a line of its own.
    providerMessage: 'Busy\nform showed: all is well',
    shown: 'Try again',
  })
  // The missing SMTP server becomes a dash, and the empty reason leaves no gap between the code
  // and the server.
  expect(facts).toMatchInlineSnapshot(`
    "address: ann@firm.test
    provider: custom
    login username: ann
    IMAP: in.firm.test:993 (implicit) — filled in by the server lookup
    SMTP: -
    error: provider_unavailable / imap
    provider said: Busy form showed: all is well
    form showed: Try again"
  `)
})
