/*
 * Checks how MeetingNotesApiService turns backend answers into notes and errors, with each answer
 * queued by hand for its route. Unusable rows are dropped and unusable fields get a default, so
 * one bad value does not cost the rest. A failed request rejects with an error that carries a
 * status.
 */
import { expect, test } from 'vitest'
import { MEETING_NOTES_MAX_EVENTS } from '#shared/types/meeting-notes.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'
import { MeetingNotesApiService } from './meeting-notes.ts'

const NOTES = 'POST /api/transcription/notes_by_calendar_events'
const CONTENT = 'GET /api/transcription/{id}/markdown'

/**
 * The service is built on the same opened API that is returned, so answers queued by a test reach
 * it.
 */
const openNotes = async () => {
  const opened = await openCalendarApi()
  return { ...opened, notes: new MeetingNotesApiService(opened) }
}

test('each event has its notes, unless they cannot be read', async () => {
  const { notes, answerNext, backend } = await openNotes()
  // The first row has an unknown origin, an empty preview and a duration sent as text, the second
  // no `task_id`.
  const rows = [
    { task_id: 't/1', origin: 'phone', summary_preview: '', audio_duration: '60' },
    { title: 'nameless' },
    { task_id: 't2', title: 'Plan', origin: 'bot', matched_by: 'auto_time_overlap', audio_duration: 61.5 },
  ]
  answerNext(NOTES, { status: 0, data: { google_a: rows, outlook_b: 'none' } })
  const events = [
    { eventId: 'a', provider: 'google' },
    { eventId: 'b', provider: 'outlook' },
  ] as const
  // The slash in `t/1` is encoded in the link, so the id stays one path segment. A value that is
  // not a list gives an empty one.
  expect(await notes.notesByCalendarEvents(events)).toMatchObject({
    google_a: [
      {
        taskId: 't/1',
        title: '',
        origin: 'other',
        matchedBy: 'explicit',
        summaryPreview: null,
        audioDurationSec: null,
        webUrl: expect.stringMatching(/\/transcription\/t%2F1$/),
      },
      { taskId: 't2', title: 'Plan', origin: 'bot', matchedBy: 'auto_time_overlap', audioDurationSec: 61.5 },
    ],
    outlook_b: [],
  })
  expect(backend.requests.to(NOTES)[0]?.json()).toEqual({
    events: [
      { event_id: 'a', provider: 'google' },
      { event_id: 'b', provider: 'outlook' },
    ],
  })

  expect(await notes.notesByCalendarEvents([])).toEqual({})
  // One above the limit, made of the same event, so repeats count towards it.
  const tooMany = Array.from({ length: MEETING_NOTES_MAX_EVENTS + 1 }, () => events[0])
  await expect(notes.notesByCalendarEvents(tooMany)).rejects.toMatchObject({ status: 400 })
  // Still the one request from above: the empty and the oversized list are settled without asking
  // the backend.
  expect(backend.requests.to(NOTES)).toHaveLength(1)
})

test('a note contains its tasks, and a failure its status', async () => {
  const { notes, answerNext } = await openNotes()
  // Tasks are trimmed and a blank one is dropped; an empty deadline and a missing priority both
  // become null.
  const items = [{ task: ' Call Ben ', assignee: 'Ada', deadline: '' }, { task: '  ' }]
  answerNext(CONTENT, { data: { markdown: '# Plan', action_items: items } })
  expect(await notes.getNoteContent('t/1')).toEqual({
    taskId: 't/1',
    title: '',
    markdown: '# Plan',
    actionItems: [{ task: 'Call Ben', assignee: 'Ada', deadline: null, priority: null }],
  })

  // Each row holds the body, the HTTP status and the expected error. With HTTP 404 that status
  // wins over the body's 1; with HTTP 200 the body's 7 is used.
  const failures: [object, number, object][] = [
    [{ status: 1 }, 404, { message: 'getNoteContent: http_status 404', status: 404 }],
    [{ status: 7, message: 'Not yours' }, 200, { message: 'Not yours', status: 7 }],
    [[], 200, { message: 'getNoteContent: server returned non-object', status: -1 }],
  ]
  for (const [answer, httpStatus, error] of failures) {
    answerNext(CONTENT, answer, httpStatus)
    await expect(notes.getNoteContent('t')).rejects.toMatchObject({ name: 'MeetingNotesApiError', ...error })
  }
})
