// The calendars of the Outlook mailbox.

import { attachmentNamed } from '../attachments.ts'
import { Random } from '../random.ts'
import { DANIEL, ELIF, JONAS } from '../recent/people.ts'
import { attachedFile } from '../sample-files.ts'
import type { PlannedCalendar, PlannedEvent } from './planned-event.ts'

/**
 * Events refer to these calendars by `name`, which is a plain string, so a calendar must be
 * renamed in OFFICE_EVENTS as well. The main calendar is not listed.
 */
export const OFFICE_CALENDARS: readonly PlannedCalendar[] = [
  { name: 'Meeting room', color: '#ca5010', access: 'reader', isSelected: false },
  { name: 'Site visits', color: '#107c10', access: 'owner', isSelected: true },
]

/**
 * The `colorId` values are names from OUTLOOK_CATEGORIES and must match them. For the fee
 * proposal, `size` has to follow the spread: it replaces the random size with 58 × 1024 = 59,392
 * bytes. The lunch names ELIF in `from`, which makes her the organiser instead of the calendar's
 * owner.
 */
export const OFFICE_EVENTS: readonly PlannedEvent[] = [
  {
    title: 'Tender for the school hall',
    workday: 2,
    hour: 13,
    hours: 1,
    guests: [DANIEL, ELIF],
    meeting: { type: 'teams', url: 'https://www.viriroro.example/call/school-hall' },
    attachments: [
      { ...attachmentNamed('Fee proposal.xlsx', new Random(62)), size: 58 * 1024 },
      attachedFile('Drawings as built.pdf'),
    ],
    colorId: 'Tender',
  },
  {
    title: 'Partners’ lunch',
    workday: 0,
    hour: 12.5,
    hours: 1.5,
    from: ELIF,
    guests: [DANIEL],
    rule: 'FREQ=WEEKLY;INTERVAL=2',
    location: 'The café on the corner',
  },
  {
    title: 'Mill Lane',
    workday: 3,
    hour: 8.5,
    hours: 2,
    calendar: 'Site visits',
    location: '12 Mill Lane, Bristol',
    guests: [JONAS],
    colorId: 'Site visit',
  },
  { title: 'Office closed', workday: 8, days: 1 },
  { title: 'Taken: interviews', workday: 1, hour: 9, hours: 4, calendar: 'Meeting room' },
]
