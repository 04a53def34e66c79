// The arrow keys move through the rows of the search panel while the focus stays in its field, or with the focus once
// that is on a row.

import { useEventListener } from '@vueuse/core'
import { computed, nextTick, type Ref, ref, watch } from 'vue'
import { belongsToInputMethod } from '#renderer/core/keymap/input-method.ts'
import type { PanelItem } from './panel-state.ts'

type Host = Readonly<{
  panel: Readonly<Ref<HTMLElement | null>>
  field: Readonly<Ref<HTMLInputElement | null>>
  items: Readonly<Ref<readonly PanelItem[]>>
  /** Until then the rows are those of older words. */
  isAnswerAwaited: Readonly<Ref<boolean>>
  choose: (item: PanelItem) => void
  /** Enter without an active row. Returns whether it has done something. */
  submit: () => boolean
  close: () => void
}>

const ROW = '[data-nav-index]'

export const useResultKeys = ({ panel, field, items, isAnswerAwaited, choose, submit, close }: Host) => {
  // By its key: rows that arrive above it do not move the choice to another one.
  const activeKey = ref<string | null>(null)
  const activeIndex = computed(() => items.value.findIndex(({ key }) => key === activeKey.value))

  /** Pressed before the answer: to which of its rows, and whether to open that. */
  let early = { steps: 0, opens: false }

  const startOver = (): void => {
    activeKey.value = null
    early = { steps: 0, opens: false }
  }

  const move = async (step: number, isOnRow: boolean): Promise<void> => {
    if (items.value.length === 0) return
    const index = Math.max(-1, Math.min(activeIndex.value + step, items.value.length - 1))
    activeKey.value = items.value[index]?.key ?? null
    await nextTick()
    const row = panel.value?.querySelector<HTMLElement>(`[data-nav-index="${index}"]`)
    row?.scrollIntoView({ block: 'nearest' })
    if (isOnRow) (row ?? field.value)?.focus({ preventScroll: true })
  }

  watch(isAnswerAwaited, () => {
    const { steps, opens } = early
    if (steps === 0) return
    startOver()
    void move(steps, false)
    const active = items.value[activeIndex.value]
    if (opens && active) choose(active)
  })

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
      const step = event.key === 'ArrowDown' ? 1 : -1
      const isOnRow = target.closest(ROW) !== null
      if (isAnswerAwaited.value && !isOnRow) early.steps = Math.max(0, early.steps + step)
      else void move(step, isOnRow)
    }
    // A focused button takes it as a click. One that is held down has opened the panel.
    if (event.key !== 'Enter' || event.repeat || target.closest('button')) return
    const active = items.value[activeIndex.value]
    if (early.steps > 0) early.opens = true
    else if (active) choose(active)
    if (early.opens || active || submit()) event.preventDefault()
  }
  useEventListener(window, 'keydown', onKeydown)

  return { activeKey, activeIndex, startOver }
}
