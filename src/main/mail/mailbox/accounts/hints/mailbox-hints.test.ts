/*
 * Drives mailbox hints through an opened service and a test backend, from the accounts that the
 * server lists to the hint that a window reads and the verdict that is stored. Tests override
 * listed account fields, then reopen or refresh to start a round. Reopening replaces the queue in
 * memory but not the stored entries, so it stands for a restart or a change of user.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { ACCOUNTS_ROUTE, openAccounts } from '#tests/support/mailbox/open-accounts.ts'
import { USER } from '#tests/support/mailbox/open-mailbox.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { ackMailboxHint, peekMailboxHint } from './mailbox-hints.ts'

const openDecided = async () => {
  const opened = await openAccounts()
  const { service, backend, open } = opened
  return {
    ...opened,
    countProbes: () =>
      backend.requests.to(ACCOUNTS_ROUTE).filter(({ query }) => query.has('include_mailbox_stats')).length,
    async reopen(user = USER): Promise<void> {
      await service.close()
      await open(user)
    },
  }
}

test('a hint stays until it is shown, is given once, and never reaches the next user', async () => {
  const { gmail, mailbox, listWith, reopen, pushed, countProbes } = await openDecided()
  listWith({ [gmail.accountId]: { mailbox_state: 'empty' } })
  await reopen('ann')
  const unshown = peekMailboxHint(mailbox)
  expect(unshown).toMatchObject({ displayEmail: gmail.owner.address, kind: 'generic_empty' })
  expect([peekMailboxHint(mailbox), pushed('onMailboxHintPending').length]).toEqual([unshown, 1])
  await reopen()
  expect([peekMailboxHint(mailbox), ackMailboxHint(mailbox, unshown?.deliveryId ?? '')]).toEqual([
    null,
    false,
  ])

  // Nothing was recorded for ann, because her hint was never acknowledged, so she is judged again
  // and gets it now.
  await reopen('ann')
  const deliveryId = peekMailboxHint(mailbox)?.deliveryId ?? ''
  expect([ackMailboxHint(mailbox, deliveryId), ackMailboxHint(mailbox, deliveryId)]).toEqual([true, false])
  // The acknowledgement stored the verdict "warned", which outlives the session: the next opening
  // shows no hint and sends no probe.
  const probeCount = countProbes()
  await reopen('ann')
  expect([peekMailboxHint(mailbox), countProbes()]).toEqual([null, probeCount])
})

test('a probe that is answered after a change of user decides nothing, and holds up no round of the next', async () => {
  const { service, mailbox, backend, reopen, config, gmail, countProbes } = await openDecided()
  await service.close()
  const probeCount = countProbes()
  const answer = Promise.withResolvers<void>()
  // Faults are used up in order: the empty one lets the plain list through, and the second holds
  // the probe until the promise resolves.
  backend.faults.plan(ACCOUNTS_ROUTE, {})
  backend.faults.plan(ACCOUNTS_ROUTE, { heldUntil: answer.promise })
  await service.openForUser('ann')
  // Taken before the change of user, which puts a new object in its place. The late round clears
  // `isDraining` on this old one.
  const { hints } = mailbox
  await waitFor('the probe', () => countProbes() > probeCount)
  await reopen('ben')
  answer.resolve()
  await waitFor('the late round to end', () => !hints.isDraining)
  expect(config.getMailboxHintEntry('ben', gmail.accountId)?.verdict).toBe('clean')
  expect(config.getMailboxHintEntry('ann', gmail.accountId)).toBeUndefined()
})

test('the hint of an account that has left is dropped, and is given when it returns', async () => {
  const { gmail, mailbox, listWith, reopen, refresh } = await openDecided()
  const kinds: unknown[] = []
  for (const fields of [{ mailbox_state: 'empty' }, null, { mailbox_state: 'empty' }]) {
    const stop = listWith({ [gmail.accountId]: fields })
    // Only the first pass changes the user. The later ones stay in the session, so that the
    // registry sees the account leave and return.
    await (kinds.length === 0 ? reopen('ann') : refresh())
    kinds.push(peekMailboxHint(mailbox)?.kind)
    stop()
  }
  expect(kinds).toEqual(['generic_empty', undefined, 'generic_empty'])
})

test('an account that cannot be measured is probed five times, not again after a restart, but again after a new sign-in', async () => {
  const { gmail, imap, backend, config, listWith, refresh, reopen, countProbes } = await openDecided()
  const attempts = () => config.getMailboxHintEntry(USER, gmail.accountId)?.unknownAttempts
  const list = async (fields: object, others = {}) => {
    const stop = listWith({ [gmail.accountId]: { mailbox_state: 'unknown', ...fields }, ...others })
    await refresh()
    stop()
  }
  /** Starts a round: another account leaves and comes back. */
  const causeRound = async (beforeReturn?: () => void) => {
    // Leaving gives no reason for a round, but the return does, so faults planned in between meet
    // the round of the return.
    await list({}, { [imap.accountId]: null })
    beforeReturn?.()
    await list({})
  }
  config.clearMailboxHintForAccount(USER, gmail.accountId)
  await causeRound(() => {
    backend.faults.plan(ACCOUNTS_ROUTE, {})
    backend.faults.plan(ACCOUNTS_ROUTE, { answer: json({}, 400) })
  })
  // The probe that was answered with 400 has used up no attempt.
  expect(attempts()).toBeUndefined()
  const probeCount = countProbes()
  // Six rounds make five probes: the sixth finds the attempts used up.
  for (let round = 0; round < 6; round++) await causeRound()
  expect([attempts(), countProbes() - probeCount]).toEqual([5, 5])
  const stop = listWith({ [gmail.accountId]: { mailbox_state: 'unknown' } })
  // The first list after a restart starts a round too, but the stored five still hold, so no probe
  // is added.
  await reopen()
  await refresh()
  stop()
  expect([attempts(), countProbes() - probeCount]).toEqual([5, 5])

  // An account that no longer needs a sign-in has recovered, which resets its attempts. The round
  // that follows makes the first new one, hence 1.
  await list({ needs_reauth: true })
  await list({})
  expect(attempts()).toBe(1)
})

const PERSONAL = { account_type: 'personal', display_email: 'ann@example.org' }
const EMPTY_INBOX = {
  primary: [{ id: 'A', name: 'Inbox', well_known_name: 'inbox', total_count: 0, total_count_known: true }],
}

// The last two columns are the waiting hint and the change to the stored entry. An empty object
// means that the entry stays as it was, and null that it is gone.
test.each([
  ['names a provider', { mail_provider: 'naver' }, { kind: 'alias_elsewhere', mailProvider: 'naver' }, {}],
  ['names none', { mail_provider: null }, null, { hostedElsewhereChecked: true }],
  ['has no answer', {}, null, { unknownAttempts: 1 }],
  ['counts an empty inbox', { folders: EMPTY_INBOX }, { kind: 'shadow_msa' }, null],
])('a clean Outlook account turns out personal, and the server %s', async (_name, fields, hint, change) => {
  const { outlook, mailbox, config, listWith, reopen } = await openDecided()
  const entry = () => config.getMailboxHintEntry(USER, outlook.accountId)
  const clean = entry()
  expect(clean?.verdict).toBe('clean')
  listWith({ [outlook.accountId]: { ...PERSONAL, ...fields } })
  await reopen()
  expect(peekMailboxHint(mailbox)).toEqual(hint && expect.objectContaining(hint))
  expect(entry()).toEqual(change ? { ...clean, ...change } : undefined)
})

test('two Outlook accounts on one mailbox are reported once; shared ones and Gmail never', async () => {
  const { gmail, imap, outlook, listWith, refresh, trackedAs } = await openDecided()
  const primary = ['inbox', 'drafts'].map(name => ({ id: `AAM${name}`, name, well_known_name: name }))
  const same = { folders: { primary } }
  // Laid over the IMAP account's entry, id included, so it is listed as a second Outlook account.
  const twin = { ...same, id: 'outlook-twin@example.org', email: 'twin@example.org', platform: 'outlook' }
  const counts: number[] = []
  // The counts add up over the passes: the shared twin gives 0, the unshared one 1, and its
  // repetition adds nothing, because the pair is remembered.
  for (const is_shared of [true, false, false]) {
    const stop = listWith({
      [gmail.accountId]: same,
      [outlook.accountId]: same,
      [imap.accountId]: { ...twin, is_shared },
    })
    await refresh()
    stop()
    counts.push(trackedAs('account_duplicate_mailbox_detected').length)
  }
  expect(counts).toEqual([0, 1, 1])
  // The twin's id is itself an address, so a raw account id in the event would fail here too.
  expect(JSON.stringify(trackedAs('account_duplicate_mailbox_detected'))).not.toContain('@')
})
