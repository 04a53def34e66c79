/*
 * Lets a user reply to two messages while every route of the assistant first hangs and then fails.
 * The plans for the routes are made before sign-in, so even the first request meets them. One user
 * has the assistant's check before sending and must get past it with a second button, while the
 * other sends directly. What counts as sent is the mail that the SMTP server has received, not
 * what the screen says.
 */
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import type { Fault } from '#local-backend/http/faults.ts'
import { loadRoutes } from '#local-backend/http/load-routes.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { rawMail } from './support/mail-servers/raw-mail.ts'
import { readMail } from './support/mail-servers/read-mail.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/**
 * This promise never settles, so a request stays held until the plan itself is ended.
 */
const HANGS: Fault = { heldUntil: new Promise(() => {}) }
const FAILS: Fault = { answer: refusal(500, 'failed', 'No') }

/** Opens two messages on an IMAP server, with an assistant that hangs from the first request on. */
const openScreen = async (who: 'sample' | 'own') => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 }, {}, { aiWriteAutoOpenOnReply: true })
  const { faults, users } = screen.app.backend
  const user = users[who]
  if (!user) throw new Error('There is no such user')
  const { address, smtp, otherClient } = await screen.addDovecotAccount(user)
  for (const subject of ['Panel', 'Invoice'])
    await otherClient.append(
      'INBOX',
      rawMail('From: Ben <ben@mail.test>', `To: ${address}`, `Subject: ${subject}`, '', 'Thursday?'),
    )

  const routes = await loadRoutes('ai/')
  // Guards the test itself: if no routes were loaded, nothing would be planned and both tests
  // would run with a working assistant.
  expect(routes.length).toBeGreaterThan(30)
  // Plans the same fault for each route and returns one function per route that ends its plan.
  const plan = (fault: Fault) =>
    routes.map(({ endpoint }) => faults.plan(endpoint, fault, Number.POSITIVE_INFINITY))
  const hangs = plan(HANGS)
  await screen.signIn(user.user.name)
  const controls = composeControls(screen)
  const { page, editor } = controls
  // Without a delay for undoing, a mail leaves as soon as it is sent, and readSent need not sit it
  // out.
  await page().evaluate(() => vedovudBridge.config.setUndoSendDelaySeconds(0))
  await screen.folder('Inbox', address).click()
  const panel = page().getByRole('region', { name: 'Write with the assistant' })
  return {
    ...screen,
    ...controls,
    panel,
    // Ends the hanging plans before it makes the failing ones, so that the two do not compete for
    // the same routes.
    failFromNowOn(): void {
      for (const end of hangs) end()
      plan(FAILS)
    },
    async reply(subject: string): Promise<void> {
      await screen.line(subject).click()
      await screen.body().getByText('Thursday?').waitFor()
      await screen.readingPane().getByRole('button', { name: 'Reply', exact: true }).click()
      await panel.waitFor()
    },
    async ask(prompt: string): Promise<void> {
      await panel.getByRole('textbox').fill(prompt)
      await page().keyboard.press('Enter')
    },
    // The count starts at 1, so readSent(2) reads the mail at index 1. Encoding as latin1 turns
    // each character back into one byte, which keeps the bytes of the mail as they arrived.
    async readSent(count: number): Promise<string> {
      await editor().waitFor({ state: 'detached' })
      const mail = await waitFor('the delivery', () => smtp.mails[count - 1])
      return readMail(Buffer.from(mail.content, 'latin1')).body
    },
  }
}

test("a user with all of the assistant's features can read, write and send while the assistant hangs or fails", async () => {
  const screen = await openScreen('sample')
  const { app, page, panel, editor, button, reply, ask, readSent } = screen
  await reply('Panel')
  await ask('Say yes')
  // Makes sure that the request has reached the backend, so that the user really writes while an
  // answer is outstanding.
  await app.backend.requests.waitFor('POST /api/gmail/draft/proposal')
  // The prompt left the focus in the assistant's panel. One step back leads to the text of the
  // message.
  await page().keyboard.press('Shift+Tab')
  await page().keyboard.type('I will come.')
  await button('Send').click()
  // The check gives up after 25 s.
  await button('Send anyway').click({ timeout: 60_000 })
  expect(await readSent(1)).toContain('I will come.')

  screen.failFromNowOn()
  await reply('Invoice')
  await ask('Say yes')
  await panel.getByRole('alert').waitFor()
  // Clicks near the upper left corner of the greeting, which moves the focus from the panel into
  // the message.
  await editor()
    .getByText('Kind regards')
    .click({ position: { x: 1, y: 5 } })
  await page().keyboard.type('I have paid.')
  await button('Send').click()
  await button('Send anyway').click()
  expect(await readSent(2)).toContain('I have paid.')
})

test('the user of "Your own mail" can read, write and send at once while the assistant hangs or fails', async () => {
  const { page, button, reply, readSent, failFromNowOn } = await openScreen('own')
  // The first reply is sent while the assistant hangs. The failures begin at the end of that pass,
  // so the second reply meets them.
  for (const [index, subject] of ['Panel', 'Invoice'].entries()) {
    await reply(subject)
    await page().keyboard.type('I will come.')
    await button('Send').click()
    expect(await readSent(index + 1)).toContain('I will come.')
    failFromNowOn()
  }
})
