// The colour that an event shows until the server's lists have the colour that the user has just chosen.

import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { patchRow } from './patch-row.ts'
import { seriesKeyOf } from './series-key.ts'
import type { PendingChanges } from './state.ts'

type PendingColours = Readonly<Pick<PendingChanges, 'eventColours' | 'seriesColours'>>

export const applyPendingColour = (row: CalendarEvent, pending: PendingColours): CalendarEvent => {
  const ofSeries = pending.seriesColours.get(seriesKeyOf(row) ?? '')
  const colour =
    pending.eventColours.get(row.id) ??
    (ofSeries?.priors.has(row.providerEventColorId ?? '') ? ofSeries : undefined)
  return colour
    ? patchRow(row, { providerEventColor: colour.hex, providerEventColorId: colour.colorId })
    : row
}

export const colourIdOf = (row: CalendarEvent, pending: PendingColours): string =>
  applyPendingColour(row, pending).providerEventColorId ?? ''
