/*
 * Runs the real preferences store in a temporary folder and checks the two nudge ledgers through
 * its public methods. Most steps go through a restart, which flushes pending writes and builds a
 * new store from the same folder, so the expectations cover the written file and its repair as
 * well as memory. The captured info lines serve as evidence too: they show when a call wrote
 * nothing, and that no account id leaks into the log. The last test makes a write fail and waits
 * for memory to return to the stored state.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { toLogLine } from '#shared/log-line.ts'
import { IMAP_AWARENESS_MAX_SHOWS, IMAP_AWARENESS_MIN_INTERVAL_MS } from '#shared/mail/imap-awareness.ts'
import { MAILBOX_HINT_UNKNOWN_ATTEMPT_LIMIT } from '#shared/mail/mailbox-hints.ts'
import type { Log } from '#shared/types/log.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { flushDeferredJsonWritesSync } from '../deferred-json.ts'
import { createUserConfigStore, type UserConfigStore } from './store.ts'

const ADA = 'outlook-ada@x.example'
const CLEAN = { basis: 'enterprise_account_type', accountType: 'enterprise' } as const

let folder: string
let lines: string[]
let store: UserConfigStore

const log: Log = {
  debug() {},
  info: (...words) => void lines.push(toLogLine(...words)),
  warn() {},
  error() {},
}

/**
 * The flush has to come first, because the new store reads the folder and would otherwise miss
 * changes that are still waiting to be written.
 */
const restart = (): void => {
  flushDeferredJsonWritesSync()
  store = createUserConfigStore(() => folder, log)
}

beforeEach(() => {
  folder = temporaryFolder()
  lines = []
  restart()
})

test('the findings about an account are kept across restarts until it is removed', () => {
  // Runs one attempt past the limit, to show that the count stays capped and the answer stays
  // true.
  for (let attempt = 1; attempt <= MAILBOX_HINT_UNKNOWN_ATTEMPT_LIMIT + 1; attempt++) {
    const isUsedUp = store.chargeMailboxHintUnknown('user', ADA)
    expect(isUsedUp, `${attempt}`).toBe(attempt >= MAILBOX_HINT_UNKNOWN_ATTEMPT_LIMIT)
    restart()
  }
  // No verdict exists yet, so this call must leave the entry as it is.
  store.markMailboxHintHostedElsewhereChecked('user', ADA)
  const unknownAttempts = MAILBOX_HINT_UNKNOWN_ATTEMPT_LIMIT
  expect(store.getMailboxHintEntry('user', ADA)).toEqual({ unknownAttempts })

  // A clean verdict drops the kind passed with it.
  store.recordMailboxHintVerdict('user', ADA, 'clean', CLEAN, 'shadow_msa')
  expect(store.getMailboxHintEntry('user', ADA)).toEqual({
    unknownAttempts,
    verdict: 'clean',
    evidence: CLEAN,
  })
  restart()
  const written = lines.length
  // The spread makes a new object with equal content, so this passes only if evidence is compared
  // by value.
  store.recordMailboxHintVerdict('user', ADA, 'clean', { ...CLEAN })
  expect(lines).toHaveLength(written)

  // The new verdict comes without evidence, so the old evidence must disappear instead of being
  // merged in.
  store.recordMailboxHintVerdict('user', ADA, 'warned', undefined, 'shadow_msa')
  store.markMailboxHintHostedElsewhereChecked('user', ADA)
  store.resetMailboxHintUnknownAttempts('user', ADA)
  store.recordMailboxHintVerdict('other', ADA, 'clean')
  restart()
  expect(store.getMailboxHintEntry('user', ADA)).toEqual({
    verdict: 'warned',
    warnedKind: 'shadow_msa',
    hostedElsewhereChecked: true,
    unknownAttempts: 0,
  })
  store.clearMailboxHintForAccount('user', ADA)
  expect([store.getMailboxHintLedger('user'), store.getMailboxHintLedger('other')]).toEqual([
    {},
    { [ADA]: { verdict: 'clean' } },
  ])
  expect(lines.filter(line => line.includes('@'))).toEqual([])
})

test('the nudge for IMAP accounts is shown a few times, and never after one is connected', () => {
  let now = 1_000
  const show = () => store.recordImapAwarenessShown('user', 'icloud', now)
  for (let shownCount = 1; shownCount <= IMAP_AWARENESS_MAX_SHOWS; shownCount++) {
    const shown = { verdict: 'pending', shownCount, lastShownAt: now }
    // The second call at the same time is not due, so it returns the stored entry without counting
    // again.
    expect([show(), show()]).toEqual([shown, shown])
    // A dismissal does not end the series: once the interval has passed, the next show sets the
    // verdict back to pending.
    expect(store.recordImapAwarenessVerdict('user', 'icloud', 'dismissed')).toBe(true)
    now += IMAP_AWARENESS_MIN_INTERVAL_MS
    restart()
  }
  expect(show()).toMatchObject({ verdict: 'dismissed', shownCount: IMAP_AWARENESS_MAX_SHOWS })

  const record = (profile: string, verdict: 'dismissed' | 'connected') =>
    store.recordImapAwarenessVerdict('user', profile, verdict)
  expect([record('naver', 'connected'), record('naver', 'dismissed')]).toEqual([true, true])
  restart()
  const connected = { verdict: 'connected', shownCount: 0, lastShownAt: null }
  expect(store.recordImapAwarenessShown('user', 'naver', now)).toEqual(connected)
  expect([record('custom', 'connected'), store.recordImapAwarenessVerdict('', 'naver', 'connected')]).toEqual(
    [false, false],
  )
})

test('after a change that could not be written, memory matches the file', async () => {
  store.recordMailboxHintVerdict('user', ADA, 'clean')
  // Waiting for this write puts the clean verdict on disk before writing is blocked.
  await store.setTheme('dark')
  // A folder in the place of the temporary file makes the next write fail.
  mkdirSync(join(folder, 'user-config.json.async.tmp'))
  store.clearMailboxHintForAccount('user', ADA)
  store.chargeMailboxHintUnknown('user', 'gmail-b@x.example')
  expect(store.getMailboxHintEntry('user', ADA)).toBeUndefined()
  await waitFor('the old record', () => store.getMailboxHintEntry('user', ADA))
  // The cleared entry is back, and the charge for the second account is gone with the failed
  // write.
  expect(Object.keys(store.getMailboxHintLedger('user'))).toEqual([ADA])
})
