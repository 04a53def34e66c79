/*
 * Checks that the user's answer to an invitation stays on screen while the server's lists lag
 * behind, and gives way once they have caught up or a minute has passed. `openInvitations` serves
 * lists built from a plain map of answers, so a test alternates between `answer`, which changes
 * only the store, and `load`, which delivers what the server claims. The last two tests build
 * their own lists, because they need etags, a single event read back, or a push from the mail.
 */
import { expect, test, vi } from 'vitest'
import type { AttendeeResponse, CalendarEvent } from '#shared/types/calendar-event.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openCalendar } from '#tests/support/store/open-calendar.ts'

type Answers = Readonly<Record<string, AttendeeResponse>>

/** Invitations by id: "single", and the occurrences of a series. */
const openInvitations = async (first: Answers) => {
  const { calendar, main } = await openCalendar()
  let sent = first
  let meanwhile = () => {}
  const list = (): readonly CalendarEvent[] =>
    Object.entries(sent).map(([id, myResponseStatus]) =>
      exampleEvent({ id, myResponseStatus, ...(id !== 'single' && { recurringEventId: 'series' }) }),
    )
  // The callback runs inside the request, so an answer given there is later than the request but
  // earlier than its list.
  main.calendar.intercept('listEvents', async () => {
    meanwhile()
    return { success: true, data: { events: list() } }
  })
  await calendar.init()
  // Faked only after `init`, which runs in real time. An answer ends through a timer and through a
  // comparison with `Date.now()`, so both have to move together.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  afterUse(() => vi.useRealTimers())
  return {
    calendar,
    shown: () => Object.fromEntries(calendar.events.map(event => [event.id, event.myResponseStatus])),
    answer: (
      id: string,
      status: AttendeeResponse,
      reach?: Readonly<{ broad: boolean; alsoIds?: readonly string[]; excludeIds?: readonly string[] }>,
    ) =>
      calendar.patchEventResponseStatus(
        id,
        status,
        calendar.events.find(event => event.id === id),
        reach && { seriesId: 'series', ...reach },
      ),
    /** Loads a list with these answers. `action` runs after the list was requested. */
    async load(answers: Answers, action = () => {}) {
      sent = answers
      meanwhile = action
      await calendar.refresh()
    },
  }
}

test('an answer shows until a later list contains it, or for a minute', async () => {
  const { calendar, shown, answer, load } = await openInvitations({ single: 'needsAction' })
  // This list contains the answer but was requested before it was given, so it does not confirm
  // it. The answer is therefore still pending when the next list says `needsAction`.
  await load({ single: 'accepted' }, () => answer('single', 'accepted'))
  await load({ single: 'needsAction' })
  expect(shown()).toEqual({ single: 'accepted' })

  vi.advanceTimersByTime(59_000)
  expect(shown()).toEqual({ single: 'accepted' })
  // 59,000 and 1,000 ms make up the full 60,000. The timer alone brings back the server's answer,
  // with no list loaded.
  vi.advanceTimersByTime(1000)
  expect(shown()).toEqual({ single: 'needsAction' })

  answer('single', 'accepted')
  await load({ single: 'accepted' })
  vi.advanceTimersByTime(60_000)
  expect(shown()).toEqual({ single: 'accepted' })
  await load({ single: 'declined' })
  expect(shown()).toEqual({ single: 'declined' })
  calendar.patchEventResponseStatus('unknown', 'accepted')
})

const SERIES = { a: 'needsAction', b: 'needsAction', c: 'declined', d: 'tentative' } as const

// A broad answer reaches the unanswered occurrences and those with the same answer as the chosen
// one had. From `a` that is `needsAction`, so `b` follows. From `c` it is also `declined`, and `d`
// stays tentative either way. In the last case `d` is forced by `alsoIds` and `b` held back by
// `excludeIds`.
test.each([
  ['a', { broad: true }, { a: 'accepted', b: 'accepted', c: 'declined', d: 'tentative' }],
  ['c', { broad: true }, { a: 'accepted', b: 'accepted', c: 'accepted', d: 'tentative' }],
  ['a', { broad: false }, { a: 'accepted', b: 'needsAction', c: 'declined', d: 'tentative' }],
  [
    'a',
    { broad: true, alsoIds: ['d'], excludeIds: ['b'] },
    { a: 'accepted', b: 'needsAction', c: 'declined', d: 'accepted' },
  ],
] as const)(
  'an answer to the series of %s with the result %j reaches these events',
  async (id, reach, expected) => {
    const { shown, answer, load } = await openInvitations(SERIES)
    answer(id, 'accepted', reach)
    expect(shown()).toEqual(expected)
    await load(SERIES)
    expect(shown()).toEqual(expected)
    // A list with the expected answers ends the pending one, so the old list after it is believed
    // again.
    await load(expected)
    await load(SERIES)
    expect(shown()).toEqual(SERIES)
  },
)

test('the later of two answers is shown, even while lists contain only one of them', async () => {
  const { shown, answer, load } = await openInvitations(SERIES)
  answer('a', 'accepted', { broad: true })
  answer('a', 'declined')
  expect(shown()).toMatchObject({ a: 'declined', b: 'accepted' })
  // Two lists in a row have the answer for `a` but not yet the one for `b`. The older answer to
  // the series must not come back over `a` in either.
  await load({ ...SERIES, a: 'declined' })
  await load({ ...SERIES, a: 'declined' })
  expect(shown()).toMatchObject({ a: 'declined', b: 'accepted' })
  // Not broad, so only `b` and the named `a` change. Being the latest, it also overrides the
  // separate answer given to `a` before.
  answer('b', 'tentative', { broad: false, alsoIds: ['a'] })
  expect(shown()).toMatchObject({ a: 'tentative', b: 'tentative' })
})

test('an answer stays if the event is read before the server has stored it', async () => {
  const { calendar, main } = await openCalendar()
  const invitation = exampleEvent({ etag: '1', myResponseStatus: 'needsAction' })
  let listed = invitation
  main.calendar.intercept('listEvents', async () => ({ success: true, data: { events: [listed] } }))
  main.calendar.intercept('getEvent', async () => ({ success: true, data: invitation }))
  await calendar.init()
  const { answer, readBack } = calendar.changeOwnPart(invitation, async () => ({ success: true, data: null }))
  await answer
  // Given between the two promises, so the read-back arrives afterwards and still brings
  // `needsAction` with etag 1. That must neither end the answer nor cover the newer row with etag
  // 2.
  calendar.patchEventResponseStatus(invitation.id, 'accepted', invitation)
  await readBack
  listed = { ...invitation, etag: '2', myResponseStatus: 'accepted' }
  await calendar.fetchEvents()
  expect(calendar.events).toMatchObject([{ myResponseStatus: 'accepted' }])
})

test('an answer given in the mail applies at once, even if the meeting was just answered or removed here', async () => {
  const { calendar, main } = await openCalendar()
  const invitation = exampleEvent({ icalUid: 'tea', etag: '1', myResponseStatus: 'needsAction' })
  let listed = invitation
  main.calendar.intercept('listEvents', async () => ({ success: true, data: { events: [listed] } }))
  await calendar.init()
  const answerInMail = (myResponseStatus: AttendeeResponse) => {
    listed = { ...invitation, etag: myResponseStatus, myResponseStatus }
    main.calendar.push('onEventsChanged', { action: 'rsvp', accountEmail: null, icalUid: 'tea' })
  }
  const shown = () => calendar.events.map(event => event.myResponseStatus)

  // Sets up both things that could hide the mail's answer: a pending answer, good for a minute,
  // and a confirmed event. The push has to overrule them without waiting.
  calendar.patchEventResponseStatus(invitation.id, 'accepted', invitation)
  calendar.mergeMutationEvent({ ...invitation, etag: '2', myResponseStatus: 'accepted' })
  answerInMail('declined')
  await expect.poll(shown).toEqual(['declined'])
  // A removed event normally stays hidden for a minute even if lists contain it. The answer in the
  // mail ends that early.
  calendar.removeEvent(invitation.source, invitation.id)
  answerInMail('accepted')
  await expect.poll(shown).toEqual(['accepted'])
})
