/*
 * Mounts the picker inside a dialog with a scrolling panel and drives it with keyboard and mouse
 * in a real browser page. Choices, the extra action and the closing of the dialog all land as
 * strings in one `heard` array, so a single comparison shows what happened, in which order, and
 * that nothing else did. The focus stays on the button while the list is open, so the active row
 * is read through `aria-activedescendant` and not from the focused element.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, reactive } from 'vue'
import AppDialog from '#renderer/components/app-dialog.vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import SchedulingPicker from './scheduling-picker.vue'
import type { SchedulingPickerOption } from './scheduling-picker-option.ts'

/**
 * The default `modelValue` below is 'meet', which is no option's value. It matches 'auto' through
 * its alias alone.
 */
const OPTIONS: readonly SchedulingPickerOption[] = [
  { value: 'teams', name: 'Teams' },
  { value: 'auto', name: 'Meet', aliases: ['meet'], tags: ['Default'] },
  { value: 'place', name: 'In person', detail: 'At an address', icon: 'pin', dividerBefore: true },
]

/**
 * `shown` is spread inside the render function, so assigning to one of its fields later renders
 * the picker again. A choice is only logged and not written back to `modelValue`, so the same row
 * stays chosen throughout a test.
 */
const showPicker = async (props: Partial<InstanceType<typeof SchedulingPicker>['$props']> = {}) => {
  await page.viewport(500, 400)
  const shown = reactive({ modelValue: 'meet', options: OPTIONS, disabled: false, ...props })
  const heard: string[] = []
  showComponent(() =>
    h(AppDialog, { title: 'Link', onClose: () => heard.push('dialog closed') }, () =>
      h('div', { class: 'panel', style: 'block-size: 160px; overflow: auto' }, [
        h('span', { id: 'where' }, 'Where'),
        h(SchedulingPicker, {
          ...shown,
          labelId: 'where',
          onSelect: value => heard.push(value),
          onAction: () => heard.push('action'),
        }),
        h('button', 'Next'),
        h('div', { style: 'block-size: 400px' }),
      ]),
    ),
  )
  const button = page.getByRole('combobox', { name: 'Where' })
  const focusButton = () => (button.element() as HTMLElement).focus()
  return { shown, heard, button, focusButton }
}

const list = page.getByRole('listbox', { name: 'Where' })
/** What a screen reader says about the active row. */
const activeRow = () => {
  // Without an active row the attribute is missing or empty, and the result is undefined.
  const id = document.querySelector('[role="combobox"]')?.getAttribute('aria-activedescendant')
  return id ? document.getElementById(id)?.textContent?.trim() : undefined
}
const press = async (keys: string) => {
  await userEvent.keyboard(keys)
  return activeRow()
}

test('the picker can be used by keyboard, and the focus stays on its button', async () => {
  const { heard, button, focusButton } = await showPicker({ actionLabel: 'More', actionIcon: 'plus' })
  focusButton()
  await expect.element(button).toHaveTextContent('MeetDefault')
  // The first arrow key opens the list on the chosen row, the second of four, instead of moving
  // past it.
  expect(await press('{ArrowDown}')).toContain('Meet')
  await expect.element(list.getByRole('option', { selected: true })).toHaveTextContent('MeetDefault')
  expect(await press('{ArrowDown}')).toContain('In person')
  expect(await press('{ArrowDown}')).toBe('More')
  // The action is the last row after the three options, and the arrows wrap around at both ends.
  expect(await press('{ArrowDown}')).toBe('Teams')
  expect(await press('{ArrowUp}')).toBe('More')
  expect(await press('{Home}')).toBe('Teams')
  expect(await press('{End}')).toBe('More')
  await expect.element(button).toHaveFocus()
  await press('{Enter}')
  expect(heard).toEqual(['action'])
  await expect.element(list).not.toBeInTheDocument()

  // Space opens the list without an active row, so Enter has nothing to choose and leaves it open.
  // The next arrow key starts at the chosen row.
  await press(' ')
  await expect.element(list).toBeVisible()
  expect(activeRow()).toBeUndefined()
  await press('{Enter}')
  await expect.element(list).toBeVisible()
  expect(await press('{ArrowUp}')).toContain('Meet')
  await press(' ')
  await expect.element(list).not.toBeInTheDocument()
  await expect.element(button).toHaveFocus()
  // The option's own value is reported, not the alias that made it count as chosen.
  expect(heard).toEqual(['action', 'auto'])
})

test('the first Escape closes the list, the next one the dialog, and keys of an input method do neither', async () => {
  const { heard, button, focusButton } = await showPicker()
  focusButton()
  await press('{ArrowDown}')
  // These keys belong to the input method while it composes text. They bubble, so the dialog
  // around the picker receives them too.
  for (const key of ['ArrowDown', 'Enter', 'Escape'])
    button.element().dispatchEvent(new KeyboardEvent('keydown', { key, isComposing: true, bubbles: true }))
  await expect.element(list).toBeVisible()
  expect([activeRow(), heard]).toEqual([expect.stringContaining('Meet'), []])
  await press('{Escape}')
  await expect.element(list).not.toBeInTheDocument()
  expect(heard).toEqual([])
  await press('{Escape}')
  expect(heard).toEqual(['dialog closed'])
})

test('a row can be chosen with the mouse, and the list closes when its button moves', async () => {
  // Row 30 of 40 lies outside the first screenful, so `open` also proves that the list scrolls to
  // the chosen row.
  const long = Array.from({ length: 40 }, (_, index) => ({ value: `${index}`, name: `Row ${index}` }))
  const { shown, heard, button } = await showPicker({ modelValue: '30', options: long })
  const open = async () => {
    await button.click()
    await expect.element(list.getByRole('option', { selected: true })).toBeInViewport()
  }
  await open()
  // The list must end at least 8 pixels above the bottom of the window and be as wide as its
  // button.
  const box = list.element().getBoundingClientRect()
  expect([box.bottom <= innerHeight - 8, box.width]).toEqual([
    true,
    button.element().getBoundingClientRect().width,
  ])
  // The listener has to be added before `scrollTop` changes, or the event could be missed. Waiting
  // for it shows that scrolling the list itself, unlike scrolling the panel, leaves it open for
  // the click.
  const scrolled = new Promise(resolve => list.element().addEventListener('scroll', resolve, { once: true }))
  list.element().scrollTop = 0
  await scrolled
  // Without `exact`, the name would also match Row 20 to Row 29.
  await list.getByRole('option', { name: 'Row 2', exact: true }).click()
  await expect.element(button).toHaveFocus()
  expect(heard).toEqual(['2'])

  // Disabling comes last because it is not undone, and `open` needs a button that works.
  const closings: readonly [string, () => unknown][] = [
    ['scrolling', () => document.querySelector('.panel')?.scrollBy(0, 20)],
    ['another size of the window', () => window.dispatchEvent(new Event('resize'))],
    ['leaving it', () => page.getByRole('button', { name: 'Next' }).click()],
    ['being disabled', () => (shown.disabled = true)],
  ]
  for (const [words, act] of closings) {
    await open()
    await act()
    await expect.element(list, { message: words }).not.toBeInTheDocument()
  }
  expect(heard).toEqual(['2'])
})

test('if the options change while the list is open, no row is active', async () => {
  const { shown, heard, focusButton } = await showPicker()
  focusButton()
  await press('{ArrowDown}')
  // Without Teams, Meet moves from index 1 to 0. A remembered index would now point at In person,
  // and Enter would choose a row the user never went to.
  shown.options = OPTIONS.slice(1)
  await expect.poll(activeRow).toBeUndefined()
  await press('{Enter}')
  await expect.element(list).toBeVisible()
  expect(heard).toEqual([])
  shown.options = []
  await expect.element(list.getByRole('option')).not.toBeInTheDocument()
  await press('{ArrowDown}{End}{Enter}')
  expect(heard).toEqual([])
})
