// What a chip hands to the styles of the grid: its colour and its place.

import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { defaultColorFor } from '../event/default-colour.ts'
import type { LaidOutSegment } from './overlap-layout.ts'

export const accentOf = (event: CalendarEvent) => ({ '--event-color': defaultColorFor(event) })

/** Only the hours: how high one is, the grid says once for all chips. */
export const placeOf = ({ startHour, endHour, col, colSpan, totalCols }: LaidOutSegment) => ({
  '--from': startHour,
  '--to': endHour,
  '--col': col,
  '--span': colSpan,
  '--of': totalCols,
})
