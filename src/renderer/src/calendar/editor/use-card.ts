// A card with its state, which ends with the component that shows it. Another action needs another card.

import { shallowReactive, watch } from 'vue'
import { parseQorcalFile, type QorcalAction } from '#shared/agent/calendar-action-file.ts'
import { useCalendarP1Feature } from '../newer-features-gate.ts'
import { useCalendar } from '../store/use-calendar.ts'
import { type CardState, createCardState } from './card-state.ts'
import type { Card } from './rules/card-mode.ts'
import { useFirstCalDavTarget, useNoMeetingOnCalDav } from './rules/create-targets.ts'
import { seedCard, seedRecurrence, toClockTime } from './rules/seeding.ts'

/**
 * `event` is an action that the calendar has made; without one, `content` is the text of the assistant's file. `draftId` is
 * that of an earlier attempt to create the same event, and `left` what the user has left in the last card of the file.
 */
export const useCard = (
  event: QorcalAction | undefined,
  content = '',
  draftId?: string,
  left?: CardState,
): Card => {
  const newerFeatures = useCalendarP1Feature()
  const action = event ?? readProposal(content)
  const card: Card = {
    state: left ?? watchFields(createCardState(action, { isForm: event !== undefined, draftId })),
    calendar: useCalendar(),
    hasNewerFeatures: () => newerFeatures.enabled.value,
  }
  if (!left) seedCard(card)
  // A second confirm would create the event twice.
  if (!event && action?.confirmedAt)
    Object.assign(card.state, { phase: 'done', confirmedEventId: action.eventId ?? '' })
  watch(newerFeatures.enabled, () => seedRecurrence(card))
  useFirstCalDavTarget(card)
  useNoMeetingOnCalDav(card)
  return card
}

/** The assistant can name a 30th of February, or "next Tuesday". Such a time counts as none. */
const readProposal = (content: string): QorcalAction | null => {
  const action = parseQorcalFile(content)
  const readableOf = (time: string | null): string | null => (toClockTime(time, 'UTC') ? time : null)
  return (
    action && {
      ...action,
      startTime: readableOf(action.startTime),
      endTime: readableOf(action.endTime),
    }
  )
}

/** Only the fields themselves: what they hold is sent to the main process, which takes no proxies. */
const watchFields = (state: CardState): CardState =>
  shallowReactive({
    ...state,
    edited: shallowReactive(state.edited),
    reminder: shallowReactive(state.reminder),
  })
