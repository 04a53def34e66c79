/*
 * Runs two devices on the same mailboxes and checks what one shows after the other has changed
 * something. The first test carries mail actions and a new draft across; the second lets both
 * devices write in one draft by turns. As changes arrive some time later, the checks poll the
 * other screen, and a turn ends only when both editors show the same text.
 */
import { expect, test } from 'vitest'
import { createMailScreen, createSecondDevice, type MailScreen } from './support/app/mail-screen.ts'

const editorOf = ({ app }: MailScreen) => app.page().getByRole('textbox', { name: 'Message', exact: true })

test('changes and drafts from one device show on the other, and can be continued there', async () => {
  const here = await createMailScreen({ messagesPerMailbox: 0 })
  const { app, gmail } = here
  for (const { id } of gmail.messages) gmail.remove(id)
  for (const subject of ['Ash', 'Beech', 'Cedar', 'Elm']) gmail.deliver({ subject })
  const there = await createSecondDevice(here)
  await Promise.all([here.signIn(), there.signIn()])
  const inboxes = [here, there].map(screen => screen.folder('Inbox', gmail.owner.address))
  for (const inbox of inboxes) await inbox.click()
  await there.line('Ash').waitFor()
  const { keyboard } = app.page()
  const act = async (subject: string, ...keys: readonly string[]) => {
    await here.line(subject).click()
    // The keys work on the opened message, so pressing them before its heading shows could change
    // the one opened before.
    await here.readingPane().getByRole('heading', { name: subject, exact: true }).waitFor()
    for (const key of keys) await keyboard.press(key)
  }

  await act('Ash', 's')
  await act('Beech', 'e')
  await act('Cedar', 'h')
  // Pressed before the menu is there, Enter would not choose a time.
  await app.page().getByRole('menu', { name: 'Snooze until' }).waitFor()
  await keyboard.press('Enter')
  // Of the four messages, Beech and Cedar leave the inbox, while Ash stays in it with its star: 4
  // - 2 = 2.
  await expect.poll(() => there.lines().count()).toBe(2)
  for (const [folder, subject] of [
    ['Starred', 'Ash'],
    ['Snoozed', 'Cedar'],
  ] as const) {
    await there.folder(folder, gmail.owner.address).click()
    await there.line(subject).waitFor()
  }

  await keyboard.press('Control+n')
  await editorOf(here).press('Control+Home')
  // No subject is typed, so both lists have to show the draft by its first words.
  await keyboard.type('Bread & salt')
  await keyboard.press('Escape')
  for (const screen of [there, here]) await screen.folder('Drafts', gmail.owner.address).click()
  await there.line('Bread & salt').click()
  await expect.poll(() => editorOf(there).innerText()).toContain('Bread & salt')
  // From the start of the text, "Milk, " and "Bread & salt" become "Milk, Bread & salt", which is
  // the line that the first device then looks for.
  await editorOf(there).press('Control+Home')
  await there.app.page().keyboard.type('Milk, ')
  await there.app.page().keyboard.press('Escape')
  await here.line('Milk, Bread & salt').click()
  await expect.poll(() => editorOf(here).innerText()).toContain('Milk, Bread & salt')
  // The server may report the new version before it reports that the old one is gone.
  await expect.poll(() => here.lines().count()).toBe(1)
})

test.each(['gmail', 'outlook'] as const)('a draft is written in turns on two devices: %s', async provider => {
  const here = await createMailScreen({ messagesPerMailbox: 0 })
  const there = await createSecondDevice(here)
  const mailbox = here[provider]
  await Promise.all([here.signIn(), there.signIn()])
  for (const screen of [here, there]) await screen.folder('Drafts', mailbox.owner.address).click()
  const write = async (screen: MailScreen, words: string) => {
    // New words go to the front, so a word that is already there is never split.
    await editorOf(screen).press('Control+Home')
    await screen.app.page().keyboard.type(words)
  }
  await here.app.page().keyboard.press('Control+n')
  await write(here, 'Bread')
  await there.line('Bread').click()
  await expect.poll(() => editorOf(there).innerText()).toContain('Bread')

  for (const [writer, reader, word] of [
    [there, here, 'Milk '],
    [here, there, 'Salt '],
    [there, here, 'Eggs '],
  ] as const) {
    await write(writer, word)
    // Waits some seconds, because a save right after one on the other device may be taken for an echo of it.
    const goOn = async () => {
      // The word itself is typed once. Each further try adds only a plus sign before it, which
      // gives the writer something new to save.
      await write(writer, '+')
      return editorOf(reader).innerText()
    }
    await expect.poll(goOn, { interval: 3000 }).toContain(word)
    // The next writer starts only from equal texts, or it would continue an old version.
    await expect.poll(() => editorOf(reader).innerText()).toBe(await editorOf(writer).innerText())
  }
  const drafts = mailbox.messages.filter(({ folderIds }) => folderIds.includes(mailbox.folderId('drafts')))
  // All turns have to end up in the same draft. A copy left behind by either device would make it
  // two.
  expect(drafts).toHaveLength(1)
  for (const word of ['Bread', 'Milk', 'Salt', 'Eggs']) expect(drafts[0]?.written?.html).toContain(word)
})
