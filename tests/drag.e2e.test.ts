/*
 * Drags a conversation and then a folder in the list of an IMAP account. A second client reads the
 * message counts from the server itself, so the move and its undo are confirmed there and not just
 * on the screen. The folder order is read from the screen before and after a restart.
 */
import { expect, test } from 'vitest'
import { createMailScreen } from './support/app/mail-screen.ts'
import { plainMessage } from './support/mail-servers/open-imap.ts'

test('a conversation can be dragged to a folder of an IMAP server, and a folder to a new place, which survives a restart', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { app, folder, line, lines, stretchTimers } = screen
  const { otherClient, address } = await screen.addDovecotAccount()
  for (const name of ['Ash', 'Birch', 'Cedar']) await otherClient.mailboxCreate(name)
  // The second message refers to the ID of the first, which joins both into one line with 2
  // messages.
  await otherClient.append('INBOX', `Message-ID: <oak@mail.test>\r\n${plainMessage('Oak')}`)
  await otherClient.append('INBOX', `References: <oak@mail.test>\r\n${plainMessage('Re: Oak')}`)
  await screen.signIn()
  await stretchTimers()

  const readServer = (name: string) => otherClient.status(name, { messages: true })
  const section = () => app.page().getByRole('group', { name: address })
  const readOrder = () =>
    section()
      .getByTitle(/^(Ash|Birch|Cedar)$/)
      .allTextContents()

  await folder('Inbox', address).click()
  await section().getByRole('button', { name: 'More', exact: true }).click()
  await line('Oak').getByRole('button', { name: 'Show the 2 messages' }).waitFor()
  await line('Oak').dragTo(folder('Birch', address))
  await expect.poll(() => lines().count()).toBe(0)
  await expect.poll(() => readServer('Birch')).toMatchObject({ messages: 2 })
  await app.page().getByRole('button', { name: 'Undo' }).click()
  await line('Oak').waitFor()
  await expect.poll(() => readServer('INBOX')).toMatchObject({ messages: 2 })

  // The drop is refused, because the mail is already there. The next drag moves a folder again.
  await line('Oak').dragTo(folder('Inbox', address))
  // The drop point lies 4 pixels below the top edge of Ash, which puts Cedar before Ash and not
  // into it.
  await folder('Cedar', address).dragTo(folder('Ash', address), { targetPosition: { x: 60, y: 4 } })
  await expect.poll(readOrder).toEqual(['Cedar', 'Ash', 'Birch'])
  await app.process().quit()
  await app.startAgain()
  // After the restart the folders have to be unfolded again before their order can be read.
  await section().getByRole('button', { name: 'More', exact: true }).click()
  await expect.poll(readOrder).toEqual(['Cedar', 'Ash', 'Birch'])
})
