// CSS variables for an event's colour and place in the day grid.

import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { defaultColorFor } from '../event/default-colour.ts'
import type { LaidOutSegment } from './overlap-layout.ts'

export const accentOf = (event: CalendarEvent) => ({ '--event-color': defaultColorFor(event) })

/** Only hours and columns: the grid itself sets the height of an hour once for all chips. */
export const placeOf = ({ startHour, endHour, col, colSpan, totalCols }: LaidOutSegment) => ({
  '--from': startHour,
  '--to': endHour,
  '--col': col,
  '--span': colSpan,
  '--of': totalCols,
})
