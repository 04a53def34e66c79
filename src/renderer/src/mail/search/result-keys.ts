// Handles the keys of the search panel. The arrow keys move through the rows while the focus stays in the field, or
// move the focus itself once it is on a row.

import { useEventListener } from '@vueuse/core'
import { computed, nextTick, type Ref, ref, watch } from 'vue'
import { belongsToInputMethod } from '#renderer/core/keymap/input-method.ts'
import type { PanelItem } from './panel-state.ts'

type Host = Readonly<{
  panel: Readonly<Ref<HTMLElement | null>>
  field: Readonly<Ref<HTMLInputElement | null>>
  items: Readonly<Ref<readonly PanelItem[]>>
  /** True while the rows belong to an earlier text. */
  isAnswerAwaited: Readonly<Ref<boolean>>
  choose: (item: PanelItem) => void
  /** Handles Enter when no row is active. Returns whether it has done something. */
  submit: () => boolean
  close: () => void
}>

const ROW = '[data-nav-index]'

export const useResultKeys = ({ panel, field, items, isAnswerAwaited, choose, submit, close }: Host) => {
  // Stored by key, so that rows that arrive above do not change the choice.
  const activeKey = ref<string | null>(null)
  const activeIndex = computed(() => items.value.findIndex(({ key }) => key === activeKey.value))

  /** Keys that were pressed before the answer: how many rows to go down, and whether to open that row. */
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
    // A focused button takes Enter as a click, and a repeated Enter is the one that has opened the panel.
    if (event.key !== 'Enter' || event.repeat || target.closest('button')) return
    const active = items.value[activeIndex.value]
    if (early.steps > 0) early.opens = true
    else if (active) choose(active)
    if (early.opens || active || submit()) event.preventDefault()
  }
  useEventListener(window, 'keydown', onKeydown)

  return { activeKey, activeIndex, startOver }
}
