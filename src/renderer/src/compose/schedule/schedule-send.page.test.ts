/*
 * Drives the button, its menu and the picker in a real browser and compares the times that come
 * out with the expected ones. A test sets the date, opens the menu, turns the wheels and then
 * reads an array that fills as times are emitted. What is selected and what stands in the middle
 * of a wheel are read separately, since scrolling and choice can drift apart. Several tests move
 * the clock or the time zone while the picker or menu is open.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import ScheduleSendButton from './schedule-send-button.vue'

const clock = page.getByRole('button', { name: 'Send later' })
const picker = page.getByRole('dialog', { name: 'Pick date and time' })
const findWheel = (name: string) => picker.getByRole('listbox', { name })
/**
 * Takes the choice from the accessibility state, wherever the wheel has scrolled to.
 */
const readChoice = () =>
  ['Date', 'Hour', 'Minute'].map(name =>
    findWheel(name).element().querySelector('[aria-selected=true]')?.textContent?.trim(),
  )
/** Reads what stands in the middle of each wheel. */
const readMiddle = () =>
  ['Date', 'Hour', 'Minute'].map(name => {
    // Asks the browser what is painted at the centre, so a wheel that is still turning gives an
    // old or passing value. That is why most readings are polled.
    const box = findWheel(name).element().getBoundingClientRect()
    return document.elementFromPoint(box.x + box.width / 2, box.y + box.height / 2)?.textContent?.trim()
  })

/** Opens the menu at this time. Only the date stands still; timers and scrolling run. */
const openAt = async (...localTime: [number, number, number, number, number]) => {
  await page.viewport(800, 700)
  // Months count from zero, so 2 is March in these tests.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(...localTime) })
  onTestFinished(() => void vi.useRealTimers())
  const scheduled: string[] = []
  showComponent(() =>
    h(ScheduleSendButton, {
      style: { position: 'fixed', bottom: '20px', right: '20px' },
      onScheduleSend: (time: string) => scheduled.push(time),
    }),
  )
  // The caller keeps this same array and sees times that are added later.
  return scheduled
}
const toIso = (...localTime: [number, number, number, number, number]) => new Date(...localTime).toISOString()

test('by keyboard alone: the first free time shows, each wheel turns, and the focus comes back', async () => {
  const scheduled = await openAt(2026, 2, 12, 22, 32)
  clock.element().focus()
  await userEvent.keyboard('{Enter}{ArrowDown}{Enter}')
  await expect.element(findWheel('Date')).toHaveFocus()
  // At 22:32 the first free time is 22:40.
  expect(readChoice()).toEqual(['Thu, Mar 12', '22', '40'])
  expect(readMiddle()).toEqual(readChoice())

  // Up from the first hour leads to the last, and 23:40 is free as well.
  await userEvent.keyboard('{Tab}{ArrowUp}')
  await expect.poll(readMiddle).toEqual(['Thu, Mar 12', '23', '40'])
  // Goes back to the date wheel; the hour and minute chosen before must survive the change of day.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{ArrowDown}')
  await expect.poll(readMiddle).toEqual(['Fri, Mar 13', '23', '40'])
  await userEvent.keyboard('{Tab}{Home}{Tab}{End}')
  await expect.poll(readMiddle).toEqual(['Fri, Mar 13', '00', '55'])
  await userEvent.keyboard('{Tab}{Enter}')
  expect(scheduled).toEqual([toIso(2026, 2, 13, 0, 55)])
  await expect.element(clock).toHaveFocus()
})

test('a wheel that turns far by itself changes no choice, and one that the user scrolls does', async () => {
  const scheduled = await openAt(2026, 2, 12, 22, 32)
  await clock.click()
  await page.getByRole('menuitem', { name: 'Pick date and time' }).click()
  await findWheel('Date').getByText('Fri, Mar 13').click()
  await expect.poll(readMiddle).toEqual(['Fri, Mar 13', '22', '40'])

  const hours = findWheel('Hour')
  // Scrolls up by 15 rows of 32 pixels: from 22 to 07.
  await userEvent.wheel(hours, { delta: { y: -32 * 15 } })
  await expect.poll(readChoice).toEqual(['Fri, Mar 13', '07', '40'])
  // On the first day that hour has passed.
  await findWheel('Date').getByText('Thu, Mar 12').click()
  // 07:40 on Thursday is over, so the choice moves to the first free time, 22:40.
  await expect.poll(readMiddle).toEqual(['Thu, Mar 12', '22', '40'])
  expect(readChoice()).toEqual(readMiddle())

  // The picker stays open until 22:40 has passed. Pressing the button must measure the choice
  // against the new time, which gives 23:05.
  vi.setSystemTime(new Date(2026, 2, 12, 22, 58))
  await picker.getByRole('button', { name: 'Schedule' }).click()
  expect(scheduled).toEqual([toIso(2026, 2, 12, 23, 5)])
})

test('the chosen day stays when the computer changes its time zone meanwhile', async () => {
  const travelTo = (timezoneId: string) => cdp().send('Emulation.setTimezoneOverride', { timezoneId })
  // An empty zone lifts the override, which would otherwise reach later tests.
  onTestFinished(async () => void (await travelTo('')))
  await travelTo('Europe/Berlin')
  const scheduled = await openAt(2026, 2, 12, 12, 32)
  await clock.click()
  await page.getByRole('menuitem', { name: 'Pick date and time' }).click()
  await findWheel('Date').getByText('Sat, Mar 14').click()
  await expect.poll(readMiddle).toEqual(['Sat, Mar 14', '12', '40'])
  await travelTo('America/New_York')
  await picker.getByRole('button', { name: 'Schedule' }).click()
  // The expected time is built after the move, so it means 12:40 in New York: the wall clock time
  // counts, not the instant first chosen in Berlin.
  expect(scheduled).toEqual([toIso(2026, 2, 14, 12, 40)])
})

test('tomorrow morning stays the day that the menu names, or the first free time after it', async () => {
  const scheduled = await openAt(2026, 2, 12, 23, 59)
  const preset = page.getByRole('menuitem', { name: 'Tomorrow morning Fri, Mar 13 · 08:00' })
  // At 00:01 "tomorrow" would already be Saturday, yet the menu named Friday. At 07:58 the slot at
  // 08:00 is too near, so 08:05 follows.
  for (const chosenAt of [new Date(2026, 2, 13, 0, 1), new Date(2026, 2, 13, 7, 58)]) {
    vi.setSystemTime(new Date(2026, 2, 12, 23, 59))
    await clock.click()
    // The time moves on between opening the menu and choosing, so the label is older than the
    // choice.
    vi.setSystemTime(chosenAt)
    await preset.click()
  }
  expect(scheduled).toEqual([toIso(2026, 2, 13, 8, 0), toIso(2026, 2, 13, 8, 5)])
})
