import type { ForwardRoute, QorcalAction, QorcalActionName } from '#shared/agent/calendar-action-file.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

/** Shows the action card over a pane. */
export type ActionCardHost = Readonly<{
  /** For an event that is in the calendar. */
  open(
    event: CalendarEvent,
    action: QorcalActionName,
    options?: Readonly<{
      forwardRoute?: ForwardRoute | undefined
      /** The user wants to add some, and begins to type their names. */
      startsWithGuests?: boolean
    }>,
  ): void
  /** For anything else, such as a new event. */
  openSeed(seed: QorcalAction): void
  close(): void
  isOpen: boolean
}>
