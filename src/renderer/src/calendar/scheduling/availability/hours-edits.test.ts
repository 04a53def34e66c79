/*
 * Checks the edits of hours and mailbox choices as plain functions, without a page. The hour edits
 * change the drafts they receive, so later assertions depend on the earlier calls, while the
 * mailbox functions return new lists.
 */
import { expect, test } from 'vitest'
import { type DateOverrideDraft, toWeeklyDraft } from './availability-draft.ts'
import { addOverride, copyDayToAll, removeOverrideWindow, removeWindow } from './hours-edits.ts'
import { disconnectedMailboxes, updateMailboxChoice } from './mailbox-choice.ts'

test('a weekday without hours is switched off, a single date stays available, and copied hours are independent', () => {
  const week = toWeeklyDraft()
  const [monday, tuesday] = week
  if (!monday || !tuesday) throw new Error('The week has no days')
  monday.enabled = true
  copyDayToAll(week, monday)
  expect(week.every(({ enabled }) => enabled)).toBe(true)
  // The splice leaves Monday empty, so it is switched off and gets the default hours back: the
  // length is 1, not 0.
  removeWindow(monday, 0)
  expect([monday.enabled, monday.windows.length, tuesday.enabled]).toEqual([false, 1, true])
  const [window] = monday.windows
  if (window) window.startTime = '11:00'
  expect(tuesday.windows[0]?.startTime).toBe('09:00')

  const override: DateOverrideDraft = { date: '2027-03-01', available: true, windows: [] }
  removeOverrideWindow(override, 0)
  expect([override.available, override.windows.length]).toEqual([true, 1])
})

test('each added date is the next free one, and is unavailable at first', () => {
  const overrides: DateOverrideDraft[] = []
  // Months count from 0, so this is 27 February 2027. The search starts tomorrow and crosses into
  // March after the 28th.
  const noon = new Date(2027, 1, 27, 12)
  for (const _ of [1, 2, 3]) addOverride(overrides, noon)
  expect(overrides.map(({ date, available }) => [date, available])).toEqual([
    ['2027-02-28', false],
    ['2027-03-01', false],
    ['2027-03-02', false],
  ])
})

test('mailboxes keep their order, and a disconnected one stays until it is unticked', () => {
  const connected = ['gmail-a', 'gmail-b', 'outlook-c']
  // Null means all mailboxes, so unticking one turns it into a list of the other connected ones.
  expect(updateMailboxChoice(null, connected, 'gmail-b', false)).toEqual(['gmail-a', 'outlook-c'])
  const choice = ['imap-old', ' GMAIL-B']
  expect(disconnectedMailboxes(choice, connected)).toEqual(['imap-old'])
  // Ticking rebuilds the list from the connected ids, which replaces ' GMAIL-B' by 'gmail-b'.
  // Unticking only filters, so the stored spelling survives.
  expect(updateMailboxChoice(choice, connected, 'gmail-a', true)).toEqual(['gmail-a', 'gmail-b', 'imap-old'])
  expect(updateMailboxChoice(choice, connected, 'imap-old', false)).toEqual([' GMAIL-B'])
})
