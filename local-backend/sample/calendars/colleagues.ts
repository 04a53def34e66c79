// Events in other people's calendars, besides their meetings with the user.

import { SAMPLE_DIRECTORY } from '../directory.ts'
import { BEN, DANIEL, ELIF, GRACE, JONAS, LUCY, NIAMH, OWEN, PRIYA, TOM } from '../recent/people.ts'
import type { SampleContact } from '../records.ts'
import type { PlannedEvent } from './planned-event.ts'

/** A person's status during an event, in the terms of the calendar API. */
export type Availability = 'free' | 'busy' | 'tentative' | 'oof' | 'working_elsewhere'

/**
 * Takes its fields from PlannedEvent, so both kinds of event share the same reckoning of workdays
 * and hours. Only `title` and `workday` are required. Guests, notes and moved dates cannot be
 * given here, and the status is set by `availability` instead of `isFree`.
 */
export type ColleagueEvent = Pick<
  PlannedEvent,
  'title' | 'workday' | 'hour' | 'hours' | 'days' | 'rule' | 'location'
> &
  Readonly<{ availability?: Availability }>

export type Colleague = Readonly<{
  person: SampleContact
  /** How much of the calendar the user may see. */
  access: 'full' | 'free_busy' | 'none'
  /** Whether the person's server always answers that there are too many requests. */
  isThrottled?: boolean
  /**
   * Required even where nothing may be seen: the people with access `none` have an empty list.
   */
  events: readonly ColleagueEvent[]
}>

/**
 * Taken by position from the Outlook directory. If its first two entries change places or others
 * are put before them, the calendars below go to different people without a type error.
 */
const [DAGNY, FOLASADE] = SAMPLE_DIRECTORY.outlook

/**
 * An RRULE for Monday to Friday. It holds no time of day; that comes from the `hour` of the event
 * which uses it.
 */
const WEEKDAYS = 'FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR'

/**
 * Each event with a `rule` has workday 0 and leaves the choice of days to BYDAY, while single
 * events are placed by `workday` alone. Hours are decimal: Tom's model making starts at 13.5 and
 * lasts 2, so it runs from 13:30 to 15:30. Events without an `hour` last whole days, such as
 * Daniel's move, which begins on workday 5 and has `days: 2`. Where `availability` is absent, this
 * list leaves the status to the code that reads it. The last three people cover the restricted
 * cases: one shows only free and busy times, and two show nothing, one of them also being
 * throttled.
 */
export const COLLEAGUES: readonly Colleague[] = [
  {
    person: ELIF,
    access: 'full',
    events: [
      { title: 'Desk time, no calls', workday: 0, hour: 8, hours: 1.5, rule: WEEKDAYS },
      { title: 'Fee talks with the school board', workday: 1, hour: 14, hours: 1.5, location: 'Town hall' },
      { title: 'Interviews for the site office', workday: 2, hour: 9.5, hours: 3 },
      { title: 'Pick up the children', workday: 0, hour: 16, hours: 0.5, rule: 'FREQ=WEEKLY;BYDAY=TU,TH' },
    ],
  },
  {
    person: DANIEL,
    access: 'full',
    events: [
      { title: 'Drawings of the east wing', workday: 0, hour: 10, hours: 2, rule: 'FREQ=WEEKLY;BYDAY=MO,WE' },
      { title: 'Swimming', workday: 0, hour: 12, hours: 1, rule: 'FREQ=WEEKLY;BYDAY=FR' },
      { title: 'Roof of the school hall', workday: 1, hour: 15, hours: 1, location: 'On site' },
      { title: 'Away: moving house', workday: 5, days: 2, availability: 'oof' },
    ],
  },
  {
    person: DAGNY,
    access: 'full',
    events: [
      { title: 'Accounts', workday: 0, hour: 9, hours: 2, rule: 'FREQ=WEEKLY;BYDAY=MO,TH' },
      { title: 'Payroll', workday: 3, hour: 13, hours: 2 },
      { title: 'Works from home', workday: 2, days: 1, availability: 'working_elsewhere' },
    ],
  },
  {
    person: FOLASADE,
    access: 'full',
    events: [
      { title: 'Planning office', workday: 1, hour: 9, hours: 2, availability: 'tentative' },
      { title: 'Model workshop', workday: 0, hour: 14, hours: 3, rule: 'FREQ=WEEKLY;BYDAY=WE' },
    ],
  },
  {
    person: PRIYA,
    access: 'full',
    events: [
      { title: 'Crane bookings', workday: 0, hour: 11, hours: 0.5, rule: WEEKDAYS },
      { title: 'Wind study, second round', workday: 1, hour: 13, hours: 2 },
      { title: 'Ferry to Nordkai', workday: 3, hour: 7, hours: 2.5 },
    ],
  },
  {
    person: TOM,
    access: 'full',
    events: [
      { title: 'Model making', workday: 0, hour: 13.5, hours: 2, rule: 'FREQ=WEEKLY;BYDAY=TU,TH' },
      { title: 'Dentist', workday: 2, hour: 9.5, hours: 1, availability: 'oof' },
      { title: 'Atelier breakfast', workday: 4, hour: 8, hours: 1, availability: 'free' },
    ],
  },
  {
    person: OWEN,
    access: 'full',
    events: [
      { title: 'Lamp tests after dark', workday: 1, hour: 20, hours: 2, location: 'Quay 4' },
      { title: 'Suppliers', workday: 0, hour: 10, hours: 1, rule: 'FREQ=WEEKLY;BYDAY=MO,FR' },
    ],
  },
  {
    person: LUCY,
    access: 'full',
    events: [{ title: 'Stock-taking', workday: 2, hour: 8, hours: 4 }],
  },
  {
    person: BEN,
    access: 'full',
    events: [
      { title: 'Rowing', workday: 0, hour: 7, hours: 1, rule: 'FREQ=WEEKLY;BYDAY=MO,WE,FR' },
      { title: 'Welding of the handrail', workday: 3, hour: 9, hours: 3, location: 'Workshop' },
    ],
  },
  {
    person: JONAS,
    access: 'free_busy',
    events: [
      { title: 'Calculations', workday: 0, hour: 8, hours: 1, rule: WEEKDAYS },
      { title: 'Expert opinion for the court', workday: 1, hour: 13, hours: 3 },
      { title: 'Lecture', workday: 0, hour: 15, hours: 1.5, rule: 'FREQ=WEEKLY;BYDAY=TH' },
    ],
  },
  { person: GRACE, access: 'none', events: [] },
  { person: NIAMH, access: 'none', isThrottled: true, events: [] },
]
