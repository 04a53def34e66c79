/*
 * Chooses a model and resets it by keyboard alone, and checks the stored value and the focus after
 * each step. The menu switches between a button and a list, and the focus has to follow, or the
 * next key would be lost.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import ModelMenu from './model-menu.vue'

test('a model can be chosen and reset with the keyboard, and the choice is stored', async () => {
  openPageBridge({
    userCenter: { getInfo: () => ({ isDogfood: true }) as never },
    config: { getDogfoodPrefs: () => ({}) },
  })
  showComponent(ModelMenu)
  // The choice outlives the component, so it is cleared for later tests.
  onTestFinished(() => localStorage.clear())
  const list = page.getByRole('listbox', { name: 'Model' })
  const chosen = () => list.element().querySelector('[aria-selected="true"]')?.getAttribute('data-value')
  const button = page.getByRole('button', { name: 'Use dogfood default' })
  await expect.element(button).toBeVisible()
  button.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(list).toHaveFocus()
  expect(chosen()).toBe('auto')

  await userEvent.keyboard('{Home}{Enter}')
  const other = page.getByRole('button', { name: 'GPT-5.6 Luna' })
  await expect.element(other).toHaveFocus()
  expect(localStorage.getItem('vedovud.agentModel')).toBe('gpt-5.6-luna')
  await userEvent.keyboard('{Enter}')
  await expect.poll(chosen).toBe('gpt-5.6-luna')
  await expect.element(list).toHaveFocus()
  // Typing the start of a label moves to that option. Choosing the default removes the stored
  // value instead of storing "auto".
  await userEvent.keyboard('Use{Enter}')
  await expect.element(button).toHaveFocus()
  expect(localStorage.getItem('vedovud.agentModel')).toBeNull()
})
