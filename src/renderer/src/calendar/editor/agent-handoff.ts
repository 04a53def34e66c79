/*
 * Builds the event payload that the assistant receives from an open card. The caller's payload is
 * the base, the values in the editor are laid over it, and edits not yet saved are added under
 * pending_edit.
 */
import { htmlToPlain } from '#renderer/core/html/html-to-plain.ts'
import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import { isReminderChanged } from './confirm/reminder-save.ts'
import { buildConfirmPayload, choiceToReminder } from './confirm-request.ts'
import { splitGuests } from './guests.ts'
import type { Card } from './rules/card-mode.ts'
import { confirmRulesOf } from './rules/confirm-rules.ts'
import { effectiveLocation } from './rules/location-field.ts'
import { hasUnsavedChanges } from './rules/unsaved-changes.ts'

/** Describes the event for the assistant, including the user's unsaved changes. */
export const describeForAgent = (card: Card, event: CalendarAttachPayload): CalendarAttachPayload => {
  const { state } = card
  const { edited, etag, reminder } = state
  // Text goes out as it stands, with description_html set to undefined so that no HTML from the
  // base payload remains. Without an action the description counts as HTML.
  const isPlain = state.action?.descriptionFormat === 'text'
  const rules = confirmRulesOf(card)
  // When this is false, the spread adds no pending_edit key at all.
  const hasChanges = rules !== null && hasUnsavedChanges(card, false)
  return {
    ...event,
    title: edited.summary,
    location: effectiveLocation(state),
    attendees: splitGuests(edited.attendees),
    description: isPlain ? edited.description : htmlToPlain(edited.description),
    description_html: isPlain ? undefined : edited.description,
    description_content_type: isPlain ? 'text' : 'html',
    etag: etag ?? undefined,
    ...(hasChanges && {
      pending_edit: {
        ...buildConfirmPayload(state, rules),
        reminder: isReminderChanged(card) ? choiceToReminder(reminder.choice) : undefined,
      },
    }),
  }
}
