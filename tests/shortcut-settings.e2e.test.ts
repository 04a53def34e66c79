/*
 * New keys for the command 'Reply' are recorded, saved over those of another command and used
 * after a restart. The key presses are sent as raw protocol events, so that a test on one keyboard
 * can play several layouts. While recording, they may change the recorder's display and nothing
 * else.
 */
import { expect, test } from 'vitest'
import { startMailScreen } from './support/app/mail-screen.ts'

/**
 * The bit for Ctrl in the `modifiers` field of the protocol's key events.
 */
const CTRL = 2

/** Key presses of three keyboard layouts. In a browser the last two would close and reload the window. */
const PRESSES = [
  { name: 'US', key: 'n', code: 'KeyN', modifiers: CTRL, shown: 'CtrlN' },
  { name: 'Russian', key: 'т', code: 'KeyN', modifiers: CTRL, shown: 'CtrlN' },
  { name: 'German', key: 'z', code: 'KeyY', modifiers: CTRL, shown: 'CtrlZ' },
  { name: 'German', key: '+', code: 'BracketRight', modifiers: 0, shown: 'CtrlZ' },
  { name: 'US', key: 'Tab', code: 'Tab', modifiers: 0, shown: 'Tab' },
  { name: 'US', key: 'Enter', code: 'Enter', modifiers: 0, shown: '↵' },
  { name: 'Russian', key: 'ц', code: 'KeyW', modifiers: CTRL, shown: 'CtrlW' },
  { name: 'US', key: 'F5', code: 'F5', modifiers: 0, shown: 'f5' },
]

test('keys do nothing else while they are being recorded, and run their command also after a restart', async () => {
  const { app, lines, readingPane } = await startMailScreen({ messagesPerMailbox: 5 })
  const page = () => app.page()
  const button = (name: string) => page().getByRole('button', { name, exact: true })
  const recorder = () => page().getByRole('dialog', { name: 'New keys for “Reply”' })
  const composer = (title: string) => page().getByRole('region', { name: title, exact: true })

  await page().keyboard.press('Control+,')
  await button('Shortcuts').click()
  await button('Change keys: Reply').click()
  const protocol = await page().context().newCDPSession(page())
  // `name` and `shown` are for the test; the rest is passed on as the event. It can pair a key
  // with a code freely, such as 'т' with KeyN.
  for (const { name, shown, ...press } of PRESSES) {
    await protocol.send('Input.dispatchKeyEvent', { type: 'keyDown', ...press })
    await protocol.send('Input.dispatchKeyEvent', { type: 'keyUp', ...press })
    // A Cyrillic letter is shown by its place on the keyboard, 'т' on KeyN as N, while the German
    // 'z' on KeyY stays Z. The '+' is not taken: the display keeps CtrlZ from the row before.
    await expect.poll(() => recorder().getByRole('status').textContent(), { message: name }).toBe(shown)
  }
  // 'f' belongs to 'Forward', so saving asks first. After OK that command has no keys left.
  await page().keyboard.press('f')
  await button('Save').click()
  await page().getByRole('alertdialog').getByRole('button', { name: 'OK' }).click()
  await recorder().waitFor({ state: 'detached' })
  await page().getByRole('listitem').filter({ hasText: 'Forward' }).getByText('No keys').waitFor()
  // Ctrl+N was among the recorded presses and must not have opened a composer.
  expect(await composer('New mail').count()).toBe(0)

  await app.process().quit()
  await app.startAgain()
  await lines().first().click()
  // The message has to be open before the key is pressed, as the command replies to it.
  await readingPane().getByRole('heading').first().waitFor()
  await page().keyboard.press('f')
  await composer('Reply').waitFor()
  expect(await composer('Forward').count()).toBe(0)
})
