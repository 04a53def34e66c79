/*
 * Checks what becomes of a message when its composer goes away: written text stays in one draft to
 * the last letter, an untouched composer leaves nothing, and a discarded message disappears after
 * a question. The tests leave in many ways, among them another message, a folder, a sign-out and
 * quitting the program. Afterwards they look for drafts in the window, in the backend's store or
 * in both. Text is often typed right before leaving, when no save can be relied on yet.
 */
import { expect, test } from 'vitest'
import { isDraft } from '#local-backend/mail/sending/drafts.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { rawMail } from './support/mail-servers/raw-mail.ts'
import { SAVE_ROUTE } from './support/queue/open-composer.ts'
import { waitFor } from './support/wait-for.ts'

/**
 * Exists in the application's page and not in the test's process, so it can be used only inside
 * functions given to evaluate.
 */
declare const vedovudBridge: VedovudBridge

/**
 * page is a function because a restart of the application brings a new page, and the other helpers
 * ask it again at each call.
 */
const openScreen = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const page = () => screen.app.page()
  return {
    ...screen,
    page,
    editor: () => page().getByRole('textbox', { name: 'Message', exact: true }),
    closeComposer: () => page().getByRole('button', { name: 'Save draft and close' }).click(),
    newMail: () => page().getByRole('button', { name: 'New mail', exact: true }).click(),
  }
}

test('whatever replaces a composer, its draft keeps the text to the last letter', async () => {
  const { gmail, line, folder, app, signIn, page, editor, closeComposer, newMail } = await openScreen()
  for (const subject of ['First plan', 'Second plan']) gmail.deliver({ subject })
  gmail.deliver({ subject: 'Old draft', folderIds: [gmail.folderId('drafts')], from: gmail.owner })
  await signIn()
  const { faults, requests } = app.backend
  const open = (name: string) => folder(name, gmail.owner.address).click()

  // Each key also becomes part of a draft's subject, so every way out has a draft of its own that
  // can be found and counted later.
  const waysOut = {
    message: () => line('First plan').click(),
    close: closeComposer,
    folder: () => open('Sent'),
    async selection(): Promise<void> {
      await page().getByRole('checkbox', { name: 'Select all' }).press('Space')
      await page().getByText('messages selected').waitFor()
      // The next message replaces the selection.
      await newMail()
      await closeComposer()
    },
    draft: () => line('Old draft').click(),
  }
  for (const [way, leave] of Object.entries(waysOut)) {
    // The old draft is listed only in the drafts folder, so the way that opens it has to begin
    // there.
    await open(way === 'draft' ? 'Drafts' : 'Inbox')
    await newMail()
    await page().getByRole('textbox', { name: 'Subject' }).fill(`Left by ${way}`)
    await editor().focus()
    // Slows the save down, so that the second word is typed while the first upload is still under
    // way. Leaving must then save once more; waiting for the running upload alone would lose that
    // word.
    faults.plan(SAVE_ROUTE, { delayMs: 2000 })
    await page().keyboard.type('one')
    // The requests of earlier rounds stay in the list, so the subject has to tell this round's
    // upload from theirs.
    const isUploading = () =>
      requests.to(SAVE_ROUTE).some(({ body }) => body.toString().includes(`Left by ${way}`))
    await waitFor('the first upload', isUploading)
    await page().keyboard.type(' two')
    await leave()

    await open('Drafts')
    await line(`Left by ${way}`).click()
    await expect.poll(() => editor().textContent(), { message: way }).toContain('one two')
    // Two uploads in quick succession must update one draft. If the second had made a new one,
    // this would be 2.
    expect(await line(`Left by ${way}`).count(), way).toBe(1)
    await closeComposer()
  }

  // Turns the stored drafts into lines such as "Left by close: true", where true means that both
  // words arrived. A missing, doubled or shortened draft changes the list. Both sides are sorted,
  // as the order of the drafts doesn't matter.
  const readDrafts = () =>
    gmail.messages
      .filter(message => isDraft(message, gmail) && message.subject.startsWith('Left by'))
      .map(({ subject, written }) => `${subject}: ${written?.html?.includes('one two')}`)
      .sort()
  const expected = Object.keys(waysOut).map(way => `Left by ${way}: true`)
  await expect.poll(readDrafts).toEqual(expected.sort())
})

test('a sign-out right after the last letter keeps the draft', async () => {
  const { signIn, page, editor, folder, gmail, line, newMail } = await openScreen()
  await signIn()
  await newMail()
  await page().getByRole('textbox', { name: 'Subject' }).fill('Last words')
  await editor().focus()
  await page().keyboard.type('to the end')
  // Follows the last letter without any wait, so the sign-out itself has to see to it that the
  // text is saved before the session ends.
  await page().evaluate(() => vedovudBridge.auth.logout())

  await signIn()
  await folder('Drafts', gmail.owner.address).click()
  await line('Last words').click()
  await expect.poll(() => editor().textContent()).toContain('to the end')
})

test('an untouched reply, forward or new message makes no draft', async () => {
  const screen = await openScreen()
  const { app, line, lines, folder, addDovecotAccount, signIn, page, editor, closeComposer, newMail } = screen
  const imap = await addDovecotAccount()
  // The second recipient gives Reply to all somebody else to answer, and the attachment below
  // gives the forwarded message a file. Neither may count as a change by the user.
  const headers = ['From: Ada <ada@mail.test>', `To: ${imap.address}, ben@mail.test`, 'Subject: Plan']
  const files = ['MIME-Version: 1.0', 'Content-Type: multipart/mixed; boundary=b']
  const parts = [
    '--b',
    '',
    'Look',
    '--b',
    'Content-Disposition: attachment; filename=a.txt',
    '',
    'A',
    '--b--',
  ]
  await imap.otherClient.append('INBOX', rawMail(...headers, ...files, '', ...parts))
  await signIn()
  const open = (name: string) => folder(name, imap.address).click()

  const writeTo = async () => {
    await page()
      .getByRole('button', { name: /^Ada </ })
      .first()
      .click()
    await page().getByRole('dialog').getByRole('button', { name: 'Write', exact: true }).click()
  }
  // Returns a function, so that the table below can hold the click without performing it.
  const answer = (name: string) => () => page().getByRole('button', { name, exact: true }).click()
  // Pairs a way to open a composer with a way to leave it. The last one quits the application and
  // has to stay last, because the loop needs a running window.
  const visits: readonly (readonly [start: () => Promise<void>, leave: () => Promise<void>])[] = [
    [answer('Reply'), closeComposer],
    [answer('Reply to all'), () => open('Sent')],
    [screen.forwardOpenMessage, newMail],
    [writeTo, () => line('Plan').click()],
    [screen.forwardOpenMessage, () => app.process().quit()],
  ]
  const start = async (compose: () => Promise<void>) => {
    await open('Inbox')
    await line('Plan').click()
    await compose()
    // The signature is text that the program adds itself. Waiting for it makes sure that the
    // composer is left with text in it that the user didn't write.
    await waitFor('the signature', async () => (await editor().textContent())?.includes('Kind regards'))
  }
  for (const [compose, leave] of visits) {
    await start(compose)
    await leave()
  }

  await app.startAgain()
  // One typed letter is enough for a draft. Its line shows that the list is loaded and that saving
  // works, so a count of 1 proves that the five visits left nothing behind.
  await start(answer('Reply'))
  await editor().press('x')
  await closeComposer()
  await open('Drafts')
  await line('RE: Plan').waitFor()
  expect(await lines().count()).toBe(1)
})

test('a message with text is discarded only after a question, with its own button and with the one above the list', async () => {
  const { gmail, line, folder, signIn, page, editor, newMail, readingPane } = await openScreen()
  gmail.deliver({ subject: 'Plan' })
  await signIn()
  const question = page().getByRole('alertdialog', { name: 'Discard this message?' })
  const answer = (name: string) => question.getByRole('button', { name }).click()
  const bin = () => page().getByRole('button', { name: 'Discard', exact: true }).click()
  await line('Plan').click()
  await readingPane().getByRole('button', { name: 'Reply', exact: true }).click()
  await waitFor('the signature', async () => (await editor().textContent())?.includes('Kind regards'))
  // The reply holds nothing but the signature, so it closes without the question; nobody answers
  // one here.
  await bin()
  await editor().waitFor({ state: 'detached' })

  const drafts = () => gmail.messages.filter(message => isDraft(message, gmail))
  const ways = {
    bin,
    'the button above the list': () => page().getByRole('button', { name: 'Delete', exact: true }).click(),
  }
  await folder('Drafts', gmail.owner.address).click()
  for (const [way, remove] of Object.entries(ways)) {
    await newMail()
    await page().getByRole('textbox', { name: 'Subject' }).fill(way)
    await editor().focus()
    await page().keyboard.type('one')
    // Waits until the draft is saved and listed, so that discarding has to remove a stored draft
    // as well as the words typed after it.
    await line(way).waitFor()
    await page().keyboard.type(' two')
    await remove()
    await answer('Cancel')
    // Typed without a new click into the editor, so Cancel must give the focus back as well as
    // keep the text.
    await page().keyboard.type(' three')
    expect(await editor().textContent(), way).toContain('one two three')
    await remove()
    await answer('Discard')
    await editor().waitFor({ state: 'detached' })
    // Asks the store and not the window. A save that was still on its way must not bring the draft
    // back.
    await expect.poll(drafts, { message: way }).toEqual([])
  }
})
