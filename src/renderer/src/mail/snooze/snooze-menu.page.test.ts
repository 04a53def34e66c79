/*
 * Mounts the snooze menu in a browser page and drives it with key presses, typing and clicks while
 * the date stands still. `openMenu` plays the parent: its button sets the anchor that shows the
 * menu, and a pick or a close is recorded in `events` and clears the anchor again. The tests
 * compare that list with what they expect, so a second or a missing event shows up as well. The
 * shared locators find the menu by its English name, so a test that changes the language has to
 * look elsewhere.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowRef } from 'vue'
import { setLocale } from '#renderer/core/i18n/i18n.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { speak } from '#tests/support/page/speak.ts'
import SnoozeMenu from './snooze-menu.vue'
import type { SnoozePick } from './snooze-times.ts'

/**
 * Locators search the page anew at each use, so they can be made before anything is mounted and
 * still fit after the menu is opened again.
 */
const menu = page.getByRole('menu', { name: 'Snooze until' })
const field = menu.getByRole('textbox')
const wheels = page.getByRole('dialog', { name: 'Snooze until' })
const button = page.getByRole('button', { name: 'Snooze', exact: true })

const readRows = () =>
  menu
    .getByRole('menuitem')
    .elements()
    .map(row => {
      // The focus stays in the text field while the arrows move, so the active row is known only
      // from the id in `aria-activedescendant`.
      const isActive = row.id === field.element().getAttribute('aria-activedescendant')
      // Formatted times can contain special spaces, such as a narrow one before "PM". Plain spaces
      // let the expected texts be typed normally.
      const texts = [...row.querySelectorAll('.row-text > *')].map(text =>
        text.textContent?.replace(/\s/g, ' '),
      )
      return `${isActive ? '> ' : ''}${texts.join(' ')}`
    })

/**
 * Takes local time with months counted from 0, so 10 is November. The expected values thus hold in
 * the time zone of any machine that runs the tests.
 */
const toIso = (...localTime: [number, number, number, number, number]) => new Date(...localTime).toISOString()

/** Opens the menu by its button, on Wednesday, the 18th of November 2026, at 10 o'clock. */
const openMenu = async (lastUsedPreset?: string) => {
  await page.viewport(800, 700)
  // Only `Date` is faked. Real timers keep running, as polling and the component may wait on them.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 10, 18, 10) })
  onTestFinished(() => void vi.useRealTimers())
  const events: (SnoozePick | 'close')[] = []
  const anchor = shallowRef<HTMLElement | null>(null)
  const isButtonThere = shallowRef(true)
  // Clearing the anchor removes the menu, as its parent is expected to do after either event.
  const end = (event: SnoozePick | 'close') => {
    events.push(event)
    anchor.value = null
  }
  const open = ({ currentTarget }: Event) => {
    if (currentTarget instanceof HTMLElement) anchor.value = currentTarget
  }
  showComponent({
    setup: () => () => [
      isButtonThere.value &&
        h('button', { onClick: open, style: { position: 'fixed', bottom: '20px', right: '20px' } }, 'Snooze'),
      anchor.value &&
        h(SnoozeMenu, {
          anchor: anchor.value,
          lastUsedPreset,
          onPick: end,
          onClose: () => end('close'),
        }),
    ],
  })
  button.element().focus()
  await userEvent.keyboard('{Enter}')
  // Keys pressed before the field has the focus would go to the button instead.
  await expect.element(field).toHaveFocus()
  // Takes away the button but leaves the anchor set, so the menu has to notice by itself that its
  // anchor is gone.
  return { events, removeButton: () => (isButtonThere.value = false) }
}

test('the keys move through the presets, from the one that was used last', async () => {
  const { events } = await openMenu('next_week')
  expect(readRows()).toEqual([
    'Later today Wed 1:00 PM',
    'Tomorrow Thu 8:00 AM',
    'This weekend Sat 8:00 AM',
    '> Next week Last used Mon 8:00 AM',
    'Pick date and time',
  ])
  // Starting at "Next week", the keys lead to "Pick date and time", around the end to "Later
  // today", back around to "Pick date and time", then up over "Next week" and "This weekend" to
  // "Tomorrow". Tab and Shift+Tab count as down and up.
  await userEvent.keyboard('{ArrowDown}{Tab}{ArrowUp}{ArrowUp}{Shift>}{Tab}{/Shift}{ArrowUp}')
  await expect.poll(() => readRows()[1]).toMatch(/^> /)
  await userEvent.keyboard('{Enter}')
  expect(events).toEqual([{ atIso: toIso(2026, 10, 19, 8, 0), presetId: 'tomorrow' }])
  await expect.element(button).toHaveFocus()
})

// From Wednesday, "fri" is (5 - 3 + 7) % 7 = 2 days ahead, which gives the 20th. "TMR" means the
// same time as a preset, so that preset is offered and its id reported instead of 'typed'. " week"
// is no time but part of two names.
test.each([
  ['fri 5pm', ['> Fri, Nov 20, 5:00 PM in 2 days'], { atIso: toIso(2026, 10, 20, 17, 0), presetId: 'typed' }],
  ['TMR', ['> Tomorrow Thu 8:00 AM'], { atIso: toIso(2026, 10, 19, 8, 0), presetId: 'tomorrow' }],
  [
    ' week',
    ['> This weekend Sat 8:00 AM', 'Next week Mon 8:00 AM'],
    { atIso: toIso(2026, 10, 21, 8, 0), presetId: 'this_weekend' },
  ],
] as const)('%s offers what it means, and Enter takes it', async (text, rows, pick) => {
  // The preset used last is in none of the results, so the mark has to move to the first row that
  // is left.
  const { events } = await openMenu('later_today')
  await field.fill(text)
  await expect.poll(readRows).toEqual([...rows, 'Pick date and time'])
  await userEvent.keyboard('{Enter}')
  expect(events).toEqual([pick])
})

test('the examples of times are separated in Chinese, too', async () => {
  openPageBridge({ config: { setLocale: () => true } })
  // The language outlives the test, and the locators of the other tests need English.
  onTestFinished(async () => void (await setLocale('en-US')))
  await openMenu()
  await setLocale('zh-CN')
  // `field` would find nothing here, as it looks inside a menu with the English name.
  await expect.element(page.getByRole('textbox')).toHaveAttribute('placeholder', '周六, 周一 9点, 3天后')
})

test('a preset is found by its name also without accents', async () => {
  await openMenu()
  await speak('es-ES')
  await page.getByRole('textbox').fill('manana')
  await expect.element(page.getByText('Mañana', { exact: true })).toBeVisible()
})

test('without a match only the date and time wheels are offered, and they return the focus to the button', async () => {
  const { events } = await openMenu()
  await field.fill('x'.repeat(10_000))
  await expect
    .poll(() => menu.getByRole('status').element().textContent)
    .toContain('Try sat, mon 9am, or in 3 days instead of “xxx')
  const { width, height } = menu.element().getBoundingClientRect()
  // Even a text of 10,000 characters must not stretch the menu. Comparing both checks at once
  // shows in a failure which of them broke.
  expect([width < 300, height < 200]).toEqual([true, true])
  await userEvent.keyboard('{Enter}')
  await expect.element(wheels.getByRole('listbox', { name: 'Date' })).toHaveFocus()
  await userEvent.keyboard('{Tab}{ArrowDown}')
  await wheels.getByRole('button', { name: 'Snooze' }).click()
  // One step down in the wheel after the date leads to 11:10 on the same day. A time from the
  // wheels is reported as 'custom'.
  expect(events).toEqual([{ atIso: toIso(2026, 10, 18, 11, 10), presetId: 'custom' }])
  await expect.element(button).toHaveFocus()
})

test('Escape first clears the text and then closes the menu, which also closes when its row is removed', async () => {
  const { events, removeButton } = await openMenu()
  await field.fill('fri')
  await userEvent.keyboard('{Escape}')
  await expect.element(field).toHaveValue('')
  // The first Escape may only empty the field, without reporting a close.
  expect(events).toEqual([])
  await userEvent.keyboard('{Escape}')
  expect(events).toEqual(['close'])

  await button.click()
  await field.fill('fri')
  // A click outside closes at once, even with text in the field, unlike Escape.
  await page
    .elementLocator(document.querySelector('.surroundings') ?? document.body)
    .click({ position: { x: 5, y: 5 } })
  expect(events).toEqual(['close', 'close'])

  await button.click()
  await menu.getByText('Pick date and time').click()
  await expect.element(wheels).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // Escape in the wheels ends everything with one event and does not lead back to the menu.
  expect(events).toEqual(['close', 'close', 'close'])

  await button.click()
  await expect.element(menu).toBeVisible()
  removeButton()
  // No key or click triggers this close, so the test has to wait for it.
  await expect.poll(() => events.length).toBe(4)
  await expect.element(menu).not.toBeInTheDocument()
})
