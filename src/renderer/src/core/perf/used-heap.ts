/** What the page's scripts hold in memory. Chromium tells it; the standard does not know it. */
export const usedHeapMb = (): number | undefined => {
  const { memory } = performance as Performance & { memory?: { usedJSHeapSize: number } }
  return memory && Math.round(memory.usedJSHeapSize / 1024 / 1024)
}
