// Calendars outside the mailboxes to which the sample user can subscribe. There are no real servers behind
// these addresses.

import { SAMPLE_IMAP_LOGIN } from '../identities.ts'
import type { PlannedCalendar, PlannedEvent } from './planned-event.ts'

export type SampleCalendarServer = Readonly<{
  /** The id of the subscription, which its events have as their account. */
  sourceId: string
  name: string
  host: string
  username: string
  password: string
  /** A page that explains where users find their password. */
  passwordHelp?: string
  /** Mailboxes of this domain have their calendars on this server. */
  emailDomain: string
  calendars: readonly PlannedCalendar[]
  /** Lists of tasks, which contain no events. */
  taskLists: readonly string[]
  events: readonly PlannedEvent[]
}>

/** The server with the calendar of the IMAP mailbox. It accepts the same login. */
export const MAILBOX_CALENDAR_SERVER: SampleCalendarServer = {
  sourceId: 'source-ellison-home',
  name: 'Ellison home',
  host: 'dav.ellison-home.example',
  username: SAMPLE_IMAP_LOGIN.username,
  password: SAMPLE_IMAP_LOGIN.password,
  emailDomain: 'ellison-home.example',
  calendars: [
    { name: 'Home', color: '#0b8043', access: 'owner', isSelected: true },
    { name: 'Garden', color: '#7986cb', access: 'owner', isSelected: true },
  ],
  taskLists: ['Shopping'],
  events: [
    {
      title: 'Piano lesson',
      workday: 0,
      hour: 18.5,
      hours: 0.75,
      rule: 'FREQ=WEEKLY',
      location: 'Mill Lane 12',
    },
    { title: 'Chimney sweep', workday: 2, hour: 8, hours: 1 },
    { title: 'Prune the apple trees', workday: 3, hour: 16, hours: 2, calendar: 'Garden' },
  ],
}

export const SAMPLE_CALENDAR_SERVERS: readonly SampleCalendarServer[] = [
  MAILBOX_CALENDAR_SERVER,
  {
    sourceId: 'source-rowing-club',
    name: 'Rowing club',
    host: 'dav.rowing-club.example',
    username: 'mara',
    password: 'sample',
    passwordHelp: 'https://rowing-club.example/members/password',
    emailDomain: 'rowing-club.example',
    calendars: [
      { name: 'Training', color: '#039be5', access: 'owner', isSelected: true },
      { name: 'Boathouse', color: '#e67c73', access: 'reader', isSelected: true },
    ],
    taskLists: [],
    events: [
      { title: 'Early row', workday: 1, hour: 6.5, hours: 1.5, rule: 'FREQ=WEEKLY', location: 'Pontoon 2' },
      { title: 'Crane at the slipway', workday: 4, days: 1, calendar: 'Boathouse' },
    ],
  },
]

/** A private feed, which anybody can read who knows its address. */
export const SAMPLE_FEED = {
  sourceId: 'source-harbour-town',
  host: 'calendar.harbour-town.example',
  path: '/6f1d0c/events.ics',
  name: 'Harbour town',
  color: '#f4511e',
  text: `BEGIN:VCALENDAR
VERSION:2.0
PRODID:-//Harbour town//Events//EN
X-WR-CALNAME:Harbour town
BEGIN:VEVENT
UID:market@harbour-town.example
DTSTAMP:20250101T000000Z
DTSTART:20250104T080000Z
DTEND:20250104T130000Z
RRULE:FREQ=WEEKLY
SUMMARY:Market on the quay
LOCATION:Quay 1
END:VEVENT
BEGIN:VEVENT
UID:open-workshop@harbour-town.example
DTSTAMP:20250101T000000Z
DTSTART:20250107T170000Z
DTEND:20250107T190000Z
RRULE:FREQ=WEEKLY;INTERVAL=2
SUMMARY:Open workshop at the boat yard
DESCRIPTION:Bring what needs mending\\, tools are there.
END:VEVENT
BEGIN:VEVENT
UID:regatta@harbour-town.example
DTSTAMP:20250101T000000Z
DTSTART;VALUE=DATE:20250614
DTEND;VALUE=DATE:20250616
RRULE:FREQ=YEARLY
SUMMARY:Harbour regatta
END:VEVENT
END:VCALENDAR
`.replaceAll('\n', '\r\n'),
} as const
