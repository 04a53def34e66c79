/*
 * Runs the meeting note handlers with the real `MeetingNotesApiService` against a test backend. It
 * first follows the normal path from listed events to their notes and the content of one note.
 * Then it sends invalid requests and compares the number of backend requests before and after, and
 * last it lets the backend refuse a request.
 */
import { expect, test } from 'vitest'
import { MeetingNotesApiService } from '#main/calendar/api/meeting-notes.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { MeetingNotesEventRef } from '#shared/types/meeting-notes.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'
import { meetingNoteHandlers } from './meeting-note-handlers.ts'

const DAY_MS = 24 * 60 * 60 * 1000
/**
 * An empty object is enough, because the handlers do not use their window argument.
 */
const window = {} as PlatformWindow

test('a window finds the notes of its meetings, and an invalid request is not sent', async () => {
  const { api, backend, answerNext, ...access } = await openCalendarApi({ isLifelike: true })
  const { byCalendarEvents, getContent } = meetingNoteHandlers({
    meetingNotesApi: new MeetingNotesApiService(access),
  })
  const dayFromNow = (days: number) => new Date(Date.now() + days * DAY_MS).toISOString()
  const { events } = await api.listEvents({ start: dayFromNow(-7), end: dayFromNow(1), timezone: 'UTC' })
  // Recurring events are left out. The source of an event serves as its provider, and the cast
  // hides that the two types differ: a source other than 'google' or 'outlook' would get the whole
  // list refused.
  const refs = events
    .filter(({ recurring }) => !recurring)
    .map(({ id, source }) => ({ eventId: id, provider: source }) as MeetingNotesEventRef)
  const found = await byCalendarEvents(window, refs)
  // The notes come grouped, so the groups are joined and the first note is taken. After a failed
  // request `note` is undefined and the next expectation fails.
  const [note] = found.success ? Object.values(found.data).flat() : []
  expect(note).toMatchObject({ title: expect.stringMatching(/./), webUrl: expect.stringMatching(/^http/) })
  expect(await getContent(window, note?.taskId ?? '')).toMatchObject({
    data: { taskId: note?.taskId, markdown: expect.stringContaining(note?.summaryPreview ?? '?') },
  })

  // Taken after the valid requests, so that the same count at the end proves that no refused
  // request was sent.
  const asked = backend.requests.all.length
  const google = { eventId: 'a', provider: 'google' } as const
  // Used for the list of 51, one more than allowed, and for the mixed list, where a single bad
  // entry is enough to refuse everything.
  const cases: [unknown, string][] = [
    [undefined, 'events required'],
    [[], 'events required'],
    [Array.from({ length: 51 }, () => google), 'max 50 events per request'],
    [[google, { eventId: 'b', provider: 'caldav' }], 'eventId/provider required'],
  ]
  for (const [wrong, reason] of cases)
    expect(await byCalendarEvents(window, wrong as MeetingNotesEventRef[])).toEqual({
      success: false,
      error: { message: `meetingNotesByCalendarEvents: ${reason}` },
    })
  expect(await getContent(window, '')).toMatchObject({
    error: { message: 'meetingNotesGetContent: taskId required' },
  })
  expect(backend.requests.all).toHaveLength(asked)

  // The backend's own message reaches the window as it is, without the operation name that stands
  // before the refusals above.
  answerNext('GET /api/transcription/{id}/markdown', { status: 7, message: 'Not yours' })
  expect(await getContent(window, 't')).toEqual({ success: false, error: { message: 'Not yours' } })
})
