// Where the values stand that a proposal of the assistant can change.

import type { CardState } from './card-state.ts'
import type { ReviewChange, ReviewField, ReviewValues } from './review-change.ts'
import { setScope } from './rules/scopes.ts'
import { optionalGuestsOf } from './rules/seeding.ts'

type FieldAccess<Value> = Readonly<{
  read(state: CardState): Value
  /** As it was before the user changed anything. */
  readBaseline(state: CardState): Value
  write(state: CardState, value: Value): void
}>

const ACCESS: { readonly [Field in ReviewField]: FieldAccess<ReviewValues[Field]> } = {
  summary: {
    read: ({ edited }) => edited.summary,
    readBaseline: ({ action }) => action?.summary ?? '',
    write: ({ edited }, summary) => void Object.assign(edited, { summary }),
  },
  description: {
    read: ({ edited }) => edited.description,
    readBaseline: ({ baseline }) => baseline.description,
    write: ({ edited }, description) => void Object.assign(edited, { description }),
  },
  location: {
    read: ({ edited: { location, meetingLink } }) => ({ location, meetingLink }),
    readBaseline: ({ baseline: { location, meetingLink } }) => ({ location, meetingLink }),
    write: ({ edited }, value) => void Object.assign(edited, value),
  },
  attendees: {
    read: ({ edited, optionalAttendees }) => ({
      attendees: edited.attendees,
      optional: [...optionalAttendees].sort(),
    }),
    readBaseline: ({ action }) => ({
      attendees: action?.attendees.join(', ') ?? '',
      optional: action ? [...optionalGuestsOf(action)].sort() : [],
    }),
    write(state, { attendees, optional }) {
      state.edited.attendees = attendees
      state.optionalAttendees = new Set(optional)
    },
  },
  when: {
    read: ({ edited }) => timesOf(edited),
    readBaseline: ({ baseline }) => timesOf(baseline),
    write: ({ edited }, times) => void Object.assign(edited, times),
  },
  onlineMeeting: {
    read: ({ edited }) => edited.addOnlineMeeting,
    readBaseline: ({ baseline }) => baseline.addOnlineMeeting,
    write(state, addOnlineMeeting) {
      state.edited.addOnlineMeeting = addOnlineMeeting
      state.isMeetingTouched = true
    },
  },
  scope: {
    read: ({ scope }) => scope,
    readBaseline: ({ action }) => action?.scope ?? 'single',
    write: setScope,
  },
}

const timesOf = ({ startLocal, endLocal, allDay, timeZone }: ReviewValues['when']): ReviewValues['when'] => ({
  startLocal,
  endLocal,
  allDay,
  timeZone,
})

export const isSameValue = (one: unknown, other: unknown): boolean =>
  JSON.stringify(one) === JSON.stringify(other)

export const readValue = <Field extends ReviewField>(state: CardState, field: Field): ReviewValues[Field] =>
  ACCESS[field].read(state)

export const readBaseline = <Field extends ReviewField>(
  state: CardState,
  field: Field,
): ReviewValues[Field] => ACCESS[field].readBaseline(state)

export const setValue = <Field extends ReviewField>(
  state: CardState,
  field: Field,
  value: ReviewValues[Field],
): void => ACCESS[field].write(state, value)

export const isChangedByUser = (state: CardState, field: ReviewField): boolean =>
  !isSameValue(ACCESS[field].read(state), ACCESS[field].readBaseline(state))

export const writeValue = <Field extends ReviewField>(
  state: CardState,
  { field, preserveMeeting }: ReviewChange<Field>,
  value: ReviewValues[Field],
): void => {
  // What a scope does to the switch for the meeting is part of the change.
  if (field === 'scope') setScope(state, value as ReviewValues['scope'], { keepsMeeting: preserveMeeting })
  else ACCESS[field].write(state, value)
}

/** Until the user edits it away, or undoes the review. */
export const isFilledIn = (state: CardState, change: ReviewChange): boolean =>
  change.selected && isSameValue(readValue(state, change.field), change.after)
