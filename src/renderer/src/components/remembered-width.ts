import { useTimeoutFn } from '@vueuse/core'
import { onScopeDispose, type Ref, ref, watch } from 'vue'
import { type ColumnBounds, clampColumnWidth } from './layout-sizes.ts'

const SETTLE_MS = 300

export const readColumnWidth = (storageKey: string, bounds: ColumnBounds): number =>
  clampColumnWidth(bounds, Number(localStorage.getItem(storageKey)) || bounds.first)

/**
 * Keeps the width of a column across restarts. It is stored when a drag has come to rest, and when the screen is
 * unmounted.
 */
export const useRememberedWidth = (storageKey: string, bounds: ColumnBounds): Ref<number> => {
  const width = ref(readColumnWidth(storageKey, bounds))
  const store = () => localStorage.setItem(storageKey, String(width.value))
  const settling = useTimeoutFn(store, SETTLE_MS, { immediate: false })
  watch(width, () => settling.start())
  onScopeDispose(store)
  return width
}
