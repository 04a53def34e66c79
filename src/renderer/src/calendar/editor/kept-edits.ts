// Carries the user's edits from a card whose event has changed elsewhere into the card with the newest version. A
// field that was also changed there keeps its new value.

import type { CardState, EditedEvent } from './card-state.ts'
import { normalizeAttendeeEmail, splitGuests } from './guests.ts'
import { hasSameDescription } from './host/event-fingerprints.ts'
import type { ReviewField, ReviewValues } from './review-change.ts'
import {
  isChangedByUser,
  isProposable,
  isSameValue,
  REVIEW_FIELDS,
  readBaseline,
  readValue,
  setValue,
  showsProposedValue,
} from './review-fields.ts'

/** The scope comes first, because it decides what the switch for the meeting means. */
const FIELDS: readonly ReviewField[] = ['scope', ...REVIEW_FIELDS.filter(field => field !== 'scope')]

export type KeptEdits = Readonly<{
  /** The card in which the edits were made, in its last state. */
  from: CardState
  fields: readonly ReviewField[]
}>

export const keepEdits = (from: CardState): KeptEdits => {
  const ofAssistant = new Set(
    from.review?.changes.filter(change => showsProposedValue(from, change)).map(({ field }) => field),
  )
  const fields = FIELDS.filter(field => isChangedByUser(from, field) && !ofAssistant.has(field))
  return { from, fields }
}

export const restoreEdits = (state: CardState, { from, fields }: KeptEdits): void => {
  if (from.phase === 'done') return
  const restoreField = <Name extends ReviewField>(field: Name): void => {
    const mine: ReviewValues[Name] = readValue(from, field)
    if (isUnchangedElsewhere(from, state, field)) setValue(state, field, mine)
  }
  for (const field of fields)
    if (field === 'attendees') setValue(state, field, joinGuests(from, state))
    else restoreField(field)

  const [before, now] = [from.baseline, state.baseline]
  const restoreOwnValue = <Name extends keyof EditedEvent>(name: Name): void => {
    const mine: EditedEvent[Name] = from.edited[name]
    const isMine = !isSameValue(mine, before[name])
    if (isMine && isSameValue(before[name], now[name])) state.edited[name] = mine
  }
  const names = Object.keys(from.edited) as (keyof EditedEvent)[]
  for (const name of names) if (!isProposable(name)) restoreOwnValue(name)
  const { reminder, guestPermissions, areGuestPermissionsTouched } = from
  if (reminder.isTouched) Object.assign(state.reminder, { choice: reminder.choice, isTouched: true })
  if (areGuestPermissionsTouched && isSameValue(before.guestPermissions, now.guestPermissions))
    Object.assign(state, { guestPermissions, areGuestPermissionsTouched })
}

type Guests = ReviewValues['attendees']

/** Applies the user's added and removed guests to the newest list, since somebody else may have invited others. */
const joinGuests = (from: CardState, state: CardState): Guests => {
  const earlier = listGuests(readBaseline(from, 'attendees'))
  const own = listGuests(readValue(from, 'attendees'))
  const joined = listGuests(readBaseline(state, 'attendees'))
  for (const [key, guest] of own) {
    const isMine = !isSameValue(earlier.get(key), guest)
    if (isMine && (joined.has(key) || !earlier.has(key))) joined.set(key, guest)
  }
  for (const key of earlier.keys()) if (!own.has(key)) joined.delete(key)
  const guests = [...joined]
  return {
    attendees: guests.map(([, { entry }]) => entry).join(', '),
    optional: guests.filter(([, { isOptional }]) => isOptional).map(([key]) => key),
  }
}

const listGuests = ({ attendees, optional }: Guests) =>
  new Map(
    splitGuests(attendees).map(entry => {
      const key = normalizeAttendeeEmail(entry) || entry
      return [key, { entry, isOptional: optional.includes(key) }]
    }),
  )

const isUnchangedElsewhere = (one: CardState, other: CardState, field: ReviewField): boolean =>
  field === 'description'
    ? // The formatting may not have been loaded yet, so the plain texts are compared.
      hasSameDescription(one.action ?? {}, other.action ?? {})
    : isSameValue(readBaseline(one, field), readBaseline(other, field))
