// Leads to the event that somebody has asked for: on its first day in the agenda.

import { type ComputedRef, computed, watch } from 'vue'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { useWantedEvent } from '../event/wanted-event.ts'
import type { AgendaItem } from './agenda-items.ts'

type Agenda = Readonly<{
  items: ComputedRef<readonly AgendaItem[]>
  isActive: () => boolean
  /** Scrolls to the entry and gives it the keyboard. Null when it has gone meanwhile. */
  reveal: (entry: Readonly<{ key: string; itemIndex: number }>) => Promise<Element | null>
  openDetails: (event: CalendarEvent, anchor: Element) => void
}>

export const useAgendaLocator = ({ items, isActive, reveal, openDetails }: Agenda) => {
  const { wanted, findWanted, endSearch } = useWantedEvent()

  const findEntry = (event: CalendarEvent): Readonly<{ key: string; itemIndex: number }> | null => {
    const eventKey = calendarEventKey(event)
    for (const [itemIndex, item] of items.value.entries()) {
      const entries = item.kind === 'row' ? [item.entry] : item.kind === 'chips' ? item.chips : []
      const entry = entries.find(({ ev }) => calendarEventKey(ev) === eventKey)
      if (entry) return { key: entry.key, itemIndex }
    }
    return null
  }

  watch(
    [wanted, isActive, items],
    async () => {
      const event = wanted.value && isActive() ? findWanted() : null
      const entry = event && findEntry(event)
      if (!event || !entry) return
      const showsDetails = wanted.value?.openDetails
      endSearch()
      const element = await reveal(entry)
      if (element && showsDetails) openDetails(event, element)
    },
    { immediate: true, flush: 'post' },
  )

  return { isSearching: computed(() => wanted.value !== null) }
}
