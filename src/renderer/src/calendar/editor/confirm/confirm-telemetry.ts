// Usage events for a confirmed card. They contain no titles, addresses or times.

import { calendarTelemetry } from '#renderer/core/telemetry/calendar-telemetry.ts'
import type { GuestPermissions } from '#shared/calendar/guest-permissions.ts'
import type { QorcalConfirmPayload } from '#shared/types/calendar-confirm.ts'
import type { ForwardEffect, RecurrenceRule } from '#shared/types/calendar-event.ts'
import { trackCard } from '../card-telemetry.ts'
import { choiceToReminder } from '../confirm-request.ts'
import { type Card, isCreate, platformOf } from '../rules/card-mode.ts'
import { recipientsOf } from '../rules/guest-rules.ts'
import { scopeOf } from '../rules/scopes.ts'
import { reminderLevelOf, showsReminder } from './reminder-save.ts'

const modeOf = (card: Card): 'create' | 'edit' => (isCreate(card) ? 'create' : 'edit')

/**
 * Reports the reminder in the form the request would carry: a choice that is not among the
 * supported minutes counts as 'default', and minutes are named only for 'custom'. A new event gets
 * no scope. The level, series or event, matters only for an event that exists.
 */
const reminderSet = (card: Card): void => {
  const { choice, isTouched } = card.state.reminder
  const reminder = choiceToReminder(choice)
  calendarTelemetry.reminderSet({
    platform: platformOf(card),
    mode: reminder.mode,
    minutesBefore: reminder.mode === 'custom' ? reminder.minutesBefore : undefined,
    changed: isTouched,
    scope: isCreate(card) ? undefined : reminderLevelOf(card),
  })
}

/**
 * Keeps only the shape of the rule. A weekly rule on three weekdays with an end date gives
 * weekday_count 3 and has_until true, without the days or the date.
 */
const describeRule = ({ frequency, interval, weekdays, count, index, until }: RecurrenceRule) => ({
  type: frequency,
  interval,
  weekday_count: weekdays?.length ?? 0,
  has_count: count !== undefined,
  has_index: index !== undefined,
  has_until: until !== undefined,
})

/**
 * Null and undefined differ here. Undefined means that an edit left the recurrence alone, so
 * nothing is reported. Null on an existing event means that its rule was removed. For a new event
 * null is merely a single event, hence the check.
 */
const trackRecurrence = (card: Card, recurrence: QorcalConfirmPayload['recurrence']): void => {
  if (recurrence) trackCard('calendar_recurrence_set', { ...describeRule(recurrence), mode: modeOf(card) })
  else if (recurrence === null && !isCreate(card))
    trackCard('calendar_recurrence_set', { type: 'none', mode: 'edit' })
}

/**
 * A flag that the patch leaves out is reported as 'omit', which keeps it apart from one set to
 * false.
 */
const trackPermissions = (card: Card, flags: Partial<GuestPermissions>): void =>
  trackCard('calendar_guest_permissions_set', {
    platform: platformOf(card),
    mode: modeOf(card),
    modify: flags.guestsCanModify ?? 'omit',
    invite_others: flags.guestsCanInviteOthers ?? 'omit',
    see_guest_list: flags.guestsCanSeeOtherGuests ?? 'omit',
  })

export const confirmTelemetry = {
  reminderSet,

  // Runs before anything is sent, so attempts that fail later are counted too. A new event reports
  // its switches in any case, an edit only a changed meeting switch.
  started(card: Card): void {
    const { edited, baseline } = card.state
    const on = edited.addOnlineMeeting
    if (isCreate(card)) trackCard('calendar_all_day_toggled', { on: edited.allDay })
    if (isCreate(card) || on !== baseline.addOnlineMeeting)
      trackCard('calendar_online_meeting_toggled', { on, mode: modeOf(card), scope: scopeOf(card) })
  },

  /** `request` is null when there was nothing to send. */
  succeeded(card: Card, request: QorcalConfirmPayload | null): void {
    // Also skips the case where only the reminder of an existing event was saved. The caller has
    // reported that one itself.
    if (!request) return
    trackRecurrence(card, request.recurrence)
    if (request.guestPermissions) trackPermissions(card, request.guestPermissions)
    if (isCreate(card) && showsReminder(card)) reminderSet(card)
  },

  // Called for every request, not only for forwards: without a forward route, `track` does
  // nothing. The returned functions share the start time and the recipient count taken here,
  // before the request is sent.
  forwardStarted(card: Card) {
    const route = card.state.action?.forwardRoute
    const use = { platform: platformOf(card), route }
    const recipients = recipientsOf(card).length
    const startedAt = performance.now()
    const track = (name: string, properties: Parameters<typeof trackCard>[1]): void => {
      if (route) trackCard(name, { ...use, ...properties })
    }
    track('calendar_event_forward_started', {
      scope: scopeOf(card) ?? 'single',
      recipient_count: recipients,
    })
    // The route decides first. For 'copy' and 'edit-add-guests' the effect in the answer is
    // ignored, and the latter depends on the recipient count alone.
    const effectOf = (effect: ForwardEffect | undefined): string => {
      if (route === 'copy') return 'copy_created'
      if (route === 'edit-add-guests') return recipients > 0 ? 'attendees_added' : 'no_attendees_added'
      return effect ?? 'none'
    }
    return {
      succeeded: (effect: ForwardEffect | undefined): void =>
        track('calendar_event_forward_succeeded', {
          effect: effectOf(effect),
          duration_ms: Math.round(performance.now() - startedAt),
        }),
      failed: (code: string): void => track('calendar_event_forward_failed', { code }),
    }
  },
} as const
