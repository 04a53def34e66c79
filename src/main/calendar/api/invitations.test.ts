/*
 * Checks the requests and results of the invitation calls against the local backend, with each
 * answer planted by answerNext before the call that uses it. Recorded requests then show what was
 * sent. Many comparisons use toStrictEqual, so a key that is present with the value undefined
 * would fail where the key should be absent.
 */
import { expect, test } from 'vitest'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'

const EVENT = '/api/ai-calendar/events/{id}'
const event = { eventId: 'e', platform: 'google' }

test('an answer to an invitation says how many dates it covers', async () => {
  const { api, answerNext, backend } = await openCalendarApi()
  const RSVP = `POST ${EVENT}/rsvp` as const
  answerNext(RSVP, { status: 0 })
  // The blank comment and the etag must not reach the server here: the first is empty after
  // trimming, and the second is sent for CalDAV alone.
  const yes = { ...event, response: 'accepted', comment: '  ', etag: 'v1' } as const
  // The answer has no data, and a missing provider_updated counts as true.
  expect(await api.respondEvent(yes)).toStrictEqual({ eventId: 'e', htmlLink: '', providerUpdated: true })

  // Several values here are unusable and must vanish from the result: the empty fallback, the
  // scope 'following', which is neither 'single' nor 'all', and the two exceptions without an id.
  // The exception 'moved' stays and gets an empty start.
  const data = {
    provider_updated: false,
    fallback: '',
    applied_scope: 'following',
    exceptions_answered: [{ start: 's' }, 'x', { id: 'moved' }],
    exceptions_complete: false,
  }
  answerNext(RSVP, { status: 0, data })
  const ofSeries = {
    ...yes,
    platform: 'caldav',
    scope: 'all',
    comment: ' Gladly ',
    accountEmail: 'a@x',
  } as const
  expect(await api.respondEvent(ofSeries)).toStrictEqual({
    eventId: 'e',
    htmlLink: '',
    providerUpdated: false,
    exceptionsAnswered: [{ id: 'moved', start: '' }],
    exceptionsComplete: false,
  })
  // Both requests went to the same endpoint, so they are compared in the order of sending.
  expect(backend.requests.to(RSVP).map(request => request.json())).toStrictEqual([
    { response: 'accepted', from_account: null },
    { response: 'accepted', from_account: 'a@x', etag: 'v1', scope: 'all', comment: 'Gladly' },
  ])
})

test("another time is proposed, and the user's own proposals can be read", async () => {
  const { api, answerNext, backend } = await openCalendarApi()
  const PROPOSE = `POST ${EVENT}/propose-new-time` as const
  answerNext(PROPOSE, { status: 0, data: { delivery: 'comment' } })
  const time = { proposedStart: '2024-05-06T09:00:00Z', proposedEnd: '2024-05-06T10:00:00Z' }
  expect(await api.proposeNewTime({ ...event, ...time })).toMatchObject({ delivery: 'comment' })
  const proposal = { proposed_start: time.proposedStart, proposed_end: time.proposedEnd }
  // A missing message and account are sent as null and not left out.
  expect(backend.requests.to(PROPOSE)[0]?.json()).toStrictEqual({
    ...proposal,
    message: null,
    from_account: null,
  })
  answerNext(`GET ${EVENT}/proposals`, { status: 0, data: { proposals: [{ id: 'p', ...proposal }] } })
  expect(await api.listProposals(event)).toMatchObject([{ id: 'p', ...time }])
})

// A 404 gives an empty list under the id of the event that was asked for. The 500 must not look
// like that, or a failure would pass for a meeting-free absence.
test('a server without lists of declined meetings is no failure, but a damaged list is', async () => {
  const { api, answerNext } = await openCalendarApi()
  const DECLINED = `GET ${EVENT}/declined-meetings` as const
  answerNext(DECLINED, { status: 1, error: 'not_found' }, 404)
  expect(await api.listDeclinedMeetings(event)).toStrictEqual({
    oooEventId: 'e',
    declineHandledBy: null,
    declinedCount: 0,
    truncated: false,
    meetings: [],
  })
  answerNext(DECLINED, { detail: 'broken' }, 500)
  await expect(api.listDeclinedMeetings(event)).rejects.toMatchObject({ status: 500 })
})
