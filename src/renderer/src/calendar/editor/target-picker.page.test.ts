/*
 * Puts the picker inside a dialog on a browser page and drives it by mouse and keyboard. Each pick
 * is written to `chosen`, which feeds the picker's model value, so every step starts from the
 * result of the one before. `picks` and `closes` gather what leaves the two components and are
 * compared once, after the menu has been opened three times.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import AppDialog from '#renderer/components/app-dialog.vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import TargetPicker from './target-picker.vue'

/**
 * The disabled option stands between the two that can be picked, and Games is in another group, so
 * the way from Main to Games crosses both a disabled entry and a heading.
 */
const GROUPS = [
  {
    key: 'ann',
    heading: 'ann@x.example',
    options: [
      { key: 'main', label: 'Main' },
      { key: 'team', label: 'Team', disabled: true },
    ],
  },
  { key: 'club', heading: 'Club', options: [{ key: 'games', label: 'Games' }] },
]

test('the calendar of a new event can be chosen by keyboard, and Escape closes only the menu', async () => {
  const picks: string[] = []
  const chosen = ref('main')
  const interactive = ref(true)
  const closes: unknown[] = []
  const pick = (key: string) => {
    picks.push(key)
    chosen.value = key
  }
  showComponent(() =>
    h(AppDialog, { title: 'Event', onClose: () => closes.push(1) }, () =>
      h(TargetPicker, {
        modelValue: chosen.value,
        label: 'Main calendar',
        groups: GROUPS,
        interactive: interactive.value,
        'onUpdate:modelValue': pick,
      }),
    ),
  )
  const trigger = page.getByRole('button', { name: 'Calendar' })
  const menu = page.getByRole('menu')
  const option = (name: string) => page.getByRole('menuitemradio', { name })

  await trigger.click()
  await expect.element(option('Main')).toHaveFocus()
  await expect.element(option('Team')).toBeDisabled()
  await userEvent.keyboard('{ArrowDown}{Enter}')
  await expect.element(menu).not.toBeInTheDocument()

  await trigger.click()
  await option('Games').click()
  await trigger.click()
  // An Escape that also reached the dialog would add an entry to `closes`.
  await userEvent.keyboard('{Escape}')
  await expect.element(menu).not.toBeInTheDocument()
  // The second choice was already the selected one.
  expect([picks, closes]).toEqual([['games'], []])

  interactive.value = false
  await expect.element(trigger).not.toBeInTheDocument()
  await expect.element(page.getByText('Main calendar')).toBeVisible()
})
