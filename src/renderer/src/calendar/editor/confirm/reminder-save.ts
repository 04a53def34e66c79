// A reminder belongs to the user alone and not to the event, so it is saved by itself.

import { callMain } from '#renderer/core/bridge.ts'
import { isCalendarWriteSource } from '#shared/calendar/constants.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import { reminderToChoice } from '../../reminder-choice.ts'
import { choiceToReminder, isEditForm } from '../confirm-request.ts'
import { actionOf, type Card, isCreate, platformOf } from '../rules/card-mode.ts'
import { isOutOfOffice } from '../rules/out-of-office.ts'
import { scopeOf } from '../rules/scopes.ts'

export const showsReminder = (card: Card): boolean =>
  (isCreate(card) || isEditForm(card.state)) &&
  isCalendarWriteSource(platformOf(card)) &&
  !isOutOfOffice(card)

/** For the whole series, or this event alone. */
export const levelOf = (card: Card): 'series' | 'event' => (scopeOf(card) === 'all' ? 'series' : 'event')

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
  return choice !== 'default' && stored.level !== undefined && stored.level !== levelOf(card)
}

/** Answers whether it was saved. */
export const sendReminderOnly = async (card: Card): Promise<boolean> => {
  const { state, calendar } = card
  const { eventId, calendarId } = actionOf(card) ?? {}
  if (!eventId) return false
  const [platform, level] = [platformOf(card), levelOf(card)]
  const accountEmail = state.account?.email ?? state.action?.accountEmail
  const reminder = choiceToReminder(state.reminder.choice)
  const answer = await callMain(main =>
    main.calendar?.updateEvent(
      omitUndefined({
        eventId,
        platform,
        accountEmail,
        reminder,
        editScope: level === 'series' ? ('all' as const) : undefined,
      }),
    ),
  )
  if (!answer.success) return false
  // The rest of the form is saved next, and must not run into a conflict with this.
  state.etag = answer.data.event?.etag ?? state.etag
  state.reminder.saved = { choice: state.reminder.choice, level }
  calendar.patchEventReminder({ id: eventId, source: platform, accountEmail, calendarId }, reminder, level)
  return true
}
