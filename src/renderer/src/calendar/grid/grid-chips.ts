// What all chips of a day grid share. Only one of them is in the tab order; the arrow keys move to the others.

import {
  type ComputedRef,
  computed,
  type InjectionKey,
  inject,
  nextTick,
  provide,
  type Ref,
  ref,
  watch,
} from 'vue'
import { focusInPlace } from '#renderer/composables/kept-focus.ts'
import type { EventContextMenu } from '../event/popover/context-menu.ts'
import type { EventActions } from '../event/popover/use-event-actions.ts'
import type { DeclinedClicks } from '../out-of-office/declined-clicks.ts'
import type { OutOfOffice } from '../out-of-office/use-out-of-office.ts'
import type { TimeLens } from '../time-zones/use-time-lens.ts'
import type { ChipClicks } from './chip-clicks.ts'
import type { ChipDrag } from './drag/chip-drag.ts'
import type { SlotDrag } from './drag/slot-drag.ts'
import type { ColleagueChipLabel } from './person-columns.ts'

/** What the pane does with the events on its chips. */
type ChipActions = Readonly<{
  actions: EventActions
  clicks: ChipClicks
  menu: EventContextMenu
  drag: ChipDrag
  slots: SlotDrag
  outOfOffice: OutOfOffice
  declined: DeclinedClicks
  lens: TimeLens
  /** Height of an hour in pixels. */
  hourHeight: () => number
}>

type GridChips = ChipActions &
  Readonly<{
    /** The key of the chip in the tab order. */
    tabStop: ComputedRef<string | undefined>
    focusedChip: Ref<string | undefined>
    /** The event under the pointer. An event of several days has several chips, and all are highlighted. */
    hoveredEventId: Ref<string | null>
    /** Keyed by the events' `calendarEventKey`. */
    colleagueLabels: ComputedRef<ReadonlyMap<string, ColleagueChipLabel>>
    /** Moves the focus to the next or previous chip. Does nothing beyond the last and the first one. */
    focusRelativeChip(key: string, direction: 1 | -1): Promise<void>
  }>

const GRID_CHIPS: InjectionKey<GridChips> = Symbol('gridChips')

/** `keys` are the keys of all chips on screen, in the order in which the keyboard moves through them. */
export const provideGridChips = (
  grid: Readonly<Ref<HTMLElement | null>>,
  keys: ComputedRef<readonly string[]>,
  colleagueLabels: GridChips['colleagueLabels'],
  chipActions: ChipActions,
): void => {
  const focusedChip = ref<string>()
  const findChip = (key: string) =>
    grid.value?.querySelector<HTMLElement>(`[data-chip-key="${CSS.escape(key)}"]`)

  // A moved event gets another chip, and the focus follows it. When an event is deleted, the chip at its place gets
  // the focus.
  watch(keys, async (after, before) => {
    const place = before.indexOf(focusedChip.value ?? '')
    const isGone = place >= 0 && !after.includes(before[place] ?? '')
    const next = after[Math.min(place, after.length - 1)]
    if (!isGone || next === undefined || new Set(after).isDisjointFrom(new Set(before))) return
    focusedChip.value = next
    const focused = document.activeElement
    if (!(focused instanceof HTMLElement) || !grid.value?.contains(focused)) return
    const { eventId = '' } = focused.dataset
    await nextTick()
    if (document.activeElement !== document.body) return
    const moved = grid.value.querySelector<HTMLElement>(`[data-event-id="${CSS.escape(eventId)}"]`)
    const chip = moved ?? findChip(next)
    if (chip) focusInPlace(chip)
  })

  provide(GRID_CHIPS, {
    ...chipActions,
    tabStop: computed(() => keys.value.find(key => key === focusedChip.value) ?? keys.value[0]),
    focusedChip,
    hoveredEventId: ref(null),
    colleagueLabels,
    async focusRelativeChip(key, direction) {
      const next = keys.value[keys.value.indexOf(key) + direction]
      if (next === undefined) return
      focusedChip.value = next
      await nextTick()
      findChip(next)?.focus()
    },
  })
}

export const useGridChips = (): GridChips => {
  const chips = inject(GRID_CHIPS)
  if (!chips) throw new Error('A chip only works inside a calendar grid')
  return chips
}
