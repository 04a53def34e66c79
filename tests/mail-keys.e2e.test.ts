/*
 * Presses keys in the mail screen of a running application, and checks the effect in the window
 * and on the sample mail server. The tests share openInbox, which fills the Gmail inbox with known
 * subjects, signs in and returns the screen with helpers. Ordinary keys go through the page's
 * keyboard; keys of other layouts go through the DevTools protocol, which can pair a character
 * with any key position. A key press returns before the application has reacted, so the steps wait
 * for a visible result or poll the server before they rely on it.
 */
import { expect, test } from 'vitest'
import { unsubscribeUrl } from '#local-backend/sample/message-body.ts'
import type { SampleMessage } from '#local-backend/sample/records.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/**
 * Bits of the modifier mask that Input.dispatchKeyEvent takes.
 */
const CTRL = 2
const SHIFT = 8

/**
 * Opens the Gmail inbox with one message for each subject, newest first. "Re: …" answers another. No control has the
 * focus.
 */
const openInbox = async (subjects: readonly string[], settings = {}) => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 }, {}, settings)
  const { app, gmail } = screen
  for (const { id } of gmail.messages) gmail.remove(id)
  const now = Date.now()
  const sent = new Map<string, SampleMessage>()
  // Delivers the last subject first, because an answer needs the message it answers. With 'Re:
  // Fir' before 'Fir', Fir goes out first, a minute older, and is then found as the previous one.
  // A subject without "Re: " looks for itself and finds nothing, so subjects must not repeat: the
  // second would become an answer to the first.
  for (const [index, subject] of [...subjects.entries()].reverse()) {
    const previous = sent.get(subject.replace('Re: ', ''))
    const message = { subject, date: now - index * 60_000, isBulk: subject === 'Offer' }
    sent.set(subject, gmail.deliver(previous ? { ...message, previous } : message))
  }
  await screen.signIn()
  await screen.folder('Inbox', gmail.owner.address).click()
  await screen.line(subjects.at(-1) ?? '').waitFor()
  const page = app.page()
  await page.evaluate('document.activeElement.blur()')
  const protocol = await page.context().newCDPSession(page)

  return {
    ...screen,
    page,
    sent,
    // Waits for each press to be sent, but not for what the application does with it.
    press: async (...keys: readonly string[]) => {
      for (const key of keys) await page.keyboard.press(key)
    },
    /** Presses keys without a pause, because a sequence must not take longer than a second. */
    pressSequence: (...keys: readonly string[]) => Promise.all(keys.map(key => page.keyboard.press(key))),
    /** Presses a key as a keyboard with another layout sends it. */
    async pressOn(key: string, code: string, modifiers = 0): Promise<void> {
      const press = { key, code, modifiers }
      // A press with Ctrl types nothing, so it carries no text. With Shift alone, 8 & 2 is 0 and
      // the character is sent along.
      const text = modifiers & CTRL ? {} : { text: key }
      await protocol.send('Input.dispatchKeyEvent', { type: 'keyDown', ...press, ...text })
      await protocol.send('Input.dispatchKeyEvent', { type: 'keyUp', ...press })
    },
    // The exact name keeps 'Fir' from being found in 'Re: Fir'.
    isOpen: (subject: string) =>
      screen.readingPane().getByRole('heading', { name: subject, exact: true }).waitFor(),
    // Looks the message up again at each call, so a poll sees its present folders and flags, not
    // those at delivery.
    onServer: (subject: string) => gmail.find(sent.get(subject)?.id ?? ''),
    region: (name: string) => page.getByRole('region', { name, exact: true }),
    dialog: (name: string) => page.getByRole('dialog', { name }),
  }
}

test('keys move through the list and the folders, and archive or delete the open message', async () => {
  // Six messages, but five rows: 'Re: Fir' and 'Fir' form one conversation.
  const screen = await openInbox(['Ash', 'Beech', 'Cedar', 'Elm', 'Re: Fir', 'Fir'])
  const { gmail, press, pressSequence, isOpen, onServer, listTitle, lines } = screen
  // Returns a poll, not a value. The folder ids are joined to one string, so toBe asks for exactly
  // one folder, and not.toContain for the absence of one.
  const foldersOf = (subject: string) => expect.poll(() => onServer(subject)?.folderIds.join())

  // One continuous walk: each row gives a key and the message that is open after it, starting from
  // where the row before ended. From 'Re: Fir', n goes to the other message of the same
  // conversation, and p goes back.
  const moves = [
    ['j', 'Ash'],
    ['j', 'Beech'],
    ['ArrowDown', 'Cedar'],
    ['ArrowUp', 'Beech'],
    ['Space', 'Cedar'],
    ['Shift+Space', 'Beech'],
    ['k', 'Ash'],
    ['End', 'Re: Fir'],
    ['n', 'Fir'],
    ['p', 'Re: Fir'],
    ['Home', 'Ash'],
  ] as const
  for (const [key, subject] of moves) {
    await press(key)
    await isOpen(subject)
  }

  await press('End')
  await isOpen('Re: Fir')
  // The messages of the conversation are listed below its row.
  await expect.poll(() => lines().count()).toBeGreaterThan(5)
  const opened = await lines().count()
  // ArrowLeft folds the conversation, which leaves the five rows, ArrowRight unfolds it, and o
  // folds it again.
  for (const [key, count] of [
    ['ArrowLeft', 5],
    ['ArrowRight', opened],
    ['o', 5],
  ] as const) {
    await press(key)
    await expect.poll(() => lines().count(), { message: key }).toBe(count)
  }
  // The conversation is folded now, so the last line is its own row. This tries ArrowRight with
  // the focus on a row.
  await lines().last().focus()
  await press('ArrowRight')
  await expect.poll(() => lines().count()).toBe(opened)

  await press('Home')
  await isOpen('Ash')
  await press('s')
  await expect.poll(() => onServer('Ash')?.starred).toBe(true)
  // Opening the message has marked it as read, so the u below has something to undo.
  await expect.poll(() => onServer('Ash')?.unread).toBe(false)
  await press('u')
  await expect.poll(() => onServer('Ash')?.unread).toBe(true)

  // Each of these three keys removes the open message and brings up the next one. Waiting for that
  // one keeps the following key from hitting the wrong message: e takes Ash, # takes Beech and !
  // takes Cedar.
  await press('e')
  await isOpen('Beech')
  await press('#')
  await isOpen('Cedar')
  await press('!')
  await isOpen('Elm')
  await foldersOf('Ash').not.toContain(gmail.folderId('inbox'))
  await foldersOf('Beech').toBe(gmail.folderId('trash'))
  await foldersOf('Cedar').toBe(gmail.folderId('spam'))

  const folders = { s: 'Sent', a: 'Archive', t: 'Trash', p: 'Spam', i: 'Inbox' }
  for (const [key, name] of Object.entries(folders)) {
    await pressSequence('g', key)
    await expect.poll(() => listTitle().textContent()).toBe(name)
  }
})

test('keys reply, print, select and send, and each Escape closes one layer', async () => {
  const screen = await openInbox(['Offer', 'Ash', 'Beech'])
  const { app, browser, page, sent, press, isOpen, onServer, gmail, region, dialog } = screen
  const composers = { r: 'Reply', a: 'Reply to all', f: 'Forward', 'Control+n': 'New mail' }
  for (const [key, title] of Object.entries(composers)) {
    // Presses the keys before the answered message has loaded.
    await press('j', key)
    await region(title).waitFor()
    await press('Escape')
    await region(title).waitFor({ state: 'detached' })
  }

  // The loop has moved down the list. Offer is the first message and the only bulk one, which the
  // unsubscribe key below is tried on.
  await press('Home')
  await isOpen('Offer')
  for (const [key, name] of [
    ['Control+p', 'Print preview'],
    ['/', 'Search'],
    ['?', 'Keyboard shortcuts'],
  ] as const) {
    await press(key)
    await dialog(name).waitFor()
    await press('Escape')
    await dialog(name).waitFor({ state: 'detached' })
    // Escape must have closed the dialog alone and left the message open.
    await isOpen('Offer')
  }
  const snoozeMenu = page.getByRole('menu', { name: 'Snooze until' })
  await press('h')
  await snoozeMenu.waitFor()
  await snoozeMenu.getByRole('menuitem', { name: 'Pick date and time' }).click()
  await dialog('Snooze until').waitFor()
  // The single Escape has to close the dialog, although Control+n was pressed before it.
  await press('Control+n', 'Escape')
  await dialog('Snooze until').waitFor({ state: 'detached' })
  await isOpen('Offer')

  await press('Control+u')
  expect(await browser.nextPage()).toBe(unsubscribeUrl(sent.get('Offer') as SampleMessage))
  await press('Shift+O')
  await expect.poll(() => app.process().windows().length).toBe(2)
  // Shift+O has opened a second window, so the first one is brought back before more keys go to
  // it.
  await page.bringToFront()

  // x selects the open message and each Shift+J adds the next, which makes three; Shift+K takes
  // one back.
  await press('x', 'Shift+J', 'Shift+J')
  await region('3 messages selected').waitFor()
  await press('Shift+K')
  await region('2 messages selected').waitFor()
  await press('Control+a')
  await region('3 messages selected').waitFor()
  // Everything is selected already. Control+a must keep it so, and x then takes one message out,
  // which leaves 2. Had Control+a cleared the selection, x would give 1.
  await press('Control+a', 'x')
  await region('2 messages selected').waitFor()
  await page.getByRole('button', { name: 'Cancel', exact: true }).click()

  // Leaves a reply to Ash ready to be sent. The exact text in the editor shows that no early
  // letter was lost or taken for a shortcut.
  const write = async () => {
    await screen.line('Ash').click()
    await isOpen('Ash')
    await press('r')
    // Types before the composer has opened.
    await page.keyboard.type('Gladly.')
    await page
      .getByRole('textbox', { name: 'Message', exact: true })
      .getByText('Gladly.', { exact: true })
      .waitFor()
    await waitFor('a message to send', () =>
      page.getByRole('button', { name: 'Send', exact: true }).isEnabled(),
    )
  }
  // The 30 seconds leave z the time to take the message back. The second round sets 0, so that
  // sending is not held up.
  await page.evaluate(() => vedovudBridge.config.setUndoSendDelaySeconds(30))
  await write()
  await press('Control+Enter')
  await region('Reply').waitFor({ state: 'detached' })
  await press('z')
  await page.getByText('The message is in Drafts').waitFor()
  await page.evaluate(() => vedovudBridge.config.setUndoSendDelaySeconds(0))
  await write()
  await press('Control+Shift+Enter')
  await expect.poll(() => onServer('Ash')?.folderIds.join()).not.toContain(gmail.folderId('inbox'))
})

test('the key that sends and archives also works while the assistant is open in a reply', async () => {
  const screen = await openInbox(['Ash', 'Beech'], { aiWriteAutoOpenOnReply: true })
  const { page, press, isOpen, onServer, gmail, region } = screen
  await screen.line('Ash').click()
  await isOpen('Ash')
  await press('r')
  // Waits for the assistant before typing, or the keys could be through before it opens and the
  // test would not cover it.
  await region('Write with the assistant').waitFor()
  await page.keyboard.type('Gladly.')
  await waitFor('a message to send', () =>
    page.getByRole('button', { name: 'Send', exact: true }).isEnabled(),
  )
  await press('Control+Shift+Enter')
  await expect.poll(() => onServer('Ash')?.folderIds.join()).not.toContain(gmail.folderId('inbox'))
})

test('with a non-Latin keyboard the position of a key counts, and shortcuts work only where they should', async () => {
  const screen = await openInbox(['Ash', 'Beech', 'Cedar', 'Elm'])
  const { page, press, pressOn, isOpen, onServer, gmail, listTitle, region, dialog } = screen
  const inbox = gmail.folderId('inbox')

  // This is the Cyrillic letter, not a Latin o. It sits where a Latin keyboard has j, so it has to
  // open the first message.
  await pressOn('о', 'KeyJ')
  await isOpen('Ash')
  await pressOn('ק', 'KeyE')
  await isOpen('Beech')
  await expect.poll(() => onServer('Ash')?.folderIds.join()).not.toContain(inbox)
  // With Shift the same position extends the selection from Beech to Cedar, hence 2.
  await pressOn('О', 'KeyJ', SHIFT)
  await region('2 messages selected').waitFor()
  await page.getByRole('button', { name: 'Cancel', exact: true }).click()
  await pressOn('т', 'KeyN', CTRL)
  await region('New mail').waitFor()
  const editor = page.getByRole('textbox', { name: 'Message', exact: true })
  await editor.click()
  await press('Control+Home')
  await pressOn('נ', 'KeyB', CTRL)
  // Outside the editor these characters would move, delete and archive; here they must arrive as
  // bold text.
  await page.keyboard.type('j#e')
  await editor.locator(':is(b, strong, [style*="bold"])').filter({ hasText: 'j#e' }).waitFor()
  await press('Escape')

  await press('Home')
  await isOpen('Beech')
  await press('?')
  await dialog('Keyboard shortcuts').waitFor()
  // Must not reach the list behind the dialog. The checks at the end would find Beech deleted or
  // archived.
  await press('#', 'e')
  await press('Escape')
  // Shift+3 gives # on a US keyboard, but § was typed here. Going by position would delete the
  // message.
  await pressOn('§', 'Digit3', SHIFT)
  await screen.body().waitFor()
  // AltGr+E types € on some keyboards and must not archive. The event is made by hand inside the
  // message's own document.
  await page.evaluate(
    `document.querySelector('.body-frame').contentDocument.body.dispatchEvent(
      new KeyboardEvent('keydown', { key: '€', code: 'KeyE', modifierAltGraph: true, bubbles: true }))`,
  )
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  // In the calendar, these must neither touch the open message nor switch to Sent.
  await press('#', 'e', 'g', 's')
  await page.getByRole('button', { name: 'Mail', exact: true }).click()
  await isOpen('Beech')
  expect(await listTitle().textContent()).toBe('Inbox')
  expect(onServer('Beech')?.folderIds).toEqual([inbox])

  // The presses are sent without a pause, as in pressSequence. The first pair stands for g and i
  // in Hebrew, the second for g and s in Russian; only the second changes the folder.
  await Promise.all([pressOn('ע', 'KeyG'), pressOn('ן', 'KeyI')])
  await Promise.all([pressOn('п', 'KeyG'), pressOn('ы', 'KeyS')])
  await expect.poll(() => listTitle().textContent()).toBe('Sent')
})
