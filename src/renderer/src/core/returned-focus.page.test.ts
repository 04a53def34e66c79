/*
 * Checks in a real page that a field gets the focus back after its form was disabled for saving,
 * and that it does not once the user has turned elsewhere. `showForm` mounts the form and returns
 * the steps: `save` focuses the field and disables it, `finish` enables it again.
 */
import { beforeAll, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, reactive } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import { returnFocusToEnabled } from './returned-focus.ts'

beforeAll(returnFocusToEnabled)

const showForm = () => {
  const form = reactive({ isSaving: false })
  showComponent(() => [
    h('fieldset', { disabled: form.isSaving }, [h('input', { 'aria-label': 'Name' })]),
    h('button', 'Close'),
    h('p', 'Some words'),
    h('p', { onMousedown: (event: Event) => event.preventDefault() }, 'An option'),
  ])
  const field = page.getByLabelText('Name')
  return {
    field,
    async save(choose = async () => {}) {
      await field.click()
      await choose()
      form.isSaving = true
      // Waits until the browser has really taken the focus away, since there would be nothing to
      // return before that.
      await expect.poll(() => document.activeElement).toBe(document.body)
    },
    finish() {
      form.isSaving = false
    },
  }
}

test('a field has the focus again once its form has been saved', async () => {
  const { field, save, finish } = showForm()
  await save()
  finish()
  await expect.element(field).toHaveFocus()
})

test('a control has the focus again once the choice from its list has been saved', async () => {
  const { field, save, finish } = showForm()
  // The option prevents the default of `mousedown`, so the field keeps the focus and is not
  // forgotten.
  await save(() => page.getByText('An option').click())
  finish()
  await expect.element(field).toHaveFocus()
})

// A paragraph takes no focus, so the third case fires no `focusin` and rests on `mousedown` alone.
test.each([
  ['presses another button', () => page.getByText('Close').click(), 'BUTTON'],
  ['goes on with Tab', () => userEvent.tab(), 'BUTTON'],
  ['clicks beside it', () => page.getByText('Some words').click(), 'BODY'],
])('the focus stays where it is when the user %s meanwhile', async (_, turnAway, place) => {
  const { field, save, finish } = showForm()
  await save()
  await turnAway()
  finish()
  await expect.element(field).toBeEnabled()
  // By the next frame the page's observers have run.
  await new Promise(requestAnimationFrame)
  expect(document.activeElement?.tagName).toBe(place)
})
