// Changes the colour of one event or of a whole series. Occurrences with a colour of their own keep it.

import { callMain } from '#renderer/core/bridge.ts'
import { isOAuthCalendarSource } from '#shared/calendar/constants.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import type { confirmedEvents } from './confirmed-events.ts'
import type { CalendarContext } from './context.ts'
import type { eventWrites } from './event-writes.ts'
import type { pendingChanges } from './pending-changes.ts'
import { colourIdOf } from './pending-colour.ts'
import { seriesKeyOf } from './series-key.ts'
import type { PendingColour } from './state.ts'

export type EventColourChange = Readonly<{
  event: CalendarEvent
  /** The provider's name for the colour. Empty to return to the colour of the calendar. */
  colorId: string
  hex: string
}>

/**
 * Result of a colour change. "series_fallback": the series refused the colour, so only this occurrence has it.
 * "clicked_failed": the series has the colour, but this occurrence, which had one of its own, does not.
 */
export type EventColourOutcome = 'ok' | 'series_fallback' | 'clicked_failed' | 'failed'

const SERIES_COLOR_SAMPLE_MS = 12 * 7 * 24 * 60 * 60 * 1000

export const eventColours = (
  store: CalendarContext<typeof confirmedEvents | typeof pendingChanges | typeof eventWrites>,
) => {
  const { user, settings, state, pending, log, actions } = store

  /** Colours of the other occurrences. If this is the only one loaded, they are read from the device's cache. */
  const readSiblingColours = async (event: CalendarEvent): Promise<readonly string[]> => {
    const coloursIn = (rows: readonly CalendarEvent[]): readonly string[] =>
      rows
        .filter(row => row.id !== event.id && seriesKeyOf(row) === seriesKeyOf(event))
        .map(row => colourIdOf(row, pending))
    const loaded = coloursIn(state.events)
    const startMs = calendarTimeMs(event.startTime, settings.referenceTz)
    if (loaded.length > 0 || startMs === null) return loaded
    const [start, end] = [startMs - SERIES_COLOR_SAMPLE_MS, startMs + SERIES_COLOR_SAMPLE_MS].map(ms =>
      new Date(ms).toISOString(),
    ) as [string, string]
    const cached = await callMain(main =>
      main.calendar?.listEventsCached({ start, end, timezone: settings.referenceTz }),
    )
    return cached.success ? coloursIn(cached.data.events) : []
  }

  const setPendingColour = (eventId: string, colour: PendingColour | null): void => {
    const colours = new Map(pending.eventColours)
    if (colour) colours.set(eventId, colour)
    else colours.delete(eventId)
    pending.eventColours = colours
    actions.showPendingChanges()
  }

  const setPendingSeriesColour = (key: string, colour: PendingColour, priorColour: string): void => {
    const earlier = pending.seriesColours.get(key)
    const priors = new Set([priorColour, ...(earlier ? [...earlier.priors, earlier.colorId ?? ''] : [])])
    priors.delete(colour.colorId ?? '')
    pending.seriesColours = new Map(pending.seriesColours).set(key, { ...colour, priors })
  }

  return {
    async setEventColor({ event, colorId, hex }: EventColourChange): Promise<EventColourOutcome> {
      const { id, source, capabilities } = event
      if (!isOAuthCalendarSource(source)) return 'failed'
      const isSameUser = user.fence()
      const colour: PendingColour = colorId ? { hex, colorId } : {}

      const writeOccurrence = async (): Promise<boolean> => {
        const answer = await actions.writeEvent(event, { colorId })
        if (!answer.success || !isSameUser()) return false
        setPendingColour(id, colour)
        actions.mergeMutationEvent(answer.data.event)
        return true
      }

      const seriesKey = seriesKeyOf(event)
      const scopes = capabilities?.supportedScopes?.recolor
      if (!seriesKey || (scopes && !scopes.includes('all')))
        return (await writeOccurrence()) ? 'ok' : 'failed'

      const clickedColour = colourIdOf(event, pending)
      const priorColour = prevailingColour(clickedColour, await readSiblingColours(event))
      if (!isSameUser()) return 'failed'
      const answer = await actions.writeEvent(event, { colorId, editScope: 'all' })
      if (!isSameUser()) return 'failed'
      if (!answer.success) {
        const code = answer.error.code ?? 'unknown'
        log.warn(
          `[useCalendar] series_recolor_failed id:${id} platform:${source} code:${code} fallback:single`,
        )
        return (await writeOccurrence()) ? 'series_fallback' : 'failed'
      }

      setPendingSeriesColour(seriesKey, colour, priorColour)
      if (priorColour === clickedColour) {
        setPendingColour(id, null)
        return 'ok'
      }
      actions.showPendingChanges()
      if (await writeOccurrence()) return 'ok'
      log.warn(`[useCalendar] exception_recolor_failed id:${id} platform:${source}`)
      return 'clicked_failed'
    },
  }
}

/** The most frequent colour. Among equally frequent ones, that of the clicked occurrence, else the first. */
const prevailingColour = (clicked: string, siblings: readonly string[]): string => {
  const counts = new Map<string, number>()
  for (const colour of siblings) counts.set(colour, (counts.get(colour) ?? 0) + 1)
  let [prevailing, most] = [clicked, 0]
  for (const [colour, count] of counts)
    if (count > most || (count === most && colour === clicked)) [prevailing, most] = [colour, count]
  return prevailing
}
