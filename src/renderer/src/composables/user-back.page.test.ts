/*
 * Mounts an input beside an iframe and counts how often `whenUserIsBack` runs its callback. Clicks
 * move the focus between the two, so the window hears blur and focus though the user never left
 * it. A later change of `Date` turns the same way back into a return that counts.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { h } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import { whenUserIsBack } from './user-back.ts'

test('a return to the window counts, but not a click into the frame of a message and back', async () => {
  let catchUps = 0
  showComponent({
    setup: () => {
      whenUserIsBack(() => void catchUps++)
      return () => [h('input'), h('iframe', { srcdoc: '<p>Dear Ada</p>' })]
    },
  })
  const find = (selector: string) => document.querySelector<HTMLElement>(selector) ?? document.body
  const heard: string[] = []
  for (const name of ['blur', 'focus']) window.addEventListener(name, () => heard.push(name))
  await userEvent.click(find('input'))
  catchUps = 0
  heard.length = 0
  await userEvent.click(find('iframe'))
  await userEvent.click(find('input'))
  await expect.poll(() => heard).toEqual(['blur', 'focus'])
  expect(catchUps).toBe(0)
  // The focus before this one has put the noted time back to `-Infinity`, so without a new blur
  // the stay exceeds the limit of 60 s.
  window.dispatchEvent(new Event('focus'))
  expect(catchUps).toBe(1)

  // The user can have left the window from there.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  heard.length = 0
  await userEvent.click(find('iframe'))
  await expect.poll(() => heard).toEqual(['blur'])
  vi.setSystemTime(Date.now() + 3_600_000)
  await userEvent.click(find('input'))
  await expect.poll(() => catchUps).toBe(2)
})
