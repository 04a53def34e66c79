/*
 * Tidies a Gmail inbox and an IMAP inbox in one go and compares the folders on both servers with
 * exact counts, before and after the undo. The mailboxes are first reduced to a known state, then
 * filled alike, so that each later number follows from `COUNT`. The plan is changed by hand in
 * each account, once by choosing another folder and once by leaving a message out. Counts are read
 * from the servers, because the screen may be ahead of them.
 */
import { isDeepStrictEqual } from 'node:util'
import { test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

/** The number of messages of each kind in each mailbox. */
const COUNT = 4

test('the inboxes of Gmail and of an IMAP server are tidied together, and all mail is back after an undo', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const { app, gmail, folder, listColumn, lines } = screen
  for (const mailbox of app.backend.store.of(mailboxes).all) {
    // Sample mail would spoil the counts. The one message delivered afterwards dates from 1970, so
    // it is outside "This year" and stays in the inbox as the `+ 1` of the Gmail numbers.
    for (const { id } of mailbox.messages) mailbox.remove(id)
    // Prevents the notice about an empty mailbox, which would cover the popover.
    mailbox.deliver({ date: 0 })
  }
  const { address, otherClient } = await screen.addDovecotAccount()
  for (const name of ['Invoices', 'Travel']) {
    // Both accounts get the same two folders, while Choir exists in neither and has to be created
    // by the move.
    gmail.addFolder({ id: `Label_${name}`, name, wellKnownName: null, parentId: null })
    await otherClient.mailboxCreate(name)
  }
  // Three subjects times four make 12 messages per account, 24 in all, which is the `COUNT * 6` of
  // the dialog.
  for (const subject of ['Invoice', 'Flight', 'Choir'])
    for (let n = 1; n <= COUNT; n++) {
      gmail.deliver({ subject: `${subject} ${n}`, from: { name: 'Ben', address: 'ben@mail.test' } })
      const mail = `From: Ben <ben@mail.test>\r\nSubject: ${subject} ${n}\r\nMessage-ID: <${subject}${n}@mail.test>\r\n\r\nHello`
      await otherClient.append('INBOX', mail)
    }
  await screen.signIn()
  await folder('Inbox', address).click()
  await lines().first().waitFor()
  await folder('Inbox').click()

  /** Returns the number of messages in each folder, with those of the Gmail mailbox first. */
  const foldersOnServers = async () => {
    const inGmail = (id: string) => gmail.messages.filter(({ folderIds }) => folderIds.includes(id)).length
    const onDovecot = async (path: string) => {
      // Asking for a folder that does not exist fails, and this counts as 0. Choir needs that
      // before the move and after the undo.
      const status = await otherClient.status(path, { messages: true }).catch(() => null)
      return status ? status.messages : 0
    }
    const [inbox, invoices, travel, choir] = await Promise.all(
      ['INBOX', 'Invoices', 'Travel', 'Choir'].map(onDovecot),
    )
    return {
      gmail: ['INBOX', 'Label_Invoices', 'Label_Travel'].map(inGmail),
      imap: [inbox, invoices, travel, choir],
    }
  }

  const dialog = app.page().getByRole('dialog', { name: 'Tidy the inbox' })
  const thisYear = dialog.getByRole('radio', { name: `This year ${COUNT * 6} messages` })
  // Each round closes the dialog and opens it anew, so the number is taken again while mail is
  // still being loaded. The pattern also accepts a dash, so a round can go on before the number is
  // known.
  await waitFor('the mail to be on the device', async () => {
    if (await dialog.isVisible()) await app.page().keyboard.press('Escape')
    await listColumn().getByRole('button', { name: 'Tidy the inbox' }).click()
    await dialog.getByRole('radio', { name: /^This year [\d–]/ }).waitFor()
    return thisYear.isVisible()
  })
  await thisYear.check()
  // Two names are entered: the first is confirmed with Enter, and the second is still in the box
  // when the folders are requested. Both must count.
  await dialog.getByRole('textbox').fill('Choir/2026')
  await dialog.getByRole('textbox').press('Enter')
  await dialog.getByRole('textbox').fill('Choir')
  await dialog.getByRole('button', { name: 'Suggest folders' }).click()
  const move = dialog.getByRole('button', { name: /^Move/ })
  const planOf = (accountAddress: string) => dialog.locator('section').filter({ hasText: accountAddress })
  const [gmailPlan, imapPlan] = [planOf(gmail.owner.address), planOf(address)]
  await imapPlan.getByText('Not possible as a new folder: Choir/2026').waitFor()
  await gmailPlan.getByRole('button', { name: 'Invoices' }).click()
  const invoice = gmailPlan
    .getByRole('listitem')
    .filter({ has: app.page().getByRole('checkbox', { name: 'Invoice 1', exact: true }) })
  // Sends a single message elsewhere than its group, so Gmail ends with 3 in Invoices and 5 in
  // Travel.
  await invoice.getByRole('button', { name: 'Folder for this message' }).click()
  await app.page().getByRole('option', { name: 'Travel' }).click()
  await imapPlan.getByRole('button', { name: 'Travel' }).click()
  // Takes one message out of the IMAP plan; it remains in the inbox.
  await imapPlan.getByRole('checkbox', { name: 'Flight 1', exact: true }).click()
  await move.click()
  // Gmail moves 8, as its Choir messages stay, and IMAP moves 12 less the unchecked one: 8 + 11 =
  // 19. A folder name used in both accounts counts once.
  await dialog.getByText(`${COUNT * 5 - 1} messages moved to 3 folders`).waitFor()
  // With `COUNT` at 4 this is 5, 3, 5 for Gmail, where the inbox keeps four Choir messages and the
  // old one, and 1, 4, 3, 4 for IMAP.
  const tidied = {
    gmail: [COUNT + 1, COUNT - 1, COUNT + 1],
    imap: [1, COUNT, COUNT - 1, COUNT],
  }
  await waitFor('the mail to lie in its folders', async () =>
    isDeepStrictEqual(await foldersOnServers(), tidied),
  )

  await dialog.getByRole('button', { name: 'Close' }).last().click()
  await listColumn().getByRole('button', { name: 'Undo' }).click()
  await app
    .page()
    .getByText(`${COUNT * 5 - 1} messages moved back`)
    .waitFor()
  // 13 and 12: the inboxes hold what they had before the move, and the folders are empty or gone.
  const back = { gmail: [COUNT * 3 + 1, 0, 0], imap: [COUNT * 3, 0, 0, 0] }
  await waitFor('the mail to be back', async () => isDeepStrictEqual(await foldersOnServers(), back))
  // The list renders only the newest messages.
  await lines().filter({ hasText: 'Flight 4' }).first().waitFor()
})
