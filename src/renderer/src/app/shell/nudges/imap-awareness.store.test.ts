/*
 * Runs the IMAP nudge on real stores over a test mailbox whose clock can be moved by days.
 * `openNudges` signs in with an iCloud address, and `startAfter` creates a new nudge as a restart
 * would, returning once its stored entry has been read. The tests then follow the toast, which
 * comes a limited number of times, and the card, which stays until the account is connected.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { useSettingsNavigation } from '#renderer/core/shell-requests.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import type { Account } from '#shared/types/account.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { USER } from '#tests/support/mailbox/open-mailbox.ts'
import { FAILURE } from '#tests/support/store/open-reading-store.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useImapAwarenessNudge } from './imap-awareness.ts'

const DAY_MS = 24 * 60 * 60 * 1000

const openNudges = async () => {
  const world = await openQuietMailbox(0)
  const main = openStores(world)
  // The capitals are deliberate input: the account connected later is spelled in lower case and
  // must still match.
  localStorage.setItem('vedovud.dev.signInAddress', 'Mara@iCloud.com')
  const roster = useAccountsStore()
  await roster.load()
  afterUse(roster.attach())
  const isSettingsOpen = ref(false)
  // Moves two clocks together: the one of the mailbox world and `Date`, from which the nudge
  // judges whether an offer is due.
  const wait = (days: number): void => {
    world.clock.advance(days * DAY_MS)
    vi.setSystemTime(world.mailbox.now())
  }
  // Only `Date` is faked. Real timers keep running, or the polling in these tests would hang.
  vi.useFakeTimers({ toFake: ['Date'] })
  afterUse(() => vi.useRealTimers())
  return {
    main,
    roster,
    wait,
    entry: () => world.config.getImapAwarenessEntry(USER, 'icloud'),

    /** Starts again, as the application does some days later. */
    async startAfter(days: number) {
      wait(days)
      // Earlier starts have made this call as well, so waiting for just any call would return
      // before the new nudge has its answer.
      const earlierCalls = main.callsOf('getImapAwarenessEntry').length
      const scope = effectScope()
      afterUse(() => scope.stop())
      const nudge = scope.run(() =>
        useImapAwarenessNudge({
          accounts: () => roster.accounts,
          isLoaded: () => roster.accountsInitialized,
          isServerConfirmed: () => roster.accountsServerConfirmed,
          isToastSuppressed: () => isSettingsOpen.value,
        }),
      ) as ReturnType<typeof useImapAwarenessNudge>
      await waitFor(
        'the answers to the nudge',
        () => main.callsOf('getImapAwarenessEntry').length > earlierCalls && main.isIdle(),
      )
      return nudge
    },
    async openAndCloseSettings() {
      // The passing of time alone triggers no watcher. Opening the settings makes the offer not
      // due, and closing them has it judged again at the current time. The tick between the two
      // lets the watcher see both states.
      for (const isOpen of [true, false]) {
        isSettingsOpen.value = isOpen
        await nextTick()
      }
    },
  }
}

test('after a start without a network the account is offered once the servers answer', async () => {
  const { main, startAfter } = await openNudges()
  // One failed request is enough to fail the whole load, so there is no target for the card
  // either.
  const repair = main.intercept('listImapSmtpPresets', () => FAILURE)
  const nudge = await startAfter(0)
  expect(nudge.cardTarget).toBeNull()
  repair()
  // The retry hangs on the change from offline to online, so both states are pushed in turn.
  for (const state of ['offline', 'online'] as const) {
    main.push('onOpsNetworkStateChanged', { state })
    await nextTick()
  }
  await expect.poll(() => nudge.toastTarget).toMatchObject({ profile: 'icloud' })
})

test('an account is offered three times, a week apart', async () => {
  const { startAfter, entry } = await openNudges()
  const offers: boolean[] = []
  // The offers fall on day 0, on day 7 (6 + 1) and on day 14. Day 6 is too early, and after three
  // offers even 30 more days bring none.
  for (const days of [0, 6, 1, 7, 30]) {
    const nudge = await startAfter(days)
    offers.push(nudge.toastTarget !== null)
    expect(nudge.cardTarget).toMatchObject({ profile: 'icloud', email: 'Mara@iCloud.com' })
    if (!nudge.toastTarget) continue
    const shownCount = (entry()?.shownCount ?? 0) + 1
    nudge.onToastShown()
    // The second call belongs to the same showing and must not raise the count.
    nudge.onToastShown()
    await expect.poll(() => entry()?.shownCount).toBe(shownCount)
    nudge.onToastDismiss()
    expect(nudge.toastTarget).toBeNull()
    await expect.poll(() => entry()?.verdict).toBe('dismissed')
  }
  expect([offers, entry()?.shownCount]).toEqual([[true, false, true, true, false], 3])
})

test('each offer counts also without a restart, and a dismissed one does not return for a week', async () => {
  const { startAfter, entry, wait, openAndCloseSettings } = await openNudges()
  const nudge = await startAfter(0)
  const offers: boolean[] = []
  // One nudge lives through all rounds here. The third round comes on the same day as the second
  // offer, and the fifth after all three have been used.
  for (const days of [0, 7, 0, 7, 7]) {
    wait(days)
    await openAndCloseSettings()
    offers.push(nudge.toastTarget !== null)
    if (!nudge.toastTarget) continue
    nudge.onToastShown()
    nudge.onToastDismiss()
    const shownCount = offers.filter(Boolean).length
    await expect.poll(entry).toMatchObject({ shownCount, verdict: 'dismissed' })
    // By the time this is answered, the nudge has recorded the offer.
    await useMail().getImapAwarenessEntry('icloud')
  }
  expect([offers, entry()?.shownCount]).toEqual([[true, true, false, true, false], 3])
})

test('the offer opens the form for that account, and never returns once the account is connected', async () => {
  const { main, roster, startAfter, entry } = await openNudges()
  const nudge = await startAfter(0)
  // Taken before the click, because connecting closes the toast and empties `toastTarget`.
  const { toastTarget: imapTarget } = nudge
  nudge.onToastConnect()
  expect(useSettingsNavigation().request.value).toEqual({ tab: 'accounts', imapTarget })

  const connected = { ...roster.accounts[0], platform: 'imap', displayEmail: 'mara@icloud.com' } as Account
  const accounts = [...roster.accounts, connected]
  main.push('onAccountsUpdated', { accounts })
  // This list does not come from the server. It hides the card at once, but nothing is recorded
  // yet.
  expect([nudge.cardTarget, entry()]).toEqual([null, undefined])
  main.push('onAccountsUpdated', { accounts, source: 'server' })
  await expect.poll(() => entry()?.verdict).toBe('connected')

  main.push('onAccountsUpdated', { accounts: accounts.slice(0, -1), source: 'server' })
  // The account is gone again, yet the recorded verdict keeps both the toast and the card away.
  const later = await startAfter(30)
  expect([later.toastTarget, later.cardTarget]).toEqual([null, null])
})
