// Chooses the buttons of a narrow formatting bar that move into its menu.

import { onScopeDispose, type ShallowRef, shallowRef, watch } from 'vue'
import { createTrackedResizeObserver } from '#renderer/core/perf/resize-observers.ts'
import { FORMAT_ITEMS, type FormatKey } from './format-items.ts'

const GAP_PX = 8
const RESERVED_PX = 40
const MORE_BUTTON_PX = 32

/** The first of these moves into the menu first. */
const OVERFLOW_PRIORITY: readonly FormatKey[] = [
  'alignRight',
  'alignCenter',
  'alignLeft',
  'outdent',
  'indent',
  'listOl',
  'list',
  'strike',
  'underline',
  'italic',
  'bold',
]

export const chooseOverflowedKeys = (
  naturalWidths: ReadonlyMap<string, number>,
  barWidth: number,
): ReadonlySet<FormatKey> => {
  const room = barWidth - RESERVED_PX
  let total = [...naturalWidths.values()].reduce((sum, width) => sum + width + GAP_PX, 0)
  const overflowed = new Set<FormatKey>()
  if (total <= room) return overflowed
  for (const key of OVERFLOW_PRIORITY) {
    if (total <= room - MORE_BUTTON_PX) break
    const width = naturalWidths.get(key)
    if (width === undefined) continue
    overflowed.add(key)
    total -= width + GAP_PX
  }
  return overflowed
}

export const useFormatBarOverflow = (bar: Readonly<ShallowRef<HTMLElement | null>>) => {
  /** Each width is measured once: a button that returns to the bar has the width that it had. */
  const naturalWidths = new Map<string, number>()
  const overflowedKeys = shallowRef<ReadonlySet<FormatKey>>(new Set())

  const recalculate = (): void => {
    if (!bar.value) return
    for (const item of bar.value.querySelectorAll<HTMLElement>(':scope > [data-fmt-key]')) {
      const key = item.dataset.fmtKey
      if (key && !naturalWidths.has(key) && item.offsetWidth > 0) naturalWidths.set(key, item.offsetWidth)
    }
    const next = chooseOverflowedKeys(naturalWidths, bar.value.clientWidth)
    // An equal set would draw the bar again, and each change of the bar is observed.
    if (next.symmetricDifference(overflowedKeys.value).size > 0) overflowedKeys.value = next
  }

  const observer = createTrackedResizeObserver('InlineComposer:formatBar', recalculate)
  watch(bar, element => {
    observer.disconnect()
    if (element) observer.observe(element)
  })
  onScopeDispose(() => observer.disconnect())

  return {
    overflowedKeys,
    overflowMenuEntries: () => FORMAT_ITEMS.filter(({ key }) => overflowedKeys.value.has(key)),
  }
}
