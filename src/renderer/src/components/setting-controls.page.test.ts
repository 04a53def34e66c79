/*
 * Checks in a browser page how a switch, a select list and the row around them behave while their
 * host owns the value. Every test renders through showComponent, with refs or plain arrays in the
 * role of the host, then acts on the controls by role or keyboard and reads the DOM, the focus,
 * computed styles or screenshots. A control may show a new value only after the host has passed it
 * back. The high contrast tests switch on emulated media features first, and these are reset when
 * the test finishes.
 */
import { expect, onTestFinished, test } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import { returnFocusToEnabled } from '#renderer/core/returned-focus.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import SettingRow from './setting-row.vue'
import SettingSelect from './setting-select.vue'
import SettingToggle from './setting-toggle.vue'

/**
 * The value '7' has no entry here, which gives the stored-choice test a value without a selected
 * index. '10' stands at index 1.
 */
const OPTIONS = [
  { value: '5', label: '5 seconds' },
  { value: '10', label: '10 seconds' },
]

test('a switch is labelled by its row, and moves once its host has accepted the change', async () => {
  const title = ref('Send later')
  const isOn = ref(false)
  const changes: boolean[] = []
  // This host records each requested change but keeps modelValue at true, so its switches have to
  // go on showing "on".
  const props = { modelValue: true, 'onUpdate:modelValue': (value: boolean) => changes.push(value) }
  showComponent(() => [
    h(SettingRow, { title: title.value }, () => [
      h(SettingToggle, { modelValue: isOn.value, 'onUpdate:modelValue': value => (isOn.value = value) }),
      h(SettingToggle, { ...props, label: 'Held' }),
      h(SettingToggle, { ...props, label: 'Off limits', disabled: true }),
    ]),
    h(SettingToggle, { modelValue: false, class: 'alone' }),
  ])
  await page.getByRole('switch', { name: 'Send later', checked: false }).click()
  title.value = 'Send now'
  // Matches only when both refs have reached the switch: the new title of the row as its name, and
  // the accepted value as its checked state.
  const renamed = page.getByRole('switch', { name: 'Send now', checked: true })
  await expect.element(renamed).toHaveAttribute('title', 'Send now')
  await expect.element(renamed).not.toHaveAttribute('aria-disabled')

  const forbidden = page.getByRole('switch', { name: 'Off limits' })
  // Without force, the click would wait for the control to become enabled. The focus expected next
  // shows that it is not natively disabled, since such a button could not take the focus.
  await forbidden.click({ force: true })
  await expect.element(forbidden).toHaveFocus()
  await page.getByRole('switch', { name: 'Held' }).click()
  // Both switches write to this array, so the single entry is the request from "Held", and "Off
  // limits" has asked for nothing.
  expect(changes).toEqual([false])
  await expect.element(page.getByRole('switch', { name: 'Held', checked: true })).toBeVisible()
  const alone = document.querySelector('.alone')
  // With neither a row nor an own label the name is undefined, and the attributes have to be
  // absent instead of empty.
  expect([alone?.hasAttribute('aria-label'), alone?.hasAttribute('title')]).toEqual([false, false])
})

test('the focus ring stands clear of a control that is filled with its colour', async () => {
  showComponent(() => [
    h(SettingToggle, { modelValue: true, label: 'On' }),
    h('input', { type: 'checkbox', class: 'checkbox', checked: true }),
  ])
  // The list follows the order of rendering, because each Tab moves the focus on by one control.
  for (const control of [page.getByRole('switch'), page.getByRole('checkbox')]) {
    await userEvent.tab()
    await expect.element(control).toHaveFocus()
    expect(Number.parseFloat(getComputedStyle(control.element()).outlineOffset)).toBeGreaterThan(0)
  }
})

const useHighContrast = async () => {
  // Reduced motion is part of every call, so a call without names drops the high contrast feature
  // but keeps animations reduced.
  const prefer = (...names: readonly string[]) =>
    cdp().send('Emulation.setEmulatedMedia', {
      features: [
        { name: 'prefers-reduced-motion', value: 'reduce' },
        ...names.map(name => ({ name, value: 'active' })),
      ],
    })
  // Registered before the mode is switched on, so that a failing test also resets it for the next
  // one.
  onTestFinished(async () => void (await prefer()))
  await prefer('forced-colors')
}

test('in high contrast mode, on and off look different', async () => {
  await useHighContrast()
  // The margin doubles as the mark by which the query below finds the controls, so both texts have
  // to change together.
  const style = 'display: block; margin: 8px; inline-size: 40px; block-size: 20px'
  showComponent(() =>
    [true, false].flatMap(isOn => [
      h('input', { type: 'checkbox', class: 'checkbox', checked: isOn, style }),
      h('input', { type: 'checkbox', class: 'checkbox', checked: isOn, disabled: true, style }),
      h('input', { type: 'radio', class: 'radio', checked: isOn, style }),
      h(SettingToggle, { modelValue: isOn, label: 'Switch', style }),
      h('button', { type: 'button', 'aria-pressed': isOn, style }),
      h('div', { class: 'menu-item', 'aria-selected': isOn, style }),
      h('button', { type: 'button', role: 'tab', 'aria-selected': isOn, style }),
    ]),
  )
  const controls = [...document.querySelectorAll<HTMLElement>('[style*="margin: 8px"]')]
  const looks: string[] = []
  for (const control of controls) looks.push(await page.screenshot({ element: control, save: false }))
  // The seven controls are rendered for "on" first and then for "off", so the screenshot at index
  // 2 has its counterpart at index 9 of the whole list.
  const [on, off] = [looks.slice(0, 7), looks.slice(7)]
  expect(on.map((look, index) => look === off[index])).toEqual(Array(7).fill(false))

  // Index 12 of 14 is the menu item that is off, whose look without focus is off[5]. A div takes
  // the focus only with a tabindex.
  const item = controls.at(-2) as HTMLElement
  item.tabIndex = -1
  // The browser marks the focus only for people who use the keyboard.
  await userEvent.keyboard('{Shift}')
  item.focus()
  expect(await page.screenshot({ element: item, save: false })).not.toBe(off[5])
})

test('in high contrast mode, events and busy times have borders, and a dot is visible', async () => {
  await useHighContrast()
  showComponent(() => [
    h('button', { type: 'button', class: 'event' }),
    h('button', { type: 'button', class: 'band is-solid' }),
    h('span', { class: 'track' }, [h('span', { class: 'block' })]),
    h('span', { class: 'now-line' }),
    h('span', { class: 'dot', style: '--dot-color: rgb(1 2 3)' }),
  ])
  const marks = [...document.querySelectorAll('.event, .band, .block, .now-line')]
  expect(marks.map(mark => getComputedStyle(mark).outlineStyle)).toEqual(Array(4).fill('solid'))
  const dot = document.querySelector('.dot') ?? document.body
  // Forced colours put a system colour in place of a background, so reading back 1, 2, 3 shows
  // that the dot keeps its own.
  expect(getComputedStyle(dot).backgroundColor).toBe('rgb(1, 2, 3)')
})

test('a pill always shows the stored choice', async () => {
  const stored = ref('7')
  const chosen: string[] = []
  showComponent(() =>
    h(SettingRow, { title: 'Undo', desc: 'How long' }, () => [
      h(SettingSelect, {
        modelValue: stored.value,
        options: OPTIONS,
        class: 'pill',
        'onUpdate:modelValue': value => chosen.push(value),
      }),
      h(SettingSelect, { modelValue: 'Fixed', class: 'fixed' }),
    ]),
  )
  const list = page.getByRole('combobox', { name: 'Undo' })
  const pill = () => document.querySelector('.pill > span')?.textContent
  const selected = () => document.querySelector<HTMLSelectElement>('.pill select')?.selectedIndex
  expect([pill(), selected()]).toEqual(['7', -1])
  await userEvent.selectOptions(list, '10 seconds')
  // The browser selects index 1 by itself on the pick. The host has only recorded the request, so
  // the list has to return to the stored '7', which has no index.
  await expect.poll(selected).toBe(-1)
  expect([chosen, pill()]).toEqual([['10'], '7'])
  stored.value = '10'
  await expect.poll(() => [pill(), selected()]).toEqual(['10 seconds', 1])
  expect(document.querySelector('.fixed select')).toBeNull()
})

test('a list that is disabled while its choice is stored keeps the focus', async () => {
  returnFocusToEnabled()
  const isSaving = ref(false)
  showComponent(() =>
    h(SettingSelect, {
      modelValue: '5',
      options: OPTIONS,
      label: 'Undo',
      disabled: isSaving.value,
      'onUpdate:modelValue': () => (isSaving.value = true),
    }),
  )
  const list = page.getByRole('combobox', { name: 'Undo' })
  list.element().focus()
  await userEvent.selectOptions(list, '10 seconds')
  // The change handler disables the list, and the browser takes the focus away from a disabled
  // element. Only after this state can the return of the focus be observed.
  await expect.poll(() => document.activeElement).toBe(document.body)
  isSaving.value = false
  await expect.element(list).toHaveFocus()
})
