/*
 * Asks questions through a dialog and checks that the returned promise settles with the user's
 * answer. A test keeps the promise while it works on the dialog, and awaits it only afterwards.
 */
import '#renderer/styles/all.css'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { askUser } from './ask-user.ts'

test('a question stays over the window until it is answered', async () => {
  // Awaiting this at once would block the test, as nobody would press the button.
  const yes = askUser('Leave without saving?')
  await page.getByRole('button', { name: 'OK' }).click()
  expect(await yes).toBe(true)
  const no = askUser('Leave without saving?')
  await expect.element(page.getByRole('alertdialog', { name: 'Leave without saving?' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  expect(await no).toBe(false)
  expect(page.getByRole('alertdialog').elements()).toEqual([])
})

test('an action that cannot be undone has a red button that names it, and the other button has the focus', async () => {
  const answer = askUser('Delete the signature “Work”?', 'Delete')
  await expect.element(page.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  const remove = page.getByRole('button', { name: 'Delete' })
  // The colour is a variable from the stylesheet imported above.
  await expect.element(remove).toHaveStyle({ backgroundColor: 'var(--color-error-fill)' })
  await remove.click()
  expect(await answer).toBe(true)
})

test('a sign-out closes the question and answers no', async () => {
  const { push } = openPageBridge({})
  const answer = askUser('Delete the signature “Work”?')
  await expect.element(page.getByRole('alertdialog')).toBeVisible()
  // Nobody answers here: the sign-out itself must settle the promise, or the caller would wait
  // forever.
  push('auth', 'onLoggedOut', { reason: 'session_invalid' })
  expect(await answer).toBe(false)
  expect(page.getByRole('alertdialog').elements()).toEqual([])
})
