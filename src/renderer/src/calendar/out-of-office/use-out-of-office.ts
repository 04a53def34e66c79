// Shows the user's absences in the day grid. The blocks are drawn as bands instead of events, and the meetings
// declined during them are added to the events.

import { computed } from 'vue'
import type { DeclinedCell } from '../event/declined-meetings.ts'
import { useCalendar } from '../store/use-calendar.ts'
import { declinedSegments, isOooBlock, type OooPiece, oooPieces } from './blocks.ts'
import { useOutOfOfficeDeclined } from './use-declined-meetings.ts'

export type OutOfOffice = ReturnType<typeof useOutOfOffice>

export const useOutOfOffice = () => {
  const calendar = useCalendar()
  const oooBlocks = computed(() => calendar.visibleEvents.filter(isOooBlock))
  const { declinedByBlock } = useOutOfOfficeDeclined(() => oooBlocks.value)
  const declined = computed(() =>
    declinedSegments(
      declinedByBlock.value,
      oooBlocks.value.length > 0 ? calendar.visibleEvents : [],
      calendar.weekDays,
      calendar.referenceTz,
      accountId => calendar.primaryCalendarEntryFor(accountId)?.id,
    ),
  )

  return {
    /** The bands of a day, by the day's index in the range. */
    oooPiecesFor: (dayIndex: number): readonly OooPiece[] =>
      oooPieces(calendar.timedEventSegmentsByDay.get(dayIndex) ?? [], calendar.gridHourRange),
    /** Keyed by the key of the chip. */
    declinedCells: computed(
      (): ReadonlyMap<string, DeclinedCell> => new Map(declined.value.map(({ key, cell }) => [key, cell])),
    ),
    /** Keyed by the index of the day in the range. */
    segmentsByDay: computed(() => {
      const { timedEventSegmentsByDay: all } = calendar
      if (oooBlocks.value.length === 0) return all
      const events = [...all.values()].flat().filter(({ ev }) => !isOooBlock(ev))
      return Map.groupBy([...events, ...declined.value], ({ dayIndex }) => dayIndex)
    }),
  }
}
