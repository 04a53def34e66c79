/*
 * Forwards mail to the team chat from three places in turn and checks the result in the backend's
 * own chat store, not only on screen. The main window sends a group post to three channels, with
 * one answer lost on the way. Then the dialog is used over a modal reader, and last in a separate
 * window. All steps share one chat, so each uses recipients of its own and can count their posts
 * exactly.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { GROUP_FOLDER } from '#local-backend/sample/folders.ts'
import { teamChat } from '#local-backend/team-chat/team-chat.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const FORWARD = 'POST /api/vu-zodar/emails/forward-to-dezarud'

test('a message can be forwarded to the team chat from the mail screen, from the dialog over it, and from its own window', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { app, browser, gmail, outlook } = screen
  const { store, faults } = app.backend
  const { id: emailId } = gmail.deliver({ subject: 'The lamps' })
  // A post in a group, which the server finds only with the ids of its group and conversation.
  outlook.deliver({ subject: 'The shelves', folderIds: [GROUP_FOLDER.id] })
  await screen.signIn()
  await screen.stretchTimers(4000)
  const chat = store.of(teamChat)
  // Collects the texts posted by the signed-in user in every channel of that name, across all
  // workspaces. A chat with one person is found in the same way, by that person's name.
  const posts = (name: string): readonly string[] =>
    chat.workspaces
      .flatMap(workspace => chat.channelsOf(workspace))
      .filter(channel => channel.name === name)
      .flatMap(channel => channel.posts.filter(({ sender }) => sender === chat.me))
      .map(({ text }) => text)

  const dialogIn = (window: Page) => window.getByRole('dialog', { name: 'Forward to Dezarud' })
  /** Opens the dialog. If several are open, the last one is on top. */
  const open = async (window: Page) => {
    await window.getByRole('button', { name: 'Forward', exact: true }).last().click()
    await window.getByRole('menuitem', { name: 'Forward to Dezarud' }).click()
  }
  // Chains the clicks so that each starts after the one before has finished. `first()` is needed
  // because a text can occur in more than one option.
  const choose = (window: Page, ...names: readonly string[]) =>
    names.reduce(
      (before, name) =>
        before.then(() => dialogIn(window).getByRole('option').filter({ hasText: name }).first().click()),
      Promise.resolve(),
    )
  const send = (window: Page) =>
    dialogIn(window).getByRole('button', { name: 'Forward', exact: true }).click()

  const main = app.page()
  await screen.folder(GROUP_FOLDER.name, outlook.owner.address).click()
  await screen.line('The shelves').click()
  await open(main)
  await choose(main, 'Design', 'Office', 'Drawing desk')
  await dialogIn(main).getByRole('textbox', { name: 'Your note' }).click()
  // Typed key by key, because the text after `@` has to bring up the list of people. The emoji
  // typed after the pick shows that the caret is behind the mention.
  await main.keyboard.type('Look, @eli')
  await main.getByRole('listbox', { name: 'Where to send it' }).getByRole('option').click()
  await main.keyboard.type('👍')
  // The empty plan lets one request pass unharmed, so the second plan hits a later recipient.
  // There the post is made but its answer is lost, which the dialog has to report as one failed
  // recipient.
  faults.plan(FORWARD, {})
  faults.plan(FORWARD, { drop: 'after-effect' })
  await main.keyboard.press('Control+Enter')
  await dialogIn(main).getByRole('alert').getByText('1 recipient').waitFor()
  await main.keyboard.press('Control+Enter')
  await dialogIn(main).waitFor({ state: 'detached' })
  // The mention is stored as an id in `<@…>`, while the web page opened below shows it as a
  // readable name. A blank line separates the note from the forwarded message.
  const post = expect.stringMatching(/^Look, <@human_e_aydin_ellison_partner_example> 👍\n\nThe shelves/)
  // Exactly one post each, also for the recipient whose answer was lost: pressing the keys a
  // second time must not post twice.
  for (const name of ['Design', 'Office', 'Drawing desk']) expect(posts(name)).toEqual([post])
  await main.getByText('Forwarded to Design, Office, and Drawing desk').waitFor()
  await main.getByRole('button', { name: 'Open conversation' }).click()
  expect(await (await fetch(await browser.nextPage())).text()).toContain('Look, @Elif')

  // Reaches the Pinia stores through the mounted Vue app. `_s` is Pinia's internal map from store
  // id to store, so this path depends on the library's internals.
  const stores = "document.querySelector('#app').__vue_app__.config.globalProperties.$pinia._s"
  const request = JSON.stringify({ emailId, accountId: gmail.accountId })
  // `void` keeps `evaluate` from waiting for whatever `open` returns; the wait for the modal's
  // button below takes that role.
  await main.evaluate(`void ${stores}.get('emailReaderModal').open(${request})`)
  const modal = main.getByRole('dialog', { name: 'The lamps' })
  await modal.getByRole('button', { name: 'Forward', exact: true }).waitFor()
  await open(main)
  await dialogIn(main).getByRole('combobox').fill('grace')
  await choose(main, 'Grace')
  await send(main)
  await dialogIn(main).waitFor({ state: 'detached' })
  expect(posts('Grace Adeyemi')).toHaveLength(1)
  await open(main)
  await dialogIn(main).getByRole('option').first().waitFor()
  // The first Escape may close only the dialog on top. The reader beneath stays until the second
  // one.
  await main.keyboard.press('Escape')
  await dialogIn(main).waitFor({ state: 'detached' })
  expect(await modal.isVisible()).toBe(true)
  await main.keyboard.press('Escape')
  await modal.waitFor({ state: 'detached' })

  await screen.line('The shelves').dblclick()
  // The entry is undefined until the second window exists, so the wait goes on until it opens.
  const reader = await waitFor('the window', () => app.process().windows()[1])
  await open(reader)
  await dialogIn(reader).getByRole('textbox', { name: 'Your note' }).click()
  await reader.keyboard.type('Who comes along?')
  await choose(reader, 'Lunch')
  await send(reader)
  await reader.getByText('Forwarded to Lunch').waitFor()
  expect(posts('Lunch')).toEqual([expect.stringContaining('Who comes along?')])

  // The window closes with its mailbox, even if something is being written there.
  await open(reader)
  await dialogIn(reader).getByRole('textbox', { name: 'Your note' }).click()
  await reader.keyboard.type('Bring a friend')
  const removal = { email: outlook.owner.address, platform: 'outlook' }
  // The promise is dropped on purpose, so the call returns at once and the poll below watches the
  // effect on the windows.
  await main.evaluate(asked => void vedovudBridge.mail.removeAccount(asked), removal)
  await expect.poll(() => app.process().windows().length).toBe(1)
})
