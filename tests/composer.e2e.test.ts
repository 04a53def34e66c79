/*
 * Writes, sends, saves and schedules mail in a composer window, and checks the result at the far
 * end: in the mail servers, in the reopened draft or in the error that shows. The first two tests
 * start from startWithImap, while the last one does without an IMAP account. Mail operations run
 * in the page through vedovudBridge, and readMail combines three of them to get from a subject to
 * an opened message. What the composer does is followed through takeEvents for its events and
 * snapshot for its contents.
 */
import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import type { ComposeDraftSnapshot } from '#shared/types/compose.ts'
import { buildComposerHost, openComposerWindow } from './support/app/composer-window.ts'
import { createMailScreen, type MailScreen } from './support/app/mail-screen.ts'
import { dataOf } from './support/data-of.ts'
import { mailAccount } from './support/mail-servers/mail-account.ts'
import { connectOtherClient } from './support/mail-servers/other-client.ts'
import { rawMail } from './support/mail-servers/raw-mail.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/**
 * The host folder and the screen do not depend on each other, so they are made side by side, but
 * the IMAP account needs the finished screen. openComposer asks for the page at each call, so it
 * also works after the app has been restarted.
 */
const startWithImap = async () => {
  const [hostFolder, screen] = await Promise.all([
    buildComposerHost(),
    createMailScreen({ messagesPerMailbox: 3 }),
  ])
  const imap = await screen.addDovecotAccount()
  return { screen, imap, openComposer: () => openComposerWindow(screen.app.page(), hostFolder) }
}

/** Returns a message with its body, as soon as the folder lists it. */
const readMail = async ({ app }: MailScreen, accountId: string, folderId: string, subject: string) => {
  // Each attempt updates the folder before it reads the cache, so that a message which has just
  // reached the server can turn up. While the subject is missing, find gives undefined and the
  // wait goes on.
  const row = await waitFor(subject, async () => {
    const folder = { accountId, folderId }
    await app.page().evaluate(shown => vedovudBridge.mail.updateFolder(shown), folder)
    const { emails } = await dataOf(
      app.page().evaluate(shown => vedovudBridge.mail.listFromCache(shown), folder),
    )
    return emails.find(email => email.subject === subject)
  })
  const query = { emailId: row.id, accountId, folderId }
  const { email } = await dataOf(app.page().evaluate(asked => vedovudBridge.mail.openEmail(asked), query))
  return email
}

test('a reply from an IMAP mailbox arrives as it was written, and one without a network is sent later, once', async () => {
  const { screen, imap, openComposer } = await startWithImap()
  const ben = mailAccount()
  imap.smtp.deliverTo(ben)
  const headers = [`From: Ben <${ben.address}>`, `To: ${imap.address}`, 'Subject: Panel']
  // The original already has an ancestor, so the reply has to name both: first root, then panel.
  const threading = ['Message-ID: <panel@mail.test>', 'References: <root@mail.test>']
  await imap.otherClient.append('INBOX', rawMail(...headers, ...threading, '', 'Thursday?'))
  await screen.signIn()
  const page = screen.app.page()
  await page.evaluate(() => vedovudBridge.config.setUndoSendDelaySeconds(5))
  const origin = await readMail(screen, imap.accountId, 'INBOX', 'Panel')
  const composer = await openComposer()

  await composer.open({ mode: 'reply', originMail: origin })
  // Typing begins after the signature is there, so that its insertion cannot come between the
  // typed characters or move the caret.
  await waitFor('the signature', async () => (await composer.editor.textContent())?.includes('Kind regards'))
  await page.getByRole('button', { name: 'Bcc', exact: true }).click()
  await composer.row('Bcc').fill('hidden@mail.test')
  await composer.editor.press('Control+Home')
  await page.keyboard.type('Yes, ')
  await page.keyboard.press('Control+b')
  await page.keyboard.type('gladly')
  // The shortcut is pressed twice on purpose. The second press must not send the reply again,
  // which the count of one mail confirms further down.
  await page.keyboard.press('Control+Enter')
  await page.keyboard.press('Control+Enter')
  const mail = await waitFor('the delivery', () => imap.smtp.mails[0])
  // The hidden recipient must be among those the server was told to deliver to, yet appear nowhere
  // in the text of the mail. The order of recipients does not matter, so both sides are sorted.
  expect(mail.recipients.toSorted()).toEqual([ben.address, 'hidden@mail.test'].toSorted())
  expect(mail.content).not.toMatch(/^bcc:|hidden@/im)

  const mailbox = await connectOtherClient(ben)
  await mailbox.mailboxOpen('INBOX')
  // In IMAP, '*' stands for the message with the highest number, which is the newest one in the
  // mailbox.
  const received = await mailbox.fetchOne('*', { envelope: true, source: true })
  if (!received) throw new Error('Nothing has arrived')
  const source = String(received.source)
  expect(received.envelope).toMatchObject({ subject: 'RE: Panel', inReplyTo: '<panel@mail.test>' })
  // Long headers may be folded onto lines that begin with white space. This joins them again, so
  // that both identifiers are compared as one line.
  expect(source.replace(/\r\n\s+/g, ' ')).toContain('References: <root@mail.test> <panel@mail.test>')
  // Takes out the soft line breaks of quoted-printable, which could otherwise split a searched
  // text, as in "Kind reg=" and "ards".
  const html = source.replace(/=\r\n/g, '')
  expect(html).toMatch(/Yes,.*<(?:b|strong|span)[^>]*>gladly</)
  expect(html).toContain('Kind regards')

  await page.evaluate(() => vedovudBridge.mail.sendOpsNavigatorStatus(false))
  // Takes away the events of the reply, because its "sent" would otherwise satisfy the next wait
  // at once.
  await composer.takeEvents()
  await composer.open({
    mode: 'new',
    prefillTo: [ben.address],
    prefillSubject: 'Later',
    prefillBody: '<p>Later</p>',
    activeAccountId: imap.accountId,
  })
  await composer.editor.press('Control+Enter')
  await waitFor('"sent"', async () => (await composer.takeEvents()).some(([name]) => name === 'sent'))
  // The composer reports "sent" although the page counts as offline. The server still has just the
  // reply, so the event does not mean that the mail was delivered.
  expect(imap.smtp.mails).toHaveLength(1)
  await page.evaluate(() => vedovudBridge.mail.sendOpsNavigatorStatus(true))
  await waitFor('the second delivery', () => imap.smtp.mails[1])
  expect(imap.smtp.mails).toHaveLength(2)
})

test('recipients who were removed from a draft stay removed, after a restart and when it is sent', async () => {
  const { screen, imap, openComposer } = await startWithImap()
  await screen.signIn()
  // The first call for a draft has no emailId and returns the one it was given. The second call
  // passes that id, so that the emptied version replaces the stored one instead of becoming
  // another draft.
  const save = async (draft: ComposeDraftSnapshot, emailId?: string) => {
    const data = { ...draft, contentType: 'html' as const, autoSave: false, emailId }
    return (await dataOf(screen.app.page().evaluate(sent => vedovudBridge.mail.upsertDraft(sent), data)))
      .emailId
  }
  let composer = await openComposer()
  const accounts = [screen.gmail.accountId, screen.outlook.accountId, imap.accountId]
  for (const accountId of accounts) {
    await composer.open({
      mode: 'draft',
      activeAccountId: accountId,
      initialDraft: {
        ...{ to: ['to@x.test', 'to2@x.test'], cc: ['a@x.test', 'b@x.test'], bcc: ['c@x.test', 'd@x.test'] },
        ...{ subject: `Draft ${accountId}`, html: '<p>Text</p>', text: '' },
      },
    })
    // All six recipients are stored first. Otherwise nothing would show whether a later save
    // really removes addresses that the mailbox already holds.
    const emailId = await save(await composer.snapshot())
    for (const row of ['Cc', 'Bcc'] as const) {
      await composer.row(row).press('Backspace')
      await composer.row(row).press('Backspace')
    }
    await composer.row('To').press('Backspace')
    const emptied = await composer.snapshot()
    expect([emptied.to, emptied.cc, emptied.bcc]).toEqual([['to@x.test'], [], []])
    await save(emptied, emailId)
  }
  // After the restart, nothing can come from the memory of the old process, so the recipients read
  // below must have been stored.
  await screen.app.process().quit()
  await screen.app.startAgain()
  await screen.lines().first().waitFor()
  composer = await openComposer()
  const roster = await dataOf(
    screen.app.page().evaluate(() => vedovudBridge.mail.listAccounts({ includeFolders: true })),
  )
  for (const accountId of accounts) {
    const folders = roster.find(({ id }) => id === accountId)?.folders?.primary
    const drafts = folders?.find(({ wellKnownName }) => wellKnownName === 'drafts')?.id ?? 'Drafts'
    const draft = await readMail(screen, accountId, drafts, `Draft ${accountId}`)
    await composer.open({
      mode: 'draft',
      originMail: draft,
      currentEmailId: draft.id,
      currentDraftId: draft.draftId,
    })
    const { to, cc, bcc } = await composer.snapshot()
    // The account is part of both sides so that a failure names the mailbox it belongs to.
    expect([accountId, to, cc, bcc]).toEqual([accountId, ['to@x.test'], [], []])
    await composer.editor.press('Control+Enter')
    await waitFor('"sent"', async () => (await composer.takeEvents()).some(([name]) => name === 'sent'))
  }
  // Gives the stored messages of Gmail and Outlook in that order, with undefined for one that is
  // not in the sent folder yet. The wait needs both, and the loop afterwards reads their
  // recipients.
  const isSent = ({ gmail, outlook }: MailScreen) =>
    [gmail, outlook].map(box =>
      box.messages.find(
        ({ subject, folderIds }) =>
          subject === `Draft ${box.accountId}` && folderIds.includes(box.folderId('sent')),
      ),
    )
  await waitFor('the deliveries', () => isSent(screen).every(Boolean) && imap.smtp.mails.length > 0, 60_000)
  // The nested list checks two things at once: one mail went through the SMTP server, and it had
  // one recipient.
  expect(imap.smtp.mails.map(({ recipients }) => recipients)).toEqual([['to@x.test']])
  for (const message of isSent(screen)) {
    const { to = [], cc = [], bcc = [] } = message ?? {}
    expect([...to, ...cc, ...bcc].map(({ address }) => address)).toEqual(['to@x.test'])
  }
})

test('a message that cannot be scheduled is kept, and the reason shows', async () => {
  const [hostFolder, screen] = await Promise.all([
    buildComposerHost(),
    createMailScreen({ messagesPerMailbox: 3 }),
  ])
  await screen.signIn()
  const composer = await openComposerWindow(screen.app.page(), hostFolder)
  await composer.open({ mode: 'new', prefillTo: ['ben@mail.test'], prefillBody: '<p>Later</p>' })
  await waitFor('the signature', async () => (await composer.editor.textContent())?.includes('Kind regards'))
  // Taken after the signature has arrived and before the backend closes, so it is the full text
  // that the failure must leave untouched.
  const draft = await composer.snapshot()
  await screen.app.backend.close()
  // 86,400,000 milliseconds are 24 hours, so the chosen time lies in the future.
  await composer.scheduleSend(new Date(Date.now() + 86_400_000))
  await composer.error.getByText('No connection').waitFor()
  expect(await composer.snapshot()).toEqual(draft)
  expect((await composer.takeEvents()).map(([name]) => name)).not.toContain('scheduled')
})
