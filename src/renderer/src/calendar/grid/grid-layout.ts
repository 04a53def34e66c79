// The layout of the day grid: its columns, and the place of each event. It follows the store and the people shown.

import { type ComputedRef, computed } from 'vue'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import { useCalendar } from '../store/use-calendar.ts'
import { gridColumns, hiddenByDay, layoutColumns, type SegmentsByDay } from './columns.ts'
import {
  allDayKeysInGridOrder,
  colleagueChipLabels,
  type PersonColumn,
  personColumnIndex,
  placeAllDayByPerson,
} from './person-columns.ts'

/** With fewer than two `people`, the days are not split by person. `segments` are the events' pieces to lay out. */
export const useGridLayout = (
  people: () => readonly PersonColumn[],
  segments: ComputedRef<SegmentsByDay>,
) => {
  const calendar = useCalendar()
  const personIndex = computed(() => personColumnIndex(calendar.colleagueOverlays))
  const columns = computed(() => gridColumns(calendar.visibleWeekDays, people()))
  const eventLayouts = computed(() =>
    layoutColumns(columns.value, segments.value, calendar.gridHourRange, personIndex.value),
  )

  const allDayPlaces = computed(() => {
    const bars = calendar.allDayEventSegments
    if (people().length < 2) {
      const byKey = new Map(
        bars.map(({ key, startIndex, span, row }) => [key, { column: startIndex, span, row }] as const),
      )
      return { byKey, rows: calendar.allDayRowCount }
    }
    const days = bars.map(({ ev, key, startIndex, span }) => {
      return { key, eventKey: calendarEventKey(ev), startIndex, span }
    })
    return placeAllDayByPerson(days, people(), personIndex.value, calendar.visibleDayCount)
  })

  return {
    columns,
    eventLayouts,
    allDayPlaces,
    hiddenByDay: computed(() => hiddenByDay(calendar.timedEventSegmentsByDay, calendar.gridHourRange)),
    colleagueLabels: computed(() => colleagueChipLabels(calendar.colleagueOverlays)),
    /** In the order in which the keyboard moves through them. */
    chipKeys: computed(() => [
      ...allDayKeysInGridOrder(
        calendar.allDayEventSegments.map(({ key }) => key),
        allDayPlaces.value.byKey,
      ),
      ...[...eventLayouts.value.values()].flatMap(chips =>
        chips.toSorted((one, other) => one.startHour - other.startHour).map(({ key }) => key),
      ),
    ]),
  }
}
