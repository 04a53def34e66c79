// Files that the agent delivers in a conversation, and what the user can do with them there.

import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { taggedFile } from '#local-backend/sample/tagged-file.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { FILE_SAVE_ROUTE } from './support/app/draft-cards.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

/**
 * Method and path stand in one string, which is the key by which the backend's recorded requests
 * are picked out and counted at the end of the test.
 */
const INSTALL_ROUTE = 'POST /api/v1/skills/me/install-from-project'

test('delivered files open beside the conversation, a skill is added once, and no address of another kind opens', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { store, requests } = screen.app.backend
  const addresses = { 'passwords.zip': 'file:///etc/passwd', 'script.zip': 'javascript:alert(1)' }
  // The scene is played when its name is asked as a prompt, so it has to be in the list before
  // `ask('odd addresses')`.
  store.of(scriptedAgent).scenes.push({
    name: 'odd addresses',
    async play({ callTool }) {
      // Three entries result: `Gone.md` has no address at all, while the two archives have
      // addresses that do not begin with http. The first must give a message, the others must open
      // no page.
      const results = [
        { dest_path: 'Gone.md' },
        ...Object.entries(addresses).map(([dest_path, open_url]) => ({ dest_path, open_url })),
      ]
      await callTool('deliver_files', { files: [] }, () => JSON.stringify({ results }))
    },
  })
  await screen.signIn()
  const { open, ask, page, deliveredFile, sidePane, transcript, untilAnswered } = agentScreen(screen)
  await open()
  await ask('files')
  await deliveredFile('lamps.json').getByRole('button', { name: 'Open', exact: true }).click()
  await sidePane('lamps.json').getByText('"lamps"').waitFor()

  // The turn for `files` has to end before the next prompt is asked.
  await untilAnswered()
  await ask('odd addresses')
  await deliveredFile('Gone.md').getByRole('button', { name: 'Open', exact: true }).click()
  await page().getByText('“Gone.md” could not be opened').waitFor()
  for (const name of Object.keys(addresses))
    await deliveredFile(name).getByRole('button', { name: 'Open', exact: true }).click()
  // Pages open one after another, so a page that must not open would have come before this one.
  await deliveredFile('photos.zip').getByRole('button', { name: 'Open', exact: true }).click()
  expect(await screen.browser.nextPage()).toMatch(/^http.*photos\.zip/)

  await ask('skill')
  const add = transcript().getByRole('button', { name: 'Add to my skills' })
  await add.waitFor()
  // The file of the skill is read while the button to add it is still waiting, so reading does not
  // depend on adding.
  await page().getByRole('button', { name: 'Files', exact: true }).click()
  await sidePane('Files').getByRole('button', { name: 'How to use it.md' }).click()
  await sidePane('How to use it.md').getByText('ask me when the bridge opens next').waitFor()

  // A double click presses the button twice, yet the count below must be 1. The dialog with the
  // new skill is awaited first, so the request has been recorded by then.
  await add.dblclick()
  const skills = page().getByRole('dialog', { name: 'Skills and automations' })
  await skills.getByText('Bridge watch', { exact: true }).waitFor()
  expect(requests.to(INSTALL_ROUTE)).toHaveLength(1)
})

test('a mail for an IMAP account is opened from its card, changed and sent once', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { backend } = screen.app
  const { address: account, smtp } = await screen.addDovecotAccount()
  backend.store.of(scriptedAgent).scenes.push({
    name: 'offer',
    async play({ deliver }) {
      const values = { to: 'bo@mail.example', account, subject: 'Plan', html: '<p>Come at nine.</p>' }
      // The second file gives the side pane something else to show, which makes the draft leave
      // the pane while its text is still unsaved.
      await deliver([
        { path: 'Plan.vedovud', description: 'New mail', content: taggedFile('vedovud', values) },
        { path: 'Notes.md', description: 'Notes', content: 'Nine or ten' },
      ])
    },
  })
  await screen.signIn()
  const { open, ask, page, deliveredFile, sidePane } = agentScreen(screen)
  const openFile = (name: string) =>
    deliveredFile(name).getByRole('button', { name: 'Open', exact: true }).click()
  const editor = () => sidePane('Plan.vedovud').getByRole('textbox', { name: 'Message', exact: true })
  await open()
  await ask('offer')
  await openFile('Plan.vedovud')
  await editor().focus()
  // The cursor stands at the start after focusing, so the typed words come before the delivered
  // ones: `Hello Bo. Come at nine.`
  await page().keyboard.type('Hello Bo. ')

  const held = Promise.withResolvers<void>()
  // The save stays unanswered until `held` is resolved. It has to be planned before Notes.md is
  // opened, because the request is awaited right after that.
  backend.faults.plan(FILE_SAVE_ROUTE, { heldUntil: held.promise })
  await openFile('Notes.md')
  await sidePane('Notes.md').getByText('Nine or ten').waitFor()
  await backend.requests.waitFor(FILE_SAVE_ROUTE, 1)
  await openFile('Plan.vedovud')
  // With the save still pending, the draft cannot be shown again yet, and its button says so. Only
  // after the answer does the editor return with the typed text.
  await deliveredFile('Plan.vedovud').getByRole('button', { name: 'Opening…' }).waitFor()
  held.resolve()
  await expect.poll(() => editor().textContent()).toContain('Hello Bo. Come at nine.')

  await sidePane('Plan.vedovud').getByRole('button', { name: 'Send', exact: true }).click()
  await deliveredFile('Plan.vedovud').getByText('Sent').waitFor()
  // Comparing with `[true]` checks two things at once: one mail has reached the SMTP server, and
  // it holds the changed text.
  expect(smtp.mails.map(({ content }) => content.includes('Hello Bo.'))).toEqual([true])
  await sidePane('Plan.vedovud').getByRole('heading', { name: 'Sent' }).waitFor()
  await page().keyboard.press('Escape')
  await sidePane('Plan.vedovud').waitFor({ state: 'detached' })
})
