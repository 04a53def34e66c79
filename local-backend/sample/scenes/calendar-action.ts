/*
 * Plays an agent that proposes calendar changes as files. An event named in the prompt gets
 * another place and a later time. Otherwise the scene offers a new meeting and, if the user has a
 * suitable one ahead, a move of that meeting. Both kinds of change go through `changeOf`, which
 * expects an occurrence, so a stored event is first wrapped with `wholeEvent`. The calendars are
 * only read here.
 */
import type { Scene, SceneAgent } from '../../agent/scene.ts'
import { openCalendar } from '../../calendar/calendar-route.ts'
import { type Calendars, PLATFORMS } from '../../calendar/calendars.ts'
import { clockTimeOf, spanOf, wholeEvent } from '../../calendar/occurrences.ts'
import { timeOfPlanned } from '../../calendar/planned-time.ts'
import type { Occurrence, StoredEvent } from '../../calendar/records.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { eventFile } from '../proposed-files.ts'
import { PRIYA, TOM } from '../recent/people.ts'

const HOUR_MS = 3_600_000

/**
 * Proposes another place and time for the event that is attached to the prompt. Without one, proposes a new
 * meeting and another time for the user's next own meeting. Nothing happens until the user confirms.
 */
const calendarAction: Scene = {
  name: 'calendar action',
  async play(agent) {
    const { calendars } = await openCalendar(agent.store)
    // The id ends at the first space or closing bracket: "[anchors: event_id=abc1]" gives "abc1".
    const attached = calendars.find(/^\[anchors: .*\bevent_id=(\S+?)[\s\]]/m.exec(agent.prompt)?.[1] ?? '')
    if (attached) {
      await agent.say(`I look for a better place for “${attached.title}”.`)
      // The copy with the new location leaves the attached event as it was.
      const content = changeOf(calendars, { ...attached, location: 'Studio, large table' })
      await agent.deliver([
        { path: 'Changed event.qorcal', description: `${attached.title}, an hour later`, content },
      ])
      return agent.say('Look at what I have changed, and save it if you like it.')
    }
    // May be undefined, in which case just the file for the new meeting is delivered.
    const meeting = nextOwnMeeting(calendars)
    await agent.say('I propose a time for the larch samples.')
    await agent.deliver([
      { path: 'Larch samples.qorcal', description: 'A new meeting', content: newMeeting(agent) },
      ...(meeting
        ? [
            {
              path: 'Another time.qorcal',
              description: `${meeting.title}, an hour later`,
              content: changeOf(calendars, wholeEvent(meeting)),
            },
          ]
        : []),
    ])
    await agent.say('Look at it and confirm what suits you.')
  },
}

/**
 * The provider is fixed because the account is that of the Gmail mailbox. All values are strings,
 * even the flag and the list of guests, which is joined with commas.
 */
const newMeeting = ({ store }: SceneAgent): string => {
  const { address } = store.of(mailboxes).of('gmail').owner
  const values = {
    action: 'create',
    provider: 'google',
    account: address,
    summary: 'Larch samples',
    location: 'Studio, large table',
    description: 'Oiled, charred, or left to go grey: we decide with our hands.',
    attendees: [PRIYA, TOM].map(guest => guest.address).join(', '),
    'optional-attendees': TOM.address,
    'online-meeting': 'true',
  }
  return eventFile(values, timeOfPlanned({ workday: 2, hour: 15 }))
}

/** Proposes to move an event by an hour, unless it lasts all day. */
const changeOf = (calendars: Calendars, changed: Occurrence): string => {
  // `changed` carries the values to propose, while `event` is the stored event behind it and leads
  // to the owner and the calendar.
  const { event, title, location, isAllDay, lengthMs, timeZone, etag } = changed
  const { provider, owner } = calendars.ownerOf(event)
  // Adds the hour to the instant and only then converts it to the event's time zone. A start at
  // 14:00 becomes 15:00, and the length stays the same.
  const start = clockTimeOf(spanOf(changed).startMs + HOUR_MS, timeZone)
  const values = {
    action: 'modify',
    provider: PLATFORMS[provider],
    'event-id': changed.id,
    etag,
    account: owner.address,
    summary: title,
    location,
    'calendar-id': event.calendarId,
  }
  // An all-day event has no hour to move, so its file is made without a time.
  return eventFile(values, isAllDay ? undefined : { start, lengthMs, timeZone })
}

/**
 * Finds the next meeting that the user organizes. Repeating, all-day and unconfirmed events are
 * left out, and so is a meeting that has already begun. The check for an organizer must come
 * first, because the next condition reads its address. `filter` returns a new array, so the sort
 * does not reorder the calendar's own list. Without a match the result is undefined.
 */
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
