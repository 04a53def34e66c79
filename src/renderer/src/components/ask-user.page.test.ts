import '#renderer/styles/all.css'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { askUser } from './ask-user.ts'

test('a question waits over the window until it has its answer', async () => {
  const yes = askUser('Leave without saving?')
  await page.getByRole('button', { name: 'OK' }).click()
  expect(await yes).toBe(true)
  const no = askUser('Leave without saving?')
  await expect.element(page.getByRole('alertdialog', { name: 'Leave without saving?' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  expect(await no).toBe(false)
  expect(page.getByRole('alertdialog').elements()).toEqual([])
})
