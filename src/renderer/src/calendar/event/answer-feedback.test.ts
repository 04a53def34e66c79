/*
 * Checks the message chosen after an answer, and which events of a series count as answered. The
 * first test is a table whose rows describe the question and the server's result in short form,
 * and compares one line of text per row. The second varies the source and the result for the same
 * series.
 */
import { expect, test } from 'vitest'
import type { RsvpResult } from '#shared/types/calendar-event.ts'
import { rsvpSeriesOverlay, selectRsvpToast } from './answer-feedback.ts'

/**
 * An empty start stands for an occurrence whose date cannot be formatted.
 */
const dates = (...starts: readonly string[]) => starts.map(start => ({ id: `id ${start}`, start }))
const result = (fields: Partial<RsvpResult>): RsvpResult => ({
  eventId: 'e',
  htmlLink: '',
  providerUpdated: true,
  ...fields,
})

// Each row holds the test's name, the words "note" and "all" for what the user asked, the fields
// of the result, and the expected tone, key and dates.
test.for<[string, string, Partial<RsvpResult>, string]>([
  ['one event', '', {}, 'success rsvpSuccess'],
  ['one event, with a note', 'note', {}, 'success rsvpNoteSuccess'],
  [
    'a note that nobody got',
    'note all',
    { providerUpdated: false, appliedScope: 'all' },
    'warn rsvpNoteFailed',
  ],
  [
    'an answer without a note that only the server has',
    '',
    { providerUpdated: false },
    'success rsvpSuccess',
  ],
  ['a series that became one date', 'note all', { appliedScope: 'single' }, 'warn rsvpSingleFallback'],
  [
    'a series with a date that could not be answered',
    'note all',
    { appliedScope: 'all', exceptionsFailed: dates('1') },
    'warn rsvpSeriesExceptionsWarn',
  ],
  [
    'a series whose changed dates may have been missed',
    'all',
    { appliedScope: 'all', exceptionsComplete: false },
    'warn rsvpSeriesExceptionsWarn',
  ],
  ['a series', 'all', { appliedScope: 'all', exceptionsAnswered: [] }, 'success rsvpSeriesSuccess'],
  ['a series of which nothing is known', 'all', {}, 'success rsvpSuccess'],
  [
    'a series with changed dates, one of them unreadable',
    'all',
    { appliedScope: 'all', exceptionsAnswered: dates('1', '', '3') },
    'success rsvpSeriesExceptions 3: 1, 3, …',
  ],
  [
    'a series with many changed dates',
    'all',
    { appliedScope: 'all', exceptionsAnswered: dates('1', '2', '3', '4') },
    'success rsvpSeriesExceptions 4: 1, 2, 3, …',
  ],
])('the message after an answer to %s', ([, asked, fields, said]) => {
  const { tone, key, params } = selectRsvpToast({
    requestedAll: asked.includes('all'),
    hasNote: asked.includes('note'),
    result: result(fields),
    // Returns the start unchanged, so the empty one is filtered out like an unreadable date.
    formatOccurrence: ({ start }) => start,
  })
  const name = key.replace('calendar.popover.', '').replace('Toast', '')
  // The count covers unreadable dates too: of "1", "" and "3" two are listed, the count stays 3,
  // and the difference adds the ellipsis.
  expect([tone, name, ...(params ? [`${params.count}: ${params.dates}`] : [])].join(' ')).toBe(said)
})

test('an answer to an Outlook series applies to other occurrences only if all of them were answered', () => {
  const reach = (source: 'google' | 'outlook', fields: Partial<RsvpResult>, isForAll = true) =>
    rsvpSeriesOverlay({ source, recurringEventId: 'series' }, isForAll, result(fields))
  expect(reach('google', {})?.broad).toBe(true)
  // Without word from the server that the changed dates are complete, Outlook's answer is not
  // extended to them.
  expect(reach('outlook', {})?.broad).toBe(false)
  expect(reach('outlook', { exceptionsComplete: true, exceptionsAnswered: dates('1') })).toEqual({
    seriesId: 'series',
    broad: true,
    alsoIds: ['id 1'],
    excludeIds: undefined,
  })
  // The server has fallen back to one date, so nothing else in the series may be marked.
  expect(reach('google', { appliedScope: 'single' })).toBeUndefined()
  expect(reach('google', {}, false)).toBeUndefined()
})
