// Ordinary work without a mouse: Tab and the arrow keys continue where the user was.

import { expect, test } from 'vitest'
import { createMailScreen } from './support/app/mail-screen.ts'

test('the focus follows the open message, and can move to the undo button or the assistant and back', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { app, gmail, lines, readingPane } = screen
  for (const { id } of gmail.messages) gmail.remove(id)
  // Each message has its own time, because those of the same moment come in any order.
  const now = Date.now()
  for (const [index, subject] of ['Ash', 'Beech', 'Cedar', 'Elm', 'Fir'].entries())
    gmail.deliver({ subject, date: now - index * 1000 })
  await screen.signIn()
  await screen.line('Fir').waitFor()
  await screen.stretchTimers()
  const page = app.page()
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  const focused = () => page.locator(':focus')
  const isFocused = (name: string) => expect.poll(() => focused().getAttribute('aria-label')).toBe(name)
  const isOn = (subject: string) => expect.poll(() => focused().innerText()).toContain(subject)
  const isOpen = (name: string) => readingPane().getByRole('heading', { name, exact: true }).waitFor()

  await lines().first().focus()
  await press('j', 'j', 'j')
  await isOn('Cedar')
  await press('ArrowDown', 'ArrowDown')
  await isOn('Fir')
  await press('s')
  await screen.line('Fir').getByRole('img', { name: 'Starred' }).waitFor()
  await isOpen('Cedar')
  await press('Shift+K')
  await page.getByRole('region', { name: '2 messages selected' }).waitFor()
  expect(await screen.line('Fir').getAttribute('aria-selected')).toBe('true')
  await press('Escape')
  await isOpen('Cedar')
  await press('ArrowUp', 'ArrowUp')
  await isOn('Cedar')
  await press('e')
  await isOpen('Elm')
  await isOn('Elm')
  await page.getByRole('button', { name: 'Undo' }).waitFor()
  await press('F6')
  await isOn('Undo')
  await press('Enter')
  await screen.line('Cedar').waitFor()
  await isOn('Elm')

  const opener = page.getByRole('button', { name: 'Assistant', exact: true })
  await opener.focus()
  await press('Enter')
  await isFocused('Message to the agent')
  await page.getByRole('button', { name: 'Close the assistant' }).focus()
  await press('Enter')
  await isOn('Assistant')

  // The folders handle the arrow keys, and the list those that they don't use.
  await screen.folder('Inbox').focus()
  await press('ArrowDown')
  await expect.poll(() => focused().innerText()).not.toContain('Inbox')
  await isOpen('Elm')
  // The search fills the list and closes the message, with the button that had the focus.
  await readingPane().getByRole('button', { name: 'Reply', exact: true }).focus()
  await press('/')
  await isFocused('Search mail and people')
  await page.keyboard.type('Ash')
  await press('Enter')
  await isOn('Ash')
})
