/*
 * Resizes real boxes and reads back what the tracked observers remember, while `performance.now`
 * stands still so that pauses and ages are exact. The record belongs to the module and grows with
 * each call, so the steps must keep their order.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  createTrackedResizeObserver,
  formatResizeObserverActivity,
  recentResizeObserverActivity,
} from './resize-observers.ts'

/** A box whose every change of width reaches the observers under the name. */
const observeBox = (name: string) => {
  const box = document.body.appendChild(document.createElement('div'))
  box.style.height = '20px'
  const widths: number[] = []
  const observer = createTrackedResizeObserver(name, ([entry]) => {
    widths.push(entry?.contentRect.width ?? -1)
  })
  observer.observe(box)
  onTestFinished(() => {
    observer.disconnect()
    box.remove()
  })
  // Waits until the callback has seen the width. The call is recorded before the callback runs, so
  // the clock may move on afterwards.
  return async (width: number) => {
    box.style.width = `${width}px`
    await expect.poll(() => widths.at(-1), { interval: 5 }).toBe(width)
  }
}

test('names the busiest observers of the last seconds', async () => {
  const clock = vi.spyOn(performance, 'now').mockReturnValue(10_000)
  onTestFinished(() => clock.mockRestore())
  const [resizeList, resizeOtherList, resizeBar] = ['List:body', 'List:body', 'Bar:row'].map(observeBox)
  await resizeBar?.(50)
  await resizeList?.(100)
  clock.mockReturnValue(10_200)
  // Exactly 200 ms after the other box of this name, which still continues the burst. The record
  // rounds 300.25 to 300.
  await resizeOtherList?.(300.25)
  // How often the browser calls at the start can vary, so the pattern only demands that burst and
  // total agree.
  expect(formatResizeObserverActivity(recentResizeObserverActivity())).toMatch(
    /^List:body\(300x20,burst:(\d),total:\1,ms_ago:0\)\|Bar:row\(50x20,burst:1,total:1,ms_ago:200\)$/,
  )
  // The bar was last called 2201 ms ago and drops out of the 2000 ms window. The list paused for
  // 2001 ms, so its burst restarts at 1 while its total goes on.
  clock.mockReturnValue(12_201)
  await resizeList?.(200)
  expect(recentResizeObserverActivity()).toMatchObject([{ name: 'List:body', width: 200, burstCount: 1 }])
  expect(recentResizeObserverActivity()[0]?.totalCount).toBeGreaterThan(2)
})
