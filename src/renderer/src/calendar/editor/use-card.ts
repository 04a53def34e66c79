// Creates a card with its state, which lives as long as the component. Another action needs a new card.

import { shallowReactive, watch } from 'vue'
import { parseQorcalFile, type QorcalAction } from '#shared/agent/calendar-action-file.ts'
import { useCalendarP1Feature } from '../newer-features-gate.ts'
import { useCalendar } from '../store/use-calendar.ts'
import { type CardState, createCardState } from './card-state.ts'
import type { Card } from './rules/card-mode.ts'
import { useFirstCalDavTarget, useNoMeetingOnCalDav } from './rules/create-targets.ts'
import { seedCard, seedRecurrence, toClockTime } from './rules/seeding.ts'

/**
 * `event` is an action prepared by the calendar; without it, `content` is the text of the assistant's file. `draftId`
 * belongs to an earlier attempt to create the same event, and `earlierState` to the file's previous card, which the user
 * has closed.
 */
export const useCard = (
  event: QorcalAction | undefined,
  content = '',
  draftId?: string,
  earlierState?: CardState,
): Card => {
  const newerFeatures = useCalendarP1Feature()
  const action = event ?? readProposal(content)
  const card: Card = {
    state: earlierState ?? watchFields(createCardState(action, { isForm: event !== undefined, draftId })),
    calendar: useCalendar(),
    hasNewerFeatures: () => newerFeatures.enabled.value,
  }
  if (!earlierState) seedCard(card)
  // Confirming again would create the event twice.
  if (!event && action?.confirmedAt)
    Object.assign(card.state, { phase: 'done', confirmedEventId: action.eventId ?? '' })
  watch(newerFeatures.enabled, () => seedRecurrence(card))
  useFirstCalDavTarget(card)
  useNoMeetingOnCalDav(card)
  return card
}

/** Ignores invalid times: the assistant can name a 30th of February, or "next Tuesday". */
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

/** Makes only the fields themselves reactive: their values are sent to the main process, which cannot take proxies. */
const watchFields = (state: CardState): CardState =>
  shallowReactive({
    ...state,
    edited: shallowReactive(state.edited),
    reminder: shallowReactive(state.reminder),
  })
