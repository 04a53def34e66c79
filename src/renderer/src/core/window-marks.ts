// What the styles know of a window beside its screens.

import { bridge } from './bridge.ts'

const SCROLL_END_MS = 800
const SYSTEMS = ['win32', 'linux', 'darwin']

/** Puts the system on the root element, and "is-scrolling" as long as something in the window scrolls. */
export const markWindow = (): void => {
  const root = document.documentElement
  const { platform = 'unknown' } = bridge()
  root.dataset.platform = platform
  if (!SYSTEMS.includes(platform)) return
  let end: ReturnType<typeof setTimeout> | undefined
  const mark = () => {
    root.classList.add('is-scrolling')
    clearTimeout(end)
    end = setTimeout(() => root.classList.remove('is-scrolling'), SCROLL_END_MS)
  }
  window.addEventListener('scroll', mark, { capture: true, passive: true })
}
