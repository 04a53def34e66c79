// Marks on the root element that the styles use.

import { useDebounceFn, useEventListener } from '@vueuse/core'
import { readFromMain } from './bridge.ts'

const SCROLL_END_MS = 800
const SYSTEMS = ['win32', 'linux', 'darwin']

/** Puts the system on the root element, and "is-scrolling" as long as something in the window scrolls. */
export const markWindow = (): void => {
  const root = document.documentElement
  const platform = readFromMain(main => main.platform) ?? 'unknown'
  root.dataset.platform = platform
  if (!SYSTEMS.includes(platform)) return
  const unmarkLater = useDebounceFn(() => root.classList.remove('is-scrolling'), SCROLL_END_MS)
  const mark = () => {
    root.classList.add('is-scrolling')
    void unmarkLater()
  }
  useEventListener('scroll', mark, { capture: true, passive: true })
}
