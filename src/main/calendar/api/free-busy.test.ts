/*
 * Checks getAttendeeFreeBusy against the local backend, first with its sample people and then with
 * answers planted through answerNext. The first test creates an event, so the busy time comes from
 * the backend's own calendar data. The planted answers show how odd values are read, and which
 * refusals become a result and which an error.
 */
import { expect, test } from 'vitest'
import { GRACE, LUCY, NIAMH } from '#local-backend/sample/recent/people.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'

const FREE_BUSY = 'POST /api/ai-calendar/attendees/free-busy'

const asked = {
  platform: 'outlook',
  attendees: ['a@x.example', 'b@x.example'],
  date: '2031-03-04',
  timezone: 'Europe/Berlin',
}

// The meeting from 09:00 to 16:30 in Berlin is 08:00Z to 15:30Z, because Berlin is one hour ahead
// of UTC in early March. The expected suggestions are in UTC.
test('people who share nothing are unknown, and the free times are those of the others', async () => {
  const { api } = await openCalendarApi()
  const meeting = { startTime: '2031-03-04T09:00:00', endTime: '2031-03-04T16:30:00' }
  const { timezone } = asked
  await api.createEvent({ ...meeting, timezone, platform: 'outlook', attendees: [LUCY.address] })
  const attendees = [LUCY.address, GRACE.address, 'nobody@x.example']
  const question = { ...asked, attendees, durationMinutes: 60 }
  const answer = await api.getAttendeeFreeBusy(question)
  expect(answer).toMatchObject({ queried: 1, total: 3, coverage: 'partial', throttled: false })
  expect(answer.schedules.map(({ status }) => status)).toEqual(['known', 'unknown', 'unknown'])
  expect(answer.suggestions).toHaveLength(3)
  // This is 07:00 to 08:00 in Berlin, so it ends before the meeting starts but is marked as
  // outside the usual hours.
  expect(answer.suggestions[0]).toEqual({
    start: '2031-03-04T06:00:00.000Z',
    end: '2031-03-04T07:00:00.000Z',
    outsideUsualHours: true,
  })
  // Half an hour fits between the end of the meeting at 16:30 and 17:00 in Berlin, which is 15:30Z
  // to 16:00Z.
  expect((await api.getAttendeeFreeBusy({ ...question, durationMinutes: 30 })).suggestions).toEqual([
    { start: '2031-03-04T15:30:00.000Z', end: '2031-03-04T16:00:00.000Z', outsideUsualHours: false },
  ])
  // Nobody in this question has a known schedule, so no time may be offered as free.
  expect((await api.getAttendeeFreeBusy({ ...question, attendees: [GRACE.address] })).suggestions).toEqual([])
  const busyServer = [NIAMH.address]
  expect(await api.getAttendeeFreeBusy({ ...question, attendees: busyServer })).toMatchObject({
    schedules: [],
    throttled: true,
  })
  // The push changes the array in place, so the next question names both people. A throttled
  // answer can still contain a known schedule.
  busyServer.push(LUCY.address)
  const some = await api.getAttendeeFreeBusy({ ...question, attendees: busyServer })
  expect(some).toMatchObject({ throttled: true, schedules: [{ status: 'unknown' }, { status: 'known' }] })
})

test('unreadable times never count as free', async () => {
  const { api, answerNext, backend } = await openCalendarApi()
  const slot = { start: '2031-03-04T09:00:00Z', end: '2031-03-04T10:00:00Z' }
  // 'free' is not an accepted status, so the first person becomes unknown. 'away' is not an
  // accepted kind of block and becomes 'busy'. The last row has no email and is left out.
  const schedules = [
    { email: 'a@x.example', status: 'free', blocks: [{ ...slot, status: 'oof' }] },
    { email: 'b@x.example', status: 'known', blocks: [{ ...slot, status: 'away' }, { ...slot, end: 5 }, 7] },
    { status: 'known' },
  ]
  const suggestions = [slot, { ...slot, outside_usual_hours: true }, { start: slot.start }]
  // The answer has neither queried nor total, so both fall back to the two readable schedules. The
  // word 'most' is read as 'partial'.
  answerNext(FREE_BUSY, { status: 0, data: { schedules, suggestions, coverage: 'most', throttled: true } })
  expect(await api.getAttendeeFreeBusy(asked)).toEqual({
    schedules: [
      { email: 'a@x.example', status: 'unknown', blocks: [{ ...slot, status: 'oof' }] },
      { email: 'b@x.example', status: 'known', blocks: [{ ...slot, status: 'busy' }] },
    ],
    suggestions: [
      { ...slot, outsideUsualHours: false },
      { ...slot, outsideUsualHours: true },
    ],
    queried: 2,
    total: 2,
    coverage: 'partial',
    throttled: true,
  })
  // Without a duration the field is absent from the request, whereas a missing account is sent as
  // null.
  expect(backend.requests.to(FREE_BUSY)[0]?.json()).toEqual({ ...asked, account_email: null })
})

test('a throttled request is a result, and any other refusal a failure', async () => {
  const { api, answerNext } = await openCalendarApi()
  // The total of 2 in the result comes from the attendees in the question, as this answer has no
  // rows to count.
  answerNext(FREE_BUSY, { status: 1, throttled: true, message: 'Slow down' })
  expect(await api.getAttendeeFreeBusy(asked)).toEqual({
    schedules: [],
    suggestions: [],
    queried: 0,
    total: 2,
    coverage: 'partial',
    throttled: true,
  })
  answerNext(FREE_BUSY, { status: -4, error: 'feature_disabled', message: 'Not for you' })
  await expect(api.getAttendeeFreeBusy(asked)).rejects.toMatchObject({ status: -4, code: 'feature_disabled' })
  // The body reports success with status 0, but the HTTP status decides.
  answerNext(FREE_BUSY, { status: 0, data: { schedules: [], note: 'x'.repeat(300) } }, 500)
  const failure = await api.getAttendeeFreeBusy(asked).catch((error: unknown) => error)
  expect(failure).toMatchObject({ status: 500, code: 'freebusy-http-error' })
  // The start {"status":0 has 11 characters and 189 more follow, which makes 200 quoted characters
  // of a longer body.
  expect(String(failure)).toMatch(/getAttendeeFreeBusy: HTTP 500 \{"status":0.{189}$/)
})
