// Saves the reminder of an event. It belongs to the user alone, so it is saved separately from the event.

import { callMain } from '#renderer/core/bridge.ts'
import { isCalendarWriteSource } from '#shared/calendar/constants.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import { reminderToChoice } from '../../reminder-choice.ts'
import { findLoadedEvent } from '../../store/loaded-event.ts'
import { choiceToReminder, isEditForm } from '../confirm-request.ts'
import { actionOf, type Card, isCreate, platformOf } from '../rules/card-mode.ts'
import { isOutOfOffice } from '../rules/out-of-office.ts'
import { scopeOf } from '../rules/scopes.ts'

export const showsReminder = (card: Card): boolean =>
  (isCreate(card) || isEditForm(card.state)) &&
  isCalendarWriteSource(platformOf(card)) &&
  !isOutOfOffice(card)

/** Whether the reminder applies to the whole series or to this event alone. */
export const reminderLevelOf = (card: Card): 'series' | 'event' =>
  scopeOf(card) === 'all' ? 'series' : 'event'

export const isReminderChanged = (card: Card): boolean => {
  const { isTouched, choice, saved } = card.state.reminder
  const action = actionOf(card)
  if (!isTouched || !action || !isEditForm(card.state)) return false
  const { reminder, reminderSource } = action
  const stored = saved ?? {
    choice: reminder ? reminderToChoice(reminder) : 'default',
    level: reminderSource,
  }
  if (choice !== stored.choice) return true
  return choice !== 'default' && stored.level !== undefined && stored.level !== reminderLevelOf(card)
}

/** Returns whether the reminder was saved. */
export const sendReminderOnly = async (card: Card): Promise<boolean> => {
  const { state, calendar } = card
  const { eventId, calendarId } = actionOf(card) ?? {}
  if (!eventId) return false
  const [platform, level] = [platformOf(card), reminderLevelOf(card)]
  const accountEmail = state.account?.email ?? state.action?.accountEmail
  const { choice } = state.reminder
  const reminder = choiceToReminder(choice)
  const editScope = level === 'series' ? ('all' as const) : undefined
  const save = (id: string) =>
    callMain(main =>
      main.calendar?.updateEvent(omitUndefined({ eventId: id, platform, accountEmail, reminder, editScope })),
    )
  const event = { id: eventId, source: platform, accountEmail, calendarId }
  const row = findLoadedEvent(calendar.events, event)
  // Uses the listed version, not the card's `etag`: if somebody else has changed the event since, saving the rest of
  // the form must notice that.
  const answer = await (row ? calendar.changeInOrder(row, {}, ({ id }) => save(id)) : save(eventId))
  if (!answer.success) return false
  state.reminder.saved = { choice, level }
  calendar.patchEventReminder(row ? calendar.newestOwnVersion(row) : event, reminder, level)
  return true
}
