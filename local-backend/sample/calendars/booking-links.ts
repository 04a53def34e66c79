// The sample user's booking links, and those of others on which the user is a host.

import type { HostStep } from '../../calendar/scheduling/host-steps.ts'
import type { LinkChanges, ScheduleChanges } from '../../calendar/scheduling/records.ts'
import { BEN, DANIEL, ELIF, PRIYA } from '../recent/people.ts'
import type { SampleContact } from '../records.ts'

type PlannedBooking = SampleContact &
  Readonly<{
    daysFromNow: number
    timeZone?: string
    notes?: string
    answers?: Record<string, string>
    /** Set for a cancelled booking: the reason that the user has given. */
    cancelledBecause?: string
  }>

type PlannedLink = Readonly<{
  link: LinkChanges
  /** The hours at which the link can be booked, if they differ from the user's usual ones. */
  hours?: ScheduleChanges
  /** Further hosts. Colleagues have joined, all others have an open invitation. */
  hosts?: readonly SampleContact[]
  bookedBy?: readonly PlannedBooking[]
}>

const EARLY = { enabled: true, windows: [{ start_time: '07:30', end_time: '09:00' }] }

export const BOOKING_LINKS: readonly PlannedLink[] = [
  {
    link: {
      name: 'First conversation',
      slug: 'first-conversation',
      description: 'Half an hour about your house, barn or idea. Bring photographs if you have some.',
      color: '#3f51b5',
      buffer_after_minutes: 15,
      start_time_increment_minutes: 30,
      custom_questions: [{ id: 'place', label: 'Where would we build?', type: 'text', required: true }],
      confirmation_message: 'I look forward to hearing about it.',
    },
    bookedBy: [
      {
        name: 'Beatrix Vandersloot',
        address: 'beatrix@vandersloot-glass.example',
        daysFromNow: 2,
        notes: 'It is about the glass roof of the old workshop.',
        answers: { place: 'Mill Lane 4' },
      },
      {
        name: 'Ximena Quiroga',
        address: 'xq@quiroga-prints.example',
        daysFromNow: 3,
        timeZone: 'Europe/Madrid',
        answers: { place: 'By the canal' },
      },
      {
        name: 'Oskar Tennfjord',
        address: 'oskar@tennfjord-boats.example',
        daysFromNow: -6,
        timeZone: 'Europe/Oslo',
        notes: 'The boathouse leans a little more every winter.',
        answers: { place: 'North quay, behind the crane' },
      },
      {
        name: 'Leonie Abt',
        address: 'leonie@abt-bakery.example',
        daysFromNow: -9,
        answers: { place: 'Market square 2' },
        cancelledBecause: 'I have to be on site that morning. Please take another time.',
      },
    ],
  },
  {
    link: {
      name: 'Site visit',
      slug: 'site-visit',
      duration_minutes: 90,
      color: '#0b8043',
      location: { type: 'in_person', value: 'Harbour shed, Quay 2' },
      min_notice_hours: 24,
      max_bookings_per_day: 1,
      start_time_increment_minutes: 30,
    },
    hosts: [ELIF, PRIYA],
  },
  {
    link: { name: 'Quick question', slug: 'quick-question', duration_minutes: 15, is_secret: true },
    hours: {
      name: 'Before the office opens',
      weekly_hours: { tuesday: EARLY, wednesday: EARLY, thursday: EARLY },
    },
  },
  {
    link: {
      name: 'Summer workshop',
      slug: 'summer-workshop',
      description: 'Two hours at the big table, with paper, glue and tea.',
      duration_minutes: 120,
      color: '#f6bf26',
      status: 'inactive',
      location: { type: 'in_person', value: 'The studio, second floor' },
    },
  },
]

type PlannedInvitation = Readonly<{
  owner: SampleContact
  name: string
  minutes: number
  isColleague: boolean
  /** The steps that followed the invitation. */
  steps?: readonly HostStep[]
}>

/** Other people's links to which the user is invited as a host. */
export const LINKS_OF_OTHERS: readonly PlannedInvitation[] = [
  { owner: DANIEL, name: 'Structure clinic', minutes: 45, isColleague: true, steps: ['accept'] },
  { owner: PRIYA, name: 'Harbour steering group', minutes: 60, isColleague: false },
  {
    owner: BEN,
    name: 'Site safety round',
    minutes: 30,
    isColleague: false,
    steps: ['accept', 'stopSharing'],
  },
]
