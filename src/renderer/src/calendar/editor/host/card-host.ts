import type { ForwardRoute, QorcalAction, QorcalActionName } from '#shared/agent/calendar-action-file.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

/** Shows the action card over a pane. */
export type ActionCardHost = Readonly<{
  /** Opens the card for an event of the calendar. */
  open(
    event: CalendarEvent,
    action: QorcalActionName,
    options?: Readonly<{
      forwardRoute?: ForwardRoute | undefined
      /** Focuses the guest field, because the user wants to add guests. */
      startsWithGuests?: boolean
    }>,
  ): void
  /** Opens the card for anything else, such as a new event. */
  openSeed(seed: QorcalAction): void
  close(): void
  isOpen: boolean
}>
