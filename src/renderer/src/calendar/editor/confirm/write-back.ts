// Writes the result of a confirmed action back into the assistant's file.

import { nextTick } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'
import type { CalendarDraft, QorcalAgentPort } from '#renderer/core/ports/calendar-agent-port.ts'
import { type QorcalAction, serializeQorcal } from '#shared/agent/calendar-action-file.ts'
import { sendsTimes } from '../confirm-request.ts'
import { normalizeAttendeeEmail, splitGuests } from '../guests.ts'
import { type Card, isCreate, platformOf, targetCalDavCalendar } from '../rules/card-mode.ts'
import { confirmRulesOf } from '../rules/confirm-rules.ts'
import { effectiveLocation } from '../rules/location-field.ts'

const log = getLogger('QorcalCard')

/** A failure is only logged, since the calendar already has the change. */
export const writeBackFile = async (
  card: Card,
  file: CalendarDraft,
  agent: Pick<QorcalAgentPort, 'keepText'>,
): Promise<void> => {
  // The file must contain what the user saw.
  await nextTick()
  const content = describeOutcome(card)
  if (!content) return
  // If the old text were read again, the file would offer the action a second time.
  agent.keepText(file, content)
  const { projectId, path } = file
  const answer = await callMain(main => main.nativeAgent?.projectFileSave({ projectId, path, content }))
  if (!answer.success) log.warn(`[QorcalCard] projectFileSave failed: ${answer.error.message || 'unknown'}`)
}

const describeOutcome = (card: Card): string => {
  const { state } = card
  const { edited, optionalAttendees, confirmedEventId, response } = state
  const rules = confirmRulesOf(card)
  if (!rules) return ''
  const { action, scope, verb } = rules
  const isOptional = (entry: string) => optionalAttendees.has(normalizeAttendeeEmail(entry))
  return serializeQorcal(
    action.action,
    {
      ...edited,
      location: effectiveLocation(state),
      optionalAttendees: splitGuests(edited.attendees).filter(isOptional).join(', '),
      timeZone: sendsTimes(state, rules) ? edited.timeZone : '',
      onlineMeeting: edited.addOnlineMeeting,
    },
    actionAsDone(card, action),
    {
      eventId: confirmedEventId,
      confirmedAt: new Date().toISOString(),
      ...(verb === 'respond' && response && { response }),
      ...(scope && { scope }),
    },
  )
}

const actionAsDone = (card: Card, action: QorcalAction): QorcalAction => {
  const { account, targetCalendarId } = card.state
  const calDav = targetCalDavCalendar(card)
  return {
    ...action,
    // The editor has turned a plain text into HTML, which does not always show.
    descriptionFormat: action.descriptionFormat ?? 'html',
    provider: platformOf(card),
    calendarId: isCreate(card) ? targetCalendarId || null : action.calendarId,
    account: calDav?.sourceId ?? (isCreate(card) ? (account?.id ?? action.account) : action.account),
  }
}
