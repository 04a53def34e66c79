/*
 * Checks the sample events through the same API that the application uses, from listing and
 * searching to proposals, forwarding, absences and meeting notes. The tests share one backend, so
 * a change made by one of them is seen by those after it, and the delivery that the proposal test
 * starts is not stopped before the forwarding test waits for an answer. The last test leaves the
 * sample user and asks as a user without sample data.
 */
import { expect, test } from 'vitest'
import { MeetingNotesApiService } from '#main/calendar/api/meeting-notes.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import { startDelivery } from '../mail/sending/delivery.ts'
import { sessions } from '../sessions.ts'

const DAY_MS = 86_400_000
const dayFromNow = (days: number): string => new Date(Date.now() + days * DAY_MS).toISOString()
/**
 * Begins a week back, so that `findEvent` also reaches meetings that are already over.
 */
const MONTH = { start: dayFromNow(-7), end: dayFromNow(28), timezone: 'UTC' }

const sample = await openCalendarApi({ messagesPerMailbox: 20, isLifelike: true })
const { api, backend } = sample

/**
 * Reads the list anew at each call, so a test can call it again after a change to see the new
 * state. A missing title throws here, which names the event instead of failing later on an
 * undefined value.
 */
const findEvent = async (title: string) => {
  const { events } = await api.listEvents(MONTH)
  const event = events.find(candidate => candidate.title === title)
  if (!event) throw new Error(`${title} is in no calendar`)
  return event
}

test('every calendar has events, and each invitation of the mail is one', async () => {
  const calendars = await api.listCalendars()
  const { events } = await api.listEvents(MONTH)
  for (const { id, accountId, name } of calendars)
    expect([name, events.some(event => event.calendarId === id && event.accountId === accountId)]).toEqual([
      name,
      true,
    ])
  const { all } = backend.store.of(mailboxes)
  // Leaves out what need not be in a calendar: the mail of IMAP accounts, invitations to times
  // that have passed, and messages that do not name the mailbox's owner among their direct
  // recipients.
  const invited = all.flatMap(({ provider, messages, owner }) =>
    messages.filter(
      ({ invitation, to }) =>
        provider !== 'imap' &&
        invitation &&
        invitation.startsAt > Date.now() &&
        to.some(({ address }) => address === owner.address),
    ),
  )
  // Without this the loop below would also pass on an empty list.
  expect(invited.length).toBeGreaterThan(2)
  for (const { id } of invited) expect(events.map(({ sourceEmailId }) => sourceEmailId)).toContain(id)
})

test('a search reads only the calendars that were asked for', async () => {
  const calendars = await api.listCalendars()
  const scopes = calendars.map(({ id, accountId }) => ({ accountId, calendarId: id }))
  // The default query has the words of "Spring tide" in another order and case, so a match shows
  // that neither counts. The set reduces events of the same title to one entry.
  const search = async (asked: typeof scopes, query = 'TIDE spring') => {
    const { events } = await api.searchEvents({ ...MONTH, query, scopes: asked })
    return [...new Set(events.map(({ title }) => title))]
  }
  expect(await search(scopes)).toEqual(['Spring tide'])
  // The event is not in the first calendar, so it must not be found when that one alone is asked
  // for.
  expect(await search(scopes.slice(0, 1))).toEqual([])
  // HTML tags are not searched.
  expect(await search(scopes, '</')).toEqual([])
})

test('a guest’s proposal of another time is a comment at Google and a field at Outlook', async () => {
  // Guests answer without delay, so that later tests need not wait long for them.
  startDelivery(backend.store, { guestAnswerDelayMs: 0 })
  for (const [title, delivery] of [
    ['Lighting walk with Lumen', 'comment'],
    ['Partners’ meeting', 'native'],
  ] as const) {
    const { id: eventId, source: platform } = await findEvent(title)
    // The proposed time begins in five days and lasts a tenth of a day, which is 2 hours and 24
    // minutes.
    const [proposedStart, proposedEnd] = [dayFromNow(5), dayFromNow(5.1)]
    const proposal = { eventId, platform, proposedStart, proposedEnd, message: 'After lunch?' }
    expect(await api.proposeNewTime(proposal)).toMatchObject({ delivery })
    expect(await api.listProposals({ eventId, platform })).toMatchObject([{ proposedStart, eventId }])
    // A proposal also answers the invitation, which is why the event is read again here.
    expect(await findEvent(title)).toMatchObject({ myResponseStatus: 'tentative' })
  }
})

test('somebody who answers a forwarded invitation becomes a guest', async () => {
  // `attendees` is the guest list before forwarding. The test waits for it to grow, because the
  // answer arrives some time after the call has returned.
  const { id: eventId, attendees = [] } = await findEvent('Review of span B')
  const recipients = ['lucy.penrose@lumen.example']
  const forwarded = await api.forwardEvent({ eventId, platform: 'google', recipients })
  expect(forwarded.forwardEffect).toBe('invitation_sent')
  const guests = async () => (await findEvent('Review of span B')).attendees ?? []
  await waitFor('the answer', async () => (await guests()).length > attendees.length)
  expect((await guests()).at(-1)).toMatchObject({ email: recipients[0], responseStatus: 'tentative' })
  // The recipient is now on the guest list, so the same call reports that instead of sending a
  // second invitation.
  const again = await api.forwardEvent({ eventId, platform: 'google', recipients })
  expect(again.forwardEffect).toBe('already_invited')
})

test('meetings that an absence has declined can be answered, unless they are cancelled', async () => {
  const { id: eventId, source: platform } = await findEvent('Away: walking in the hills')
  const { meetings } = await api.listDeclinedMeetings({ eventId, platform })
  expect(meetings.map(({ title, canChangeResponse }) => [title, canChangeResponse])).toEqual([
    ['Budget of the library extension', true],
    ['Samples of the cladding', false],
  ])
})

test('a meeting that was recorded has its notes', async () => {
  const notes = new MeetingNotesApiService(sample)
  const { id: eventId } = await findEvent('Kick-off with the rowing club')
  // The second id belongs to no event. It must still get its own key, made of provider and id,
  // with an empty list.
  const found = await notes.notesByCalendarEvents([
    { eventId, provider: 'google' },
    { eventId: 'other', provider: 'google' },
  ])
  const [note] = found[`google_${eventId}`] ?? []
  expect(found.google_other).toEqual([])
  // The text must open with the mark of scripted samples; the `s` flag lets `.*` run across the
  // line breaks that follow it. The empty object accepts whatever the second action item holds,
  // but there must be exactly two.
  expect(await notes.getNoteContent(note?.taskId ?? '')).toMatchObject({
    markdown: expect.stringMatching(/^Scripted sample, no model\..*Headroom/s),
    actionItems: [{ assignee: 'Grace Adeyemi' }, {}],
  })
  const [mail] = backend.store
    .of(mailboxes)
    .all.flatMap(({ messages }) =>
      messages.filter(({ subject }) => subject === `Meeting notes: ${note?.title}`),
    )
  // The mail must be later than the notes. If it is missing, its date counts as 0 and the
  // difference is negative, so the test fails.
  expect((mail?.date ?? 0) - Date.parse(note?.createdAt ?? '')).toBeGreaterThan(0)
})

test.runIf(backend.users.own)(
  'without sample data nothing is connected, and changes are refused',
  async () => {
    // Opens a session directly in the store of the user without sample data. The requests below
    // carry its cookie, since `api` belongs to the sample user.
    const cookie = `session_id=${backend.users.own?.of(sessions).open()}`
    const ask = async (path: string, init: RequestInit = {}) => {
      const url = `${backend.origins.default}/api/ai-calendar/${path}`
      const answer = await fetch(url, { ...init, headers: { cookie } })
      return [answer.status, ((await answer.json()) as { data?: object }).data]
    }
    expect(await ask('connection-status')).toMatchObject([200, { google: { connected: false } }])
    expect(await ask(`events?start=${MONTH.start}&end=${MONTH.end}`)).toMatchObject([200, { events: [] }])
    expect(await ask('events/1?platform=google', { method: 'DELETE' })).toEqual([404, undefined])
  },
)
