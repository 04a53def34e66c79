/*
 * Checks the mailbox hint from first decision to later doubts. A table drives the decision through
 * its branches, with each result flattened to a short string. Two further tests take stored
 * verdicts and ask whether an empty inbox overturns a clean one, and whether a decided account may
 * be looked at again. All of them vary the same few accounts, so a result turns on the one fact
 * that differs.
 */
import { expect, test } from 'vitest'
import {
  decideMailboxHint,
  isMailboxHintVerdictStale,
  isMailboxHintVerdictUpgradable,
  type MailboxHintEntry,
  type MailboxHintInput,
} from './mailbox-hints.ts'

const firm = { platform: 'outlook', email: 'ann@firm.example' }
const personal = { ...firm, accountType: 'personal' } as const
const enterprise = { ...firm, accountType: 'enterprise' } as const
/**
 * Differs from the personal account in its addresses alone: the display address makes it a
 * consumer account although the other one is at the firm's domain.
 */
const consumer = { ...personal, email: 'storage@firm.example', displayEmail: 'ann@outlook.com' }
const gmail = { platform: 'gmail', email: 'ann@gmail.com' }

type Facts = Omit<Partial<MailboxHintInput>, 'account'>

const inbox = (inboxTotalCount: number): Facts => ({
  inboxPresent: true,
  inboxTotalCountKnown: true,
  inboxTotalCount,
})

/**
 * Rows hold the expected decision, the account, the mailbox state and extra facts. Several rows
 * meet more than one condition and so pin the order of the checks: a degraded account is retried
 * even when its mailbox is empty.
 */
const cases: readonly (readonly [
  string,
  MailboxHintInput['account'],
  MailboxHintInput['mailboxState'],
  Facts,
])[] = [
  ['retry degraded', { ...gmail, needsReauth: true }, 'empty', {}],
  ['retry degraded', { ...gmail, suspended: true }, 'empty', {}],
  ['retry degraded', { ...gmail, isConnected: false }, 'empty', {}],
  ['retry degraded', { ...gmail, hasEmailScope: false }, 'unknown', {}],
  ['retry state_unknown', gmail, 'unknown', {}],
  ['retry state_unknown', gmail, undefined, inbox(0)],

  ['warn generic_empty', gmail, 'empty', {}],
  ['warn generic_empty', { ...firm, email: 'ann@live.fr' }, 'empty', {}],
  ['retry account_type_unknown', firm, 'empty', {}],
  ['warn generic_empty', enterprise, 'empty', { mailProvider: 'gmail' }],
  ['warn hosted_elsewhere', personal, 'empty', { mailProvider: 'gmail' }],
  ['warn shadow_msa', personal, 'empty', { mailProvider: null }],
  ['warn shadow_msa', personal, 'empty', { mailProvider: 'Not A Provider' }],

  ['clean non_outlook', gmail, 'not_empty', {}],
  ['retry account_type_unknown', firm, 'not_empty', {}],
  ['clean enterprise_account_type', enterprise, 'not_empty', {}],
  ['clean consumer_address', consumer, 'not_empty', inbox(0)],
  ['warn alias_elsewhere', personal, 'not_empty', { mailProvider: 'zoho' }],
  ['retry inbox_not_ready', personal, 'not_empty', {}],
  ['retry inbox_not_ready', personal, 'not_empty', { ...inbox(3), inboxTotalCountKnown: false }],
  ['retry inbox_not_ready', personal, 'not_empty', inbox(2.5)],
  ['warn shadow_msa', personal, 'not_empty', inbox(0)],
  ['clean inbox_has_mail', personal, 'not_empty', inbox(3)],
]

test.each(cases)('%s: %o, mailbox %s, %o', (expected, account, mailboxState, facts) => {
  // The defaults describe an inbox that was not counted, and the facts of a case override them. A
  // filled personal mailbox with no facts therefore ends at "retry inbox_not_ready".
  const decision = decideMailboxHint({
    inboxPresent: false,
    inboxTotalCountKnown: false,
    ...facts,
    account,
    mailboxState,
  })
  // Relies on the action being the first property: { action: 'warn', kind: 'shadow_msa' } becomes
  // "warn shadow_msa".
  expect(Object.values(decision).join(' ')).toBe(expected)
})

test('an empty inbox contradicts a clean verdict only if that rested on the account type', () => {
  const empty = { inboxPresent: true, inboxTotalCountKnown: true, inboxTotalCount: 0 }
  const restedOnType: MailboxHintEntry = {
    verdict: 'clean',
    evidence: { basis: 'enterprise_account_type', accountType: 'enterprise' },
  }
  const stale = (entry: MailboxHintEntry, account: MailboxHintInput['account'], facts = empty): boolean =>
    isMailboxHintVerdictStale(entry, { ...account, ...facts })

  expect(stale(restedOnType, personal)).toBe(true)
  // A clean verdict without evidence is treated as resting on the account type, and an unknown
  // type does not protect it.
  expect(stale({ verdict: 'clean' }, firm)).toBe(true)
  expect(stale(restedOnType, enterprise)).toBe(false)
  expect(stale(restedOnType, consumer)).toBe(false)
  expect(stale(restedOnType, personal, { ...empty, inboxTotalCount: 1 })).toBe(false)
  expect(stale({ verdict: 'clean', evidence: { basis: 'inbox_has_mail' } }, personal)).toBe(false)
  expect(stale({ verdict: 'warned' }, personal)).toBe(false)
})

test('a decided personal account gets one later look for another provider', () => {
  const warned: MailboxHintEntry = { verdict: 'warned', warnedKind: 'shadow_msa' }
  expect(isMailboxHintVerdictUpgradable(warned, personal)).toBe(true)
  expect(isMailboxHintVerdictUpgradable({ ...warned, hostedElsewhereChecked: true }, personal)).toBe(false)
  expect(isMailboxHintVerdictUpgradable({ ...warned, warnedKind: 'alias_elsewhere' }, personal)).toBe(false)
  // Counted attempts without a verdict are not a decision, so there is nothing to look at again.
  expect(isMailboxHintVerdictUpgradable({ unknownAttempts: 2 }, personal)).toBe(false)
  expect(isMailboxHintVerdictUpgradable(warned, consumer)).toBe(false)
  expect(isMailboxHintVerdictUpgradable(warned, enterprise)).toBe(false)
})
