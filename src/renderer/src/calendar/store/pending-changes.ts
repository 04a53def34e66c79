// What the user has just changed stays on top of the server's rows until its lists show it.

import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import type { CalendarContext } from './context.ts'
import type { AskedAt } from './shared-actions.ts'

export const pendingChanges = (_store: CalendarContext) => ({
  applyPendingEventPatches: (rows: readonly CalendarEvent[]): readonly CalendarEvent[] => rows,
  retirePendingChanges(_rows: readonly CalendarEvent[], _asked: AskedAt): void {},
})
