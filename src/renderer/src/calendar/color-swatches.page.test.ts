/*
 * Drives the swatches by keyboard, mouse and colour field, and collects in `picked` what the
 * component emits. The test plays the parent, which passes the new `selectedKey` back after a
 * choice.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import ColorSwatches from './color-swatches.vue'

const SWATCHES = [
  { key: '1', label: 'Lavender', hex: '#7986cb' },
  { key: '2', label: 'Sage', hex: '#33b679' },
]

test('a preset colour, another colour or none can be chosen, but not while a choice is being saved', async () => {
  const picked: string[] = []
  const host = shallowReactive({ selectedKey: '', busy: false, customHex: '#112233' })
  showComponent(() =>
    h(ColorSwatches, {
      ...host,
      swatches: SWATCHES,
      showClear: true,
      onSelect: ({ key }) => picked.push(key),
      onClear: () => picked.push('none'),
      onCustom: hex => picked.push(hex),
    }),
  )
  const chosen = page.getByRole('option', { selected: true })
  await expect.element(chosen).toHaveAccessibleName('No color')
  await userEvent.tab()
  // Focus starts on the selected "No color", so two steps to the right reach Sage, key 2.
  await userEvent.keyboard('{ArrowRight}{ArrowRight}{Enter}')
  host.selectedKey = '2'
  await expect.element(chosen).toHaveAccessibleName('Sage')
  await page.getByRole('option', { name: 'No color' }).click()

  const custom = page.getByLabelText('Another color')
  await custom.fill('#abcdef')
  // A value from outside must not replace the colour just entered.
  host.customHex = '#000000'
  await expect.element(custom).toHaveValue('#abcdef')
  host.busy = true
  await expect.element(custom).toBeDisabled()
  // `force` skips the wait for an enabled option, so the click is really tried; `picked` stays at
  // three entries.
  await page.getByRole('option', { name: 'Lavender' }).click({ force: true })
  expect(picked).toEqual(['2', 'none', '#abcdef'])
})
