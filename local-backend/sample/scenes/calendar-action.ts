import type { Scene, SceneAgent } from '../../agent/scene.ts'
import { openCalendar } from '../../calendar/calendar-route.ts'
import { type Calendars, PLATFORMS } from '../../calendar/calendars.ts'
import { clockTimeOf, spanOf, wholeEvent } from '../../calendar/occurrences.ts'
import { timeOfPlanned } from '../../calendar/planned-time.ts'
import type { StoredEvent } from '../../calendar/records.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { PRIYA, TOM } from '../recent/people.ts'
import { taggedFile } from '../tagged-file.ts'

const HOUR_MS = 3_600_000

/** A new meeting, and another time for the next one to which the user has invited. Nothing happens until they confirm it. */
const calendarAction: Scene = {
  name: 'calendar action',
  async play(agent) {
    const { calendars } = await openCalendar(agent.store)
    const meeting = nextOwnMeeting(calendars)
    await agent.say('I propose a time for the larch samples.')
    await agent.deliver([
      { path: 'Larch samples.qorcal', description: 'A new meeting', content: newMeeting(agent) },
      ...(meeting
        ? [
            {
              path: 'Another time.qorcal',
              description: `${meeting.title}, an hour later`,
              content: laterMeeting(calendars, meeting),
            },
          ]
        : []),
    ])
    await agent.say('Look at it and confirm what suits you.')
  },
}

const newMeeting = ({ store }: SceneAgent): string => {
  const planned = timeOfPlanned({ workday: 2, hour: 15 })
  const { address } = store.of(mailboxes).of('gmail').owner
  return taggedFile('qorcal', {
    action: 'create',
    provider: 'google',
    account: address,
    summary: 'Larch samples',
    ...timesOf(planned.start, planned.lengthMs, planned.timeZone),
    location: 'Studio, large table',
    description: 'Oiled, charred, or left to go grey: we decide with our hands.',
    attendees: [PRIYA, TOM].map(guest => guest.address).join(', '),
    'optional-attendees': TOM.address,
    'online-meeting': 'true',
  })
}

const laterMeeting = (calendars: Calendars, meeting: StoredEvent): string => {
  const { provider, owner } = calendars.ownerOf(meeting)
  const start = clockTimeOf(spanOf(meeting).startMs + HOUR_MS, meeting.timeZone)
  return taggedFile('qorcal', {
    action: 'modify',
    provider: PLATFORMS[provider],
    'event-id': meeting.id,
    etag: wholeEvent(meeting).etag,
    account: owner.address,
    summary: meeting.title,
    ...timesOf(start, meeting.lengthMs, meeting.timeZone),
    location: meeting.location,
    'calendar-id': meeting.calendarId,
  })
}

const timesOf = (start: string, lengthMs: number, timeZone: string) => ({
  'start-time': start,
  'end-time': String(Temporal.PlainDateTime.from(start).add({ milliseconds: lengthMs })),
  'time-zone-name': timeZone,
})

const nextOwnMeeting = (calendars: Calendars): StoredEvent | undefined =>
  calendars.events
    .filter(
      event =>
        event.organizer &&
        calendars.isOwn(event, event.organizer.address) &&
        !event.rule &&
        !event.isAllDay &&
        event.status === 'confirmed' &&
        spanOf(event).startMs > Date.now(),
    )
    .sort((one, other) => spanOf(one).startMs - spanOf(other).startMs)[0]

export default calendarAction
