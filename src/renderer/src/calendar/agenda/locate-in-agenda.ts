// Scrolls to an event that was asked for, on its first day in the agenda.

import { type ComputedRef, computed, watch } from 'vue'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { eventDaySpan } from '../event/day-span.ts'
import { useWantedEvent } from '../event/wanted-event.ts'
import { useCalendar } from '../store/use-calendar.ts'
import type { AgendaItem } from './agenda-items.ts'

type Place = Readonly<{
  /** The key of the entry. Null for a declined meeting, which has no entry; `itemIndex` then is the row of its day. */
  key: string | null
  itemIndex: number
}>

type Agenda = Readonly<{
  items: ComputedRef<readonly AgendaItem[]>
  isActive: () => boolean
  /** Scrolls to the entry and focuses it. Returns null when the entry has disappeared meanwhile. */
  reveal: (place: Place) => Promise<Element | null>
  openDetails: (event: CalendarEvent, anchor: Element) => void
}>

export const useAgendaLocator = ({ items, isActive, reveal, openDetails }: Agenda) => {
  const calendar = useCalendar()
  const { wanted, findWanted, endSearch } = useWantedEvent()

  const findPlace = (event: CalendarEvent): Place | null => {
    const eventKey = calendarEventKey(event)
    for (const [itemIndex, item] of items.value.entries()) {
      const entries = item.kind === 'row' ? [item.entry] : item.kind === 'chips' ? item.chips : []
      const entry = entries.find(({ ev }) => calendarEventKey(ev) === eventKey)
      if (entry) return { key: entry.key, itemIndex }
    }
    const day = event.myResponseStatus === 'declined' && eventDaySpan(event, calendar.referenceTz)?.start
    const itemIndex = typeof day === 'number' ? items.value.findIndex(item => coversDay(item, day)) : -1
    return itemIndex < 0 ? null : { key: null, itemIndex }
  }

  watch(
    [wanted, isActive, items],
    async () => {
      const event = wanted.value && isActive() ? findWanted() : null
      const place = event && findPlace(event)
      if (!event || !place) return
      const showsDetails = wanted.value?.openDetails
      endSearch()
      const element = await reveal(place)
      if (element && showsDetails) openDetails(event, element)
    },
    { immediate: true, flush: 'post' },
  )

  return { isSearching: computed(() => wanted.value !== null) }
}

const coversDay = (item: AgendaItem, day: number): boolean =>
  item.kind === 'gap'
    ? item.startOrdinal <= day && day <= item.endOrdinal
    : item.kind !== 'footer' && item.ordinal === day
