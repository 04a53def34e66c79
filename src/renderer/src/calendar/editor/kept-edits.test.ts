/*
 * Checks that an edit to the recurrence outlasts a rename made elsewhere. One card holds the
 * user's edit, the tracker merges the list's row with the single event, and a second card opened
 * from that result receives the kept edits.
 */
import { expect, test } from 'vitest'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { type CardState, createCardState } from './card-state.ts'
import { trackNewestVersion } from './host/newest-version.ts'
import { keepEdits, restoreEdits } from './kept-edits.ts'
import type { Card } from './rules/card-mode.ts'
import { seedCard } from './rules/seeding.ts'
import { calendarEventToQorcal } from './seeds.ts'

const openCard = (event: CalendarEvent): CardState => {
  const state = createCardState(calendarEventToQorcal(event, 'modify', 'UTC'), { isForm: true })
  seedCard({ state, calendar: { referenceTz: 'UTC' }, hasNewerFeatures: () => true } as unknown as Card)
  return state
}

test('a chosen recurrence is kept in the newest version, although lists do not contain the recurrence', () => {
  const row = exampleEvent({ recurring: true })
  const recurrenceRule = { frequency: 'weekly', interval: 1, weekdays: ['MO'] } as const
  const mine = openCard({ ...row, recurrenceRule })
  mine.edited.recurrence = { ...recurrenceRule, interval: 2 }
  const renamed = { ...row, title: 'Theirs' }
  // `renamed` is given the new title but no rule, so the merge has to take the rule from `detail`.
  // If it were lost, the baselines of the two cards would differ and `restoreEdits` would drop the
  // interval of 2.
  const { event } = trackNewestVersion(row).processReading({
    row: renamed,
    detail: { ...renamed, recurrenceRule },
    isFromProvider: true,
    isAfterSave: false,
  })
  const newest = openCard(event)
  restoreEdits(newest, keepEdits(mine))
  expect(newest.edited).toMatchObject({ summary: 'Theirs', recurrence: { interval: 2 } })
})
