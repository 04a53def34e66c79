/*
 * Runs the application and its backend against mail servers of the test, kills both programs at an
 * awkward moment and checks what is there after a new start. The shared helper puts a mail into
 * the inbox, registers a recipient and offers a call that schedules a message. In the first test
 * the message falls due while nothing runs and has to be sent afterwards. In the second the server
 * has already taken it, so it must not be sent again. Both tests judge this by the mails that the
 * SMTP server holds.
 */
import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { OWN, openOwnMailbox } from './support/app/own-mailbox.ts'
import { composeData } from './support/compose-data.ts'
import { dataOf } from './support/data-of.ts'
import { mailAccount } from './support/mail-servers/mail-account.ts'
import { waitFor } from './support/wait-for.ts'
import { findSecrets, readFiles } from './support/written-texts.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/**
 * The empty line ends the headers. The first test finds this mail in the inbox by its subject.
 */
const TEA = 'From: ben@mail.test\r\nSubject: Tea\r\nMessage-ID: <tea@mail.test>\r\n\r\nTea?'

const openScreen = async () => {
  const own = await openOwnMailbox()
  const { app, accountId, smtp, otherClient } = own
  const controls = composeControls({ app })
  const { page } = controls
  const recipient = mailAccount()
  smtp.deliverTo(recipient)
  await otherClient.append('INBOX', TEA)
  return {
    ...own,
    ...controls,
    folder: (name: string) =>
      page().getByRole('navigation', { name: 'Folders' }).getByTitle(name, { exact: true }),
    line: (text: string) => page().locator('[data-line-key]').filter({ hasText: text }),
    /** Schedules a message by a call, because the menu offers only later times. */
    schedule(subject: string, dueAt: number) {
      const scheduledTime = new Date(dueAt).toISOString()
      const mail = { accountId, clientSendId: 'sched', to: [recipient.address], subject, scheduledTime }
      return dataOf(page().evaluate(data => vedovudBridge.mail.scheduleSend(data), composeData(mail)))
    },
    /** Asks the server now, because the application does so only every 30 s. */
    syncInbox: () =>
      page().evaluate(inbox => vedovudBridge.mail.updateFolder(inbox), { accountId, folderId: 'INBOX' }),
  }
}

test('after application and backend were killed, everything is there, scheduled mail was sent once, and no file has the password', async () => {
  // Measures how long the preparation takes. After 40 s the message is due in 20 s, half of that
  // time; after 20 s the minimum of 15 s applies.
  const startMs = Date.now()
  const screen = await openScreen()
  const { app, account, accountId, smtp, page, button, folder, line, chips } = screen
  await dataOf(
    page().evaluate(signature => vedovudBridge.mail.createSignature(signature), {
      name: 'Short',
      content: '<p>Yours, Ann</p>',
      isDefault: true,
    }),
  )
  await button('New mail').click()
  await page().getByRole('textbox', { name: 'Subject' }).fill('A draft for later')
  await screen.attach({ name: 'plan.txt', buffer: Buffer.from('Two bridges') })
  await page().getByRole('textbox', { name: 'Subject' }).press('Escape')
  await folder('Drafts').click()
  await line('A draft for later').waitFor()

  await folder('Inbox').click()
  await screen.syncInbox()
  await line('Tea').waitFor()
  const inbox = { accountId, folderId: 'INBOX' }
  // Read after the line has appeared, so the cache holds the mail whose thread is put off next.
  const { emails } = await dataOf(page().evaluate(query => vedovudBridge.mail.listFromCache(query), inbox))
  // The message must be due after the programs were killed, which takes longer on a busy machine.
  const dueAt = Date.now() + Math.max(15_000, (Date.now() - startMs) / 2)
  const snooze = { accountId, platform: 'imap', threadId: emails[0]?.threadId ?? '' } as const
  await dataOf(
    page().evaluate(target => vedovudBridge.mail.snoozeThread(target), {
      ...snooze,
      snoozedUntil: new Date(dueAt).toISOString(),
    }),
  )
  // Due at the same moment as the snoozed mail, so one wait covers both.
  await screen.schedule('From last week', dueAt)
  // The mail must have left the inbox before the kill, or its return later would prove nothing.
  await line('Tea').waitFor({ state: 'detached' })
  await Promise.all([screen.killBackend(), app.process().kill()])
  // Nothing was sent before the kill, so the message that is found later was sent after the new
  // start.
  expect(smtp.mails).toEqual([])

  // Both programs are still down when the time passes, so the backend has to make up for it after
  // its start.
  await waitFor('the time that was chosen', () => Date.now() > dueAt)
  await screen.startAgain()
  await button(OWN).waitFor()
  await waitFor('the scheduled message', () => smtp.mails.length > 0)
  await screen.syncInbox()
  await line('Tea').waitFor()
  await folder('Drafts').click()
  await line('A draft for later').click()
  await chips().filter({ hasText: 'plan.txt' }).waitFor()
  await screen.editor().getByText('Yours, Ann').waitFor()
  await folder('Sent').click()
  await line('From last week').waitFor()
  // Compared after all the other steps, which gives a second sending time to show. The list must
  // hold exactly one message.
  expect(smtp.mails.map(({ content }) => content)).toEqual([expect.stringContaining('From last week')])

  const written = [
    ...[app.userDataFolder, screen.dataFolder].flatMap(readFiles),
    { place: 'the terminal', text: screen.terminalOutput() },
  ]
  // The address has to be found, which shows that the search reaches places where account data is
  // written. Only then does the empty result for the password mean something.
  expect(findSecrets(written, [account.address])).not.toEqual([])
  // Looks for the password as it is and in base64, the form in which mail protocols often carry
  // it.
  const forms = [account.password, Buffer.from(account.password).toString('base64')]
  expect(findSecrets(written, forms)).toEqual([])
})

test('a message that the server has accepted before the backend is killed is not sent again, and one notice reports it', async () => {
  const screen = await openScreen()
  const { app, smtp, page, folder, line } = screen
  // The server takes the next message but does not confirm it, so the backend cannot know whether
  // it was delivered.
  smtp.fail('receipt', 'silence', 1)
  // On a busy machine the time can have passed when the request arrives, which is then refused.
  await waitFor('a time that is still to come', () => screen.schedule('The offer', Date.now() + 5000))
  // The kill has to come after the server has the message, because this test is about that very
  // gap.
  await waitFor('the server to take it', () => smtp.mails.length > 0)
  await Promise.all([screen.killBackend(), app.process().kill()])
  await screen.startAgain()
  await folder('Inbox').click()
  await waitFor('the notice', async () => {
    await screen.syncInbox()
    // Requires exactly one line, so a notice that was written twice would not pass.
    return (await line('Perhaps not sent: The offer').count()) === 1
  })
  await line('Perhaps not sent: The offer').click()
  await page().locator('.body-frame').contentFrame().getByText('they may have it').waitFor()
  await page().getByText('message.eml').first().waitFor()
  // Checked after the notice has been opened, when the restarted backend has already dealt with
  // the message.
  expect(smtp.mails.length).toBe(1)
})
