/*
 * Changes preferences in the settings dialog and looks for their effect in the page, after a
 * restart and in a delivered mail. A shared helper opens the mail screen and adds ways to reach
 * the dialog. The first test turns storing off by blocking a file in the user data folder, to see
 * that refused changes are undone. The second uses the offline switch to keep a mail waiting,
 * because the cache may not be cleared in the meantime.
 */
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { simpleParser } from 'mailparser'
import { expect, test } from 'vitest'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

const openScreen = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5 })
  const page = () => screen.app.page()
  // Found by its class, because its name changes with the language.
  const settings = () => page().locator('.settings')
  return {
    ...screen,
    page,
    settings,
    // The name is the visible label of the page, so it has to be in the language that the
    // interface currently has.
    openSettings: async (name: string) => {
      await page().keyboard.press('Control+,')
      await settings().getByRole('button', { name, exact: true }).click()
    },
  }
}

test('each preference shows at once and after a restart; one that cannot be stored stays as it is', async () => {
  const { app, page, settings, openSettings, lines, signIn } = await openScreen()
  await signIn()
  const root = () => page().locator('html')
  const switches = () => settings().getByRole('switch')
  // Reads all switches in one call and in page order, so that the result can be compared as a
  // whole and its indexes fit those used for clicking.
  const states = () => switches().evaluateAll(all => all.map(one => one.getAttribute('aria-checked')))
  const list = (name: string) => settings().getByRole('combobox', { name })
  const button = (name: string) => settings().getByRole('button', { name, exact: true })
  const flip = async (indexes: readonly number[]) => {
    for (const index of indexes) await switches().nth(index).click()
  }

  await openSettings('General')
  // The page of the settings loads only when it first shows.
  await switches().first().waitFor()
  const before = await states()
  // Turns ['true', 'false'] into ['false', 'true']. Flipping every switch makes the check
  // independent of the defaults.
  const flipped = before.map(state => String(state !== 'true'))
  await flip([...before.keys()])
  await expect.poll(states).toEqual(flipped)
  await button('Dark').click()
  await button('Teal').click()
  await list('Undo send').selectOption('10 seconds')
  await list('Dates').selectOption({ index: 3 })
  await expect.poll(() => root().getAttribute('data-accent')).toBe('teal')
  await expect.poll(() => root().getAttribute('data-theme')).toBe('dark')

  // A full restart leaves only what was stored to read from, so the same values afterwards prove
  // that they were written.
  await app.process().quit()
  await app.startAgain()
  await lines().first().waitFor()
  await openSettings('General')
  await expect.poll(states).toEqual(flipped)
  // Read without polling: by the time the dialog is open, the theme must already be applied.
  expect(await root().getAttribute('data-theme')).toBe('dark')
  expect([await list('Undo send').inputValue(), await list('Dates').inputValue()]).toEqual(['10', 'YMD'])

  // Blocks the temporary file through which the settings are written.
  const blocked = join(app.userDataFolder, 'user-config.json.async.tmp')
  // A folder with this name makes opening the file for writing fail, so every later change is
  // refused until the folder is removed.
  mkdirSync(blocked)
  const failure = page().getByRole('alert').filter({ hasText: 'could not be saved' })
  // Each refused change has to raise exactly one alert. It is dismissed and gone before the next
  // change, because a leftover alert would satisfy the next wait although nothing new had
  // happened.
  const isRefused = async (change: () => Promise<unknown>) => {
    await change()
    await failure.first().waitFor()
    expect(await failure.count()).toBe(1)
    await failure.getByRole('button', { name: 'Dismiss' }).click()
    await failure.waitFor({ state: 'detached' })
  }
  // One switch at a time, so each of them has to report its own failure.
  for (const index of before.keys()) await isRefused(() => flip([index]))
  await isRefused(() => button('Light').click())
  await isRefused(() => button('Coral').click())
  await isRefused(() => list('Undo send').selectOption('5 seconds'))
  await isRefused(() => list('Language').selectOption('Deutsch'))
  // The controls must have gone back to the stored values. 5 seconds and Deutsch were chosen but
  // refused, so 10 and en-US remain.
  expect([await states(), await list('Undo send').inputValue(), await list('Language').inputValue()]).toEqual(
    [flipped, '10', 'en-US'],
  )
  expect(await root().evaluate(({ dataset, lang }) => [dataset.theme, dataset.accent, lang])).toEqual([
    'dark',
    'teal',
    'en-US',
  ])

  // With the folder gone, the choice that was refused before succeeds without a restart.
  rmSync(blocked, { recursive: true })
  await list('Language').selectOption('Deutsch')
  // The German label proves that the new language is shown at once.
  await settings().getByRole('button', { name: 'Signaturen', exact: true }).waitFor()
  expect(await list('').first().inputValue()).toBe('de-DE')
})

const SENDER_NAME_ROUTE = 'POST /api/vu-zodar/mailbox/accounts/sender-name'

test('a new sender name is in the next mail, and the cache can be cleared when nothing in it waits to be sent', async () => {
  const screen = await openScreen()
  const { app, page, settings, openSettings, lines, folder } = screen
  const imap = await screen.addDovecotAccount()
  await screen.signIn()
  const { button, editor } = composeControls(screen)
  const nameOf = (address: string) =>
    settings().getByRole('listitem').filter({ hasText: address }).getByRole('textbox')
  const isOffline = () => settings().getByRole('switch', { name: 'Behave as without a network' })
  const close = async () => {
    await page().keyboard.press('Escape')
    await settings().waitFor({ state: 'detached' })
  }

  await openSettings('Accounts')
  const isSaved = Promise.withResolvers<void>()
  // Keeps the first name in the middle of being saved while the second field is filled. The answer
  // then arrives during the typing, and it must not overwrite the half-typed name.
  app.backend.faults.plan(SENDER_NAME_ROUTE, { heldUntil: isSaved.promise })
  // The spaces are part of the test: one in front and two in the middle. The sender in the
  // delivered mail has to be Mara at home, with single spaces.
  await nameOf(imap.address).fill(' Mara  at home')
  const other = nameOf('Gmail')
  await other.fill('Half a na')
  isSaved.resolve()
  await settings().getByText(`Recipients see Mara at home <${imap.address}>`).waitFor()
  await expect.poll(() => nameOf(imap.address).isEnabled()).toBe(true)
  expect(await other.inputValue()).toBe('Half a na')
  // Dragging inside this text selects it and does not move the row.
  await other.dragTo(other, { sourcePosition: { x: 12, y: 14 }, targetPosition: { x: 80, y: 14 } })
  // Typing replaces the selected text. If the drag had moved the row or selected nothing, Half
  // would still be in the field.
  await page().keyboard.type('A')
  expect(await other.inputValue()).not.toContain('Half')
  // Escape gives up the edit and restores the stored name, which is empty here. It must not close
  // the dialog, which the next step uses.
  await page().keyboard.press('Escape')
  expect(await other.inputValue()).toBe('')

  await settings().getByRole('button', { name: 'Internal', exact: true }).click()
  // Offline, the mail cannot leave. It stays in the cache and gives clearing a reason to be
  // refused.
  await isOffline().click()
  await close()
  await folder('Inbox', imap.address).click()
  await button('New mail').click()
  await page().getByRole('combobox', { name: 'To', exact: true }).fill('ada@post.example')
  await editor().focus()
  await page().keyboard.type('Hello')
  await button('Send').click()
  await button('Send anyway').click()
  await editor().waitFor({ state: 'detached' })

  // Clearing needs a confirmation in a dialog of its own, outside the settings.
  const clear = async () => {
    await settings().getByRole('button', { name: 'Clear', exact: true }).click()
    await page().getByRole('alertdialog').getByRole('button', { name: 'OK' }).click()
  }
  await openSettings('General')
  // The first attempt has to fail, because it would destroy the mail that still waits to be sent.
  await clear()
  await settings().getByRole('alert').getByText('could not be cleared').waitFor()
  await settings().getByRole('button', { name: 'Internal', exact: true }).click()
  await isOffline().click()
  // Gives undefined until the mail server has received something. Sending resumes by itself after
  // the switch, which may take a while, hence the limit of a minute.
  const mail = await waitFor('the delivery', () => imap.smtp.mails[0], 60_000)
  expect((await simpleParser(mail.content)).from?.value).toEqual([
    { name: 'Mara at home', address: imap.address },
  ])

  await close()
  await folder('Inbox').click()
  await openSettings('General')
  await clear()
  // Waits until the button can be used again, so the alert is read after the clearing has ended.
  // The alert element stays in the page and is empty when there is nothing to report.
  await settings().getByRole('button', { name: 'Clear', exact: true, disabled: false }).waitFor()
  expect(await settings().getByRole('alert').innerText()).toBe('')
  await close()
  // The list has to fill again after the cache was emptied, so clearing removes nothing for good.
  await expect.poll(() => lines().count()).toBeGreaterThan(5)
})
