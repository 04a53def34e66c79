// The calendars of the Gmail mailbox.

import { attachmentNamed } from '../attachments.ts'
import { Random } from '../random.ts'
import { BEN, BROTHER, ELIF, GRACE, JONAS, LUCY, MUM, OWEN, PRIYA, TOM } from '../recent/people.ts'
import type { PlannedCalendar, PlannedEvent } from './planned-event.ts'

/**
 * The `name` is what ties an event to its calendar: the night lift names `Harbour footbridge`, the
 * piano lesson and the family lunch name `Family`, and the spring tide names `Tides at the
 * harbour`. As `calendar` is a plain string, the compiler does not notice a name that matches
 * nothing, so rename both sides together. Events that name no calendar belong to the main one,
 * which has no entry here. The three entries differ in access, and the tides are the only calendar
 * that is not selected at first.
 */
export const STUDIO_CALENDARS: readonly PlannedCalendar[] = [
  { name: 'Harbour footbridge', color: '#f4511e', access: 'owner', isSelected: true },
  { name: 'Family', color: '#33b679', access: 'writer', isSelected: true },
  { name: 'Tides at the harbour', color: '#616161', access: 'reader', isSelected: false },
]

/**
 * The morning round lasts from 9:00 to 9:15; its date 2 moves by 1.5 hours to 10:30 under another
 * title, and date 4 is deleted, so the two numbers must differ. The night lift starts at 22:00 and
 * ends at 3:00 on the next day. For the handrail, the guest's proposal is 14 + 2, thus 16:00. The
 * absence covers 48 hours from midnight of workday 10, and the library and cladding meetings lie
 * within it; move all three together to keep that overlap. The kick-off has a negative workday, as
 * its notes belong to a meeting already held.
 */
export const STUDIO_EVENTS: readonly PlannedEvent[] = [
  {
    title: 'Morning round',
    workday: 0,
    hour: 9,
    hours: 0.25,
    rule: 'FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR',
    guests: [TOM, PRIYA],
    meeting: { type: 'google_meet', url: 'https://www.viriroro.example/call/morning-round' },
    movedDate: { date: 2, byHours: 1.5, title: 'Morning round, later' },
    leftOutDate: 4,
  },
  {
    title: 'Review of span B',
    workday: 1,
    hour: 10,
    hours: 1.5,
    location: 'Studio, large table',
    attachments: [
      {
        ...attachmentNamed('Calculation of span B', new Random(64)),
        fileUrl: 'https://www.viriroro.example/files/span-b',
      },
    ],
    descriptionFormat: 'html',
    description:
      '<p>Before the drawings go out, we look at <b>three things</b>:</p><ul><li>the headroom at high tide</li><li>the joints of the handrail</li><li>what the rowing club has written</li></ul><p>Jonas brings the <a href="https://lindqvist-engineers.example/span-b">calculation</a>.</p>',
    guests: [JONAS, GRACE, TOM],
    reminder: { mode: 'custom', minutesBefore: 30 },
    colorId: '11',
  },
  { title: 'Call the timber mill', workday: 1, hour: 11, hours: 0.5, isFree: true },
  {
    title: 'Lighting walk with Lumen',
    workday: 2,
    hour: 17,
    hours: 1,
    from: OWEN,
    guests: [PRIYA],
    location: 'Quay 4, under the crane',
  },
  {
    title: 'Handrail mock-up',
    workday: 3,
    hour: 14,
    hours: 1,
    guests: [BEN],
    proposesHoursLater: 2,
    location: 'Workshop',
  },
  {
    title: 'Night lift of the middle span',
    workday: 4,
    hour: 22,
    hours: 5,
    calendar: 'Harbour footbridge',
    description: 'The tug comes at ten. Bring the warm coat.',
    reminder: { mode: 'custom', minutesBefore: 120 },
  },
  {
    title: 'Opening of the footbridge',
    workday: 2,
    hour: 10,
    hours: 1,
    guests: [TOM, PRIYA, OWEN, LUCY, BEN, JONAS, GRACE, ELIF],
    location: 'Studio, large table',
  },
  { title: 'Exhibition in Bergen', workday: 6, days: 3, location: 'Bergen', isFree: true },
  { title: 'Lunch with Grace', workday: 2, hour: 12.5, hours: 1, from: GRACE, status: 'cancelled' },
  {
    title: 'Piano lesson',
    workday: 1,
    hour: 16,
    hours: 0.75,
    calendar: 'Family',
    rule: 'FREQ=WEEKLY',
    isFree: true,
  },
  { title: 'Family lunch', workday: 5, hour: 13, hours: 2, calendar: 'Family', from: MUM, guests: [BROTHER] },
  {
    title: 'Spring tide',
    workday: 3,
    days: 1,
    calendar: 'Tides at the harbour',
    rule: 'FREQ=DAILY;INTERVAL=14',
    isFree: true,
  },
  {
    title: 'Away: walking in the hills',
    workday: 10,
    hour: 0,
    hours: 48,
    outOfOffice: {
      autoDecline: 'all',
      declineMessage: 'I am in the hills and back on the third day.',
      allDay: true,
    },
  },
  {
    title: 'Budget of the library extension',
    workday: 10,
    hour: 11,
    hours: 1,
    from: OWEN,
    guests: [PRIYA],
  },
  {
    title: 'Samples of the cladding',
    workday: 10,
    hour: 14,
    hours: 1.5,
    from: JONAS,
    guests: [TOM],
    isCalledOff: true,
  },
  {
    title: 'Kick-off with the rowing club',
    workday: -2,
    hour: 15,
    hours: 1,
    guests: [GRACE, BEN],
    notes: {
      markdown:
        '## Headroom\n\nAn eight needs **2.9 m** at high tide; the middle of span B has 3.1 m.\n\n## Building time\n\nThe club rows from March to October. The lift should be over before the first regatta.',
      actionItems: [
        { task: 'Send the tide table to the club', assignee: 'Grace Adeyemi' },
        { task: 'Ask the harbour master about the closure of the quay', deadline: 'Next Friday' },
      ],
    },
  },
]
