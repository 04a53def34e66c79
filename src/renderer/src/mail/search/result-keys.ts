// The arrow keys move through the rows of the search panel while the focus stays in its field, or with the focus once
// that is on a row.

import { useEventListener } from '@vueuse/core'
import { computed, nextTick, type Ref, ref } from 'vue'
import { belongsToInputMethod } from '#renderer/core/keymap/input-method.ts'
import type { PanelItem } from './panel-state.ts'

type Host = Readonly<{
  panel: Readonly<Ref<HTMLElement | null>>
  field: Readonly<Ref<HTMLInputElement | null>>
  items: Readonly<Ref<readonly PanelItem[]>>
  choose: (item: PanelItem) => void
  /** Enter without an active row. Answers whether it has done something. */
  submit: () => boolean
  close: () => void
}>

const ROW = '[data-nav-index]'

export const useResultKeys = ({ panel, field, items, choose, submit, close }: Host) => {
  // By its key: rows that arrive above it do not move the choice to another one.
  const activeKey = ref<string | null>(null)
  const activeIndex = computed(() => items.value.findIndex(({ key }) => key === activeKey.value))

  const move = async (step: 1 | -1, isOnRow: boolean): Promise<void> => {
    if (items.value.length === 0) return
    const index = Math.max(-1, Math.min(activeIndex.value + step, items.value.length - 1))
    activeKey.value = items.value[index]?.key ?? null
    await nextTick()
    const row = panel.value?.querySelector<HTMLElement>(`[data-nav-index="${index}"]`)
    row?.scrollIntoView({ block: 'nearest' })
    if (isOnRow) (row ?? field.value)?.focus({ preventScroll: true })
  }

  const onKeydown = (event: KeyboardEvent): void => {
    if (belongsToInputMethod(event)) return
    if (event.key === 'Escape') {
      event.preventDefault()
      close()
    }
    const { target } = event
    const hasModifier = event.shiftKey || event.ctrlKey || event.altKey || event.metaKey
    if (hasModifier || !(target instanceof Element && panel.value?.contains(target))) return
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault()
      void move(event.key === 'ArrowDown' ? 1 : -1, target.closest(ROW) !== null)
    }
    // A focused button takes it as a click. One that is held down has opened the panel.
    if (event.key !== 'Enter' || event.repeat || target.closest('button')) return
    const active = items.value[activeIndex.value]
    if (active) choose(active)
    if (active || submit()) event.preventDefault()
  }
  useEventListener(window, 'keydown', onKeydown)

  return { activeKey, activeIndex }
}
