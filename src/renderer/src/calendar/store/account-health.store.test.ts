/*
 * Checks how long the calendar remembers that a mailbox could not be read. Both tests set a
 * trouble for one account in the backend, refresh, and compare the accounts listed as failed; a
 * change in the backend shows only after the next refresh.
 */
import { expect, test } from 'vitest'
import { calendarTroubles } from '#local-backend/mail/accounts.ts'
import { openWeek } from '#tests/support/store/open-calendar.ts'

test('a mailbox counts as unreadable until a new answer includes it, or the user signs out', async () => {
  const { calendar, main, world } = await openWeek()
  const { accountId } = world.mail.of('gmail')
  const [own] = calendar.providerCalendars.filter(entry => entry.accountId === accountId)
  const troubles = world.backend.store.of(calendarTroubles)
  const failed = () => [...calendar.calendarAccountReadFailures.keys()]

  troubles.set(accountId, 'reauth_required')
  await calendar.refresh()
  expect(failed()).toEqual([accountId])

  troubles.clear()
  // With its calendar hidden, the refresh brings no news of this mailbox, so the old failure stays
  // although the trouble is gone. Showing the calendar again lets the next refresh clear it.
  calendar.toggleCalendarVisibility(accountId, own?.id ?? '')
  await calendar.refresh()
  expect(failed()).toEqual([accountId])
  calendar.toggleCalendarVisibility(accountId, own?.id ?? '')
  await calendar.refresh()
  expect(failed()).toEqual([])

  troubles.set(accountId, 'provider_read_failed')
  await calendar.refresh()
  calendar.dismissCalendarHealthRow('a:unavailable')
  // Only the first call for a row returns true; the repeat returns false.
  expect([1, 2].map(() => calendar.markCalendarHealthRowShown('a:unavailable'))).toEqual([true, false])
  main.signOut()
  expect([failed(), calendar.dismissedCalendarHealthRows.size]).toEqual([[], 0])
  // Signing out also forgets which rows were shown, so the same row counts as new.
  expect(calendar.markCalendarHealthRowShown('a:unavailable')).toBe(true)
})

test('a mailbox that is switched off in the calendar loses its warning once it works again', async () => {
  const { calendar, world } = await openWeek()
  const { accountId } = world.mail.of('gmail')
  const troubles = world.backend.store.of(calendarTroubles)
  const failed = () => [...calendar.calendarAccountReadFailures.keys()]

  // Unlike a hidden calendar, an account that is switched off still has its failure both recorded
  // and cleared by a refresh.
  calendar.setAccountEnabled(accountId, false)
  troubles.set(accountId, 'reauth_required')
  await calendar.refresh()
  expect(failed()).toEqual([accountId])
  troubles.clear()
  await calendar.refresh()
  expect(failed()).toEqual([])
})
