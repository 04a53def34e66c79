// Handles clicks on a declined meeting: opens its details while the answer can still change, else a card that only
// says what happened.

import { shallowRef, watch } from 'vue'
import type { CalendarEvent, DeclinedMeeting } from '#shared/types/calendar-event.ts'
import { type DeclinedCell, declinedMeetingDetailsEvent } from '../event/declined-meetings.ts'
import { computePopoverGeometry } from '../event/popover/popover-geometry.ts'
import type { EventActions } from '../event/popover/use-event-actions.ts'
import { useCalendar } from '../store/use-calendar.ts'

/**
 * Sizes in pixels. The height is what the placement assumes, since the card is not measured; the
 * width is also applied as a style.
 */
const CARD_WIDTH = 440
const CARD_HEIGHT = 170
const MARGIN = 12

type Card = Readonly<{ cellKey: string; meeting: DeclinedMeeting; style: Readonly<Record<string, string>> }>

export type DeclinedClicks = ReturnType<typeof useDeclinedClicks>

/** The card stays inside `area`. */
export const useDeclinedClicks = (actions: EventActions, area: () => Element | null) => {
  // At most one of the card and the details popover is opened by a click: the card is closed
  // before details open, and the popover before the card does.
  const calendar = useCalendar()
  const card = shallowRef<Card | null>(null)
  const closeDeclinedCard = (): void => {
    card.value = null
  }
  // The card would cover the event that a notification opens.
  watch(() => calendar.focusRequest, closeDeclinedCard)
  /** The declined meeting whose details were opened last. */
  const opened = shallowRef<Readonly<{ cellKey: string; details: CalendarEvent }> | null>(null)

  return {
    card,
    closeDeclinedCard,
    // `opened` is not cleared when the popover closes, so its key alone proves nothing. The cell
    // counts as open only while the popover shows that very object. A refreshed list of events
    // does not disturb this, because the details object is kept.
    isDeclinedCellOpen: ({ key }: DeclinedCell): boolean =>
      card.value?.cellKey === key ||
      (opened.value?.cellKey === key && actions.shown.value?.event === opened.value.details),

    onDeclinedClick(cell: DeclinedCell, { currentTarget, timeStamp }: MouseEvent): void {
      // Read before the card is closed, or a second click on the same cell would open the card
      // again instead of closing it.
      const isCardOpen = card.value?.cellKey === cell.key
      closeDeclinedCard()
      if (isCardOpen || !(currentTarget instanceof Element)) return
      const primary = calendar.primaryCalendarEntryFor(cell.block.accountId ?? '')
      const details = declinedMeetingDetailsEvent(cell, calendar.events, primary?.id)
      // Without details there is nothing that can still be answered, and the card is shown
      // instead.
      if (details) {
        opened.value = { cellKey: cell.key, details }
        actions.onEventClick(details, currentTarget, timeStamp)
        return
      }
      actions.closeEventPopover()
      card.value = { cellKey: cell.key, meeting: cell.meeting, style: placeBeside(currentTarget, area()) }
    },
  }
}

const placeBeside = (trigger: Element, area: Element | null): Card['style'] => {
  // A window 1100 pixels wide gives the full 440, one of 400 gives 376. The inner maximum keeps
  // the width from going below zero.
  const cardWidth = Math.min(CARD_WIDTH, Math.max(0, innerWidth - 2 * MARGIN))
  const { left, top, maxHeight } = computePopoverGeometry({
    trigger: trigger.getBoundingClientRect(),
    bounds: area?.getBoundingClientRect() ?? null,
    viewportWidth: innerWidth,
    viewportHeight: innerHeight,
    cardWidth,
    cardHeight: CARD_HEIGHT,
    viewportPadding: MARGIN,
    viewportBottomPadding: 16,
    triggerOffset: 8,
  })
  return { left: `${left}px`, top: `${top}px`, width: `${cardWidth}px`, maxHeight: `${maxHeight}px` }
}
