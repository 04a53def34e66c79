/*
 * Checks what a reply sends to the check route, by reading the body of the request at the local
 * backend. A mail in Outlook's form goes into an IMAP mailbox, a reply to it is written and
 * checked, and then a newer mail of the same conversation arrives. The helper check clicks the
 * button, picks up the request that this click caused and closes the result, so that it can run
 * repeatedly on the same composer.
 */
import { expect, test } from 'vitest'
import type { SendCheckInput } from '#shared/send-check/draft.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { rawMail } from './support/mail-servers/raw-mail.ts'
import { waitFor } from './support/wait-for.ts'

const REVIEW = 'POST /api/vu-zodar/send-check'

test('a check gets the reply apart from its quotes, and messages that have arrived since', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { app, folder, line } = screen
  const { page, button, editor } = composeControls(screen)
  const imap = await screen.addDovecotAccount()
  const people = ['From: Ben <ben@mail.test>', `To: ${imap.address}`]
  // The answer 'Mine' stands before the rule, and the quoted mail with 'Theirs' after it. The
  // original's body must therefore be 'Mine' alone, while the quoted body of the reply holds both.
  const asOutlookWrites = `<div><div>Mine</div><div id="appendonsend"></div></div><hr>
    <div id="divRplyFwdMsg"><b>From:</b> Mara</div><div>Theirs</div>`
  const first = ['Subject: Panel', 'Message-ID: <panel@mail.test>', 'Content-Type: text/html']
  await imap.otherClient.append('INBOX', rawMail(...people, ...first, '', asOutlookWrites))
  await screen.signIn()
  await folder('Inbox', imap.address).click()
  await line('Panel').click()
  await screen.readingPane().getByRole('button', { name: 'Reply', exact: true }).click()
  // Waits for the signature, so that 'Fine' is typed above a text that is complete.
  await waitFor('the signature', async () => (await editor().textContent())?.includes('Kind regards'))
  await editor().press('Control+Home')
  await page().keyboard.type('Fine')

  const check = async (ending: string | RegExp): Promise<SendCheckInput> => {
    // Counts earlier requests first, so that an old body is not taken for the new one: the first
    // check waits for request 1, the second for request 2.
    const count = app.backend.requests.to(REVIEW).length
    await button('Check').click()
    const { body } = await app.backend.requests.waitFor(REVIEW, count + 1)
    await page().getByText(ending).waitFor()
    await page().keyboard.press('Escape')
    return JSON.parse(body.toString())
  }
  const { quotedBody, ...checked } = await check('Nothing found. The message can go.')
  expect(checked).toMatchObject({
    body: 'Fine',
    mode: 'reply',
    original: { body: 'Mine' },
    threadUpdate: null,
  })
  expect(quotedBody.split('\n')).toEqual(expect.arrayContaining(['Mine', 'Theirs']))

  // Dated a minute ahead, because servers count whole seconds, and the reply may have been started in this one.
  const date = new Date(Date.now() + 60_000).toUTCString()
  // Both headers name the Message-ID of the first mail, which ties the second to its conversation.
  const threading = ['In-Reply-To: <panel@mail.test>', 'References: <panel@mail.test>']
  const second = ['Subject: Re: Panel', `Date: ${date}`, ...threading]
  await imap.otherClient.append('INBOX', rawMail(...people, ...second, '', 'On second thought'))
  await screen.listColumn().getByRole('button', { name: 'Check for new mail' }).click()
  // Waits for the text of the update, which arrives after its headers. Otherwise the check could report a changed
  // message.
  const readUpdate = async () => {
    const { threadUpdate } = await check(/Nothing found|The message has changed/)
    // Blank or missing text becomes null, which makes waitFor run another check until the text has
    // arrived.
    return threadUpdate?.body.trim() || null
  }
  expect(await waitFor('the newer message', readUpdate, 60_000)).toBe('On second thought')
})
