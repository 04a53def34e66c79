/** Returns how much memory the page's scripts use. Only Chromium tells it, and the DOM types don't know it. */
export const usedHeapMb = (): number | undefined => {
  const { memory } = performance as Performance & { memory?: { usedJSHeapSize: number } }
  return memory && Math.round(memory.usedJSHeapSize / 1024 / 1024)
}
