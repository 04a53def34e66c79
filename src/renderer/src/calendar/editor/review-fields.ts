// The fields that a proposal of the assistant can change, and how to read and write each in the card's state.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import { pickFields } from '#shared/read-fields.ts'
import type { CardState, EditedEvent } from './card-state.ts'
import type { ReviewChange, ReviewField, ReviewValues } from './review-change.ts'
import { setScope } from './rules/scopes.ts'
import { untouchedState } from './rules/seeding.ts'

type FormValue = keyof EditedEvent

type FieldAccess<Value> = Readonly<{
  /** The form values that belong to this field. */
  inForm: readonly FormValue[]
  read(state: CardState): Value
  write(state: CardState, value: Value): void
}>

const accessField = <Name extends FormValue>(name: Name): FieldAccess<EditedEvent[Name]> => ({
  inForm: [name],
  read: ({ edited }) => edited[name],
  write: ({ edited }, value) => void Object.assign(edited, { [name]: value }),
})

const accessFields = <Name extends FormValue>(
  ...names: readonly Name[]
): FieldAccess<Pick<EditedEvent, Name>> => ({
  inForm: names,
  read: ({ edited }) => pickFields(edited, names),
  write: ({ edited }, values) => void Object.assign(edited, values),
})

type Fields = {
  readonly [Field in ReviewField]: FieldAccess<ReviewValues[Field]> & Readonly<{ label: string }>
}

/** In the order of the form. */
const FIELDS: Fields = {
  summary: { label: 'agent.qorcal.aiReview.summary', ...accessField('summary') },
  description: { label: 'agent.qorcal.aiReview.description', ...accessField('description') },
  location: { label: 'agent.qorcal.aiReview.location', ...accessFields('location', 'meetingLink') },
  attendees: {
    label: 'agent.qorcal.aiReview.attendees',
    inForm: ['attendees'],
    read: ({ edited, optionalAttendees }) => ({
      attendees: edited.attendees,
      optional: [...optionalAttendees].sort(),
    }),
    write(state, { attendees, optional }) {
      state.edited.attendees = attendees
      state.optionalAttendees = new Set(optional)
    },
  },
  when: {
    label: 'agent.qorcal.startTime',
    ...accessFields('startLocal', 'endLocal', 'allDay', 'timeZone'),
  },
  onlineMeeting: {
    label: 'agent.qorcal.onlineMeeting',
    inForm: ['addOnlineMeeting'],
    read: ({ edited }) => edited.addOnlineMeeting,
    write(state, addOnlineMeeting) {
      state.edited.addOnlineMeeting = addOnlineMeeting
      state.isMeetingTouched = true
    },
  },
  scope: { label: 'agent.qorcal.scope', inForm: [], read: ({ scope }) => scope, write: setScope },
}

export const REVIEW_FIELDS = Object.keys(FIELDS) as readonly ReviewField[]

export const reviewFieldLabel = (field: ReviewField): string => i18n.global.t(FIELDS[field].label)

/** Whether the assistant can propose a value for this field. */
export const isProposable = (name: FormValue): boolean =>
  Object.values(FIELDS).some(({ inForm }) => inForm.includes(name))

export const isSameValue = (one: unknown, other: unknown): boolean =>
  JSON.stringify(one) === JSON.stringify(other)

export const readValue = <Field extends ReviewField>(state: CardState, field: Field): ReviewValues[Field] =>
  FIELDS[field].read(state)

/** The value before the user changed anything. */
export const readBaseline = <Field extends ReviewField>(
  state: CardState,
  field: Field,
): ReviewValues[Field] => readValue(untouchedState(state), field)

export const setValue = <Field extends ReviewField>(
  state: CardState,
  field: Field,
  value: ReviewValues[Field],
): void => FIELDS[field].write(state, value)

export const isChangedByUser = (state: CardState, field: ReviewField): boolean =>
  !isSameValue(readValue(state, field), readBaseline(state, field))

export const writeValue = <Field extends ReviewField>(
  state: CardState,
  { field, preserveMeeting }: ReviewChange<Field>,
  value: ReviewValues[Field],
): void => {
  // Changing the scope can also change the switch for the meeting.
  if (field === 'scope') setScope(state, value as ReviewValues['scope'], { keepsMeeting: preserveMeeting })
  else setValue(state, field, value)
}

/** Whether the proposed value is still in the form. */
export const showsProposedValue = (state: CardState, change: ReviewChange): boolean =>
  change.selected && isSameValue(readValue(state, change.field), change.after)
