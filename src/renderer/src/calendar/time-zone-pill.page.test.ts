/*
 * Drives the time zone picker in a real browser page, from opening it and choosing by keyboard to
 * a search without matches. The steps build on each other: the second opening relies on the zone
 * chosen in the first.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import TimeZonePill from './time-zone-pill.vue'

const trigger = page.getByRole('button', { name: /^Change the time zone/ })
const search = page.getByRole('combobox', { name: 'Search time zones' })
const picker = page.getByRole('dialog')

test('another zone can be found by typing, and the list closes when the form scrolls away', async () => {
  const zone = ref('')
  showComponent(() =>
    h('div', { 'data-form': '', style: 'block-size: 200px; overflow: auto' }, [
      h(TimeZonePill, {
        modelValue: zone.value,
        withIcon: true,
        at: new Date('2024-07-15T12:00Z'),
        'onUpdate:modelValue': next => (zone.value = next),
      }),
      h('div', { style: 'block-size: 900px' }),
    ]),
  )
  await expect.element(trigger).toHaveTextContent('Choose a time zone')
  await trigger.click()
  // The keys below go to whatever has the focus, so typing must wait for the search field.
  await expect.element(search).toHaveFocus()
  await expect.element(page.getByRole('option').last()).toMatchTextContent('Auckland')
  await userEvent.keyboard('kolk{Enter}')
  await expect.element(picker).not.toBeInTheDocument()
  expect(zone.value).toBe('Asia/Kolkata')
  await expect.element(trigger).toHaveTextContent('Kolkata UTC+05:30')

  await trigger.click()
  // The label, abbreviation and offset are separate elements, so their text joins without blanks.
  await expect.element(page.getByRole('option', { selected: true })).toHaveTextContent('KolkataISTUTC+05:30')
  const list = page.getByRole('listbox').element()
  list.scrollTop = 400
  // Scrolling the list itself must not close the picker; the search that follows still needs it
  // open.
  await expect.poll(() => list.scrollTop).toBeGreaterThan(0)
  await userEvent.keyboard('nowhere')
  await expect.element(page.getByText('No time zone matches')).toBeVisible()

  // The tall block inside the 200-pixel form is what gives it room to scroll.
  document.querySelector('[data-form]')?.scrollBy(0, 100)
  await expect.element(picker).not.toBeInTheDocument()
})
