import { refAutoReset, useEventListener, useResizeObserver } from '@vueuse/core'
import { onScopeDispose, type Ref } from 'vue'
import { scrollSmoothlyTo } from '#renderer/composables/smooth-scroll.ts'

const MAXIMUM_FRAMES = 21
const HIGHLIGHT_MS = 1600

/** Scrolls to a row of the list, which may still have to load, and marks it for a moment. */
export const useRowReveal = (list: Readonly<Ref<HTMLElement | null>>, isLoading: () => boolean) => {
  const revealedRow = refAutoReset<string | null>(null, HIGHLIGHT_MS)
  let latestSearch = 0
  onScopeDispose(() => {
    latestSearch = -1
  })

  const findRow = (rowKey: string) =>
    [...(list.value?.querySelectorAll<HTMLElement>('[data-row-key]') ?? [])].find(
      ({ dataset }) => dataset.rowKey === rowKey,
    )

  // Rows that load above the row would push it away again. It is kept in view until the user scrolls, clicks or types.
  let keptRow: string | null = null
  useResizeObserver(list, () => {
    if (keptRow !== null) scrollSmoothlyTo(findRow(keptRow), 'center')
  })
  useEventListener(['wheel', 'pointerdown', 'keydown'], () => {
    keptRow = null
  })

  return {
    revealedRow,
    async revealSkill(rowKey: string): Promise<void> {
      latestSearch += 1
      const search = latestSearch
      keptRow = null
      let frames = 0
      // While the lists load, the row can still come.
      while (rowKey && frames < MAXIMUM_FRAMES) {
        await new Promise(requestAnimationFrame)
        if (search !== latestSearch) return
        const row = findRow(rowKey)
        if (row) {
          scrollSmoothlyTo(row, 'center')
          revealedRow.value = rowKey
          keptRow = rowKey
          return
        }
        if (!isLoading()) frames += 1
      }
      scrollSmoothlyTo(list.value, 'start')
    },
  }
}
