// E-mails that the agent names, read and answered beside the conversation.

import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { isDraft } from '#local-backend/mail/sending/drafts.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { startMailScreen } from './support/app/mail-screen.ts'

/**
 * The question is answered before this returns, so the e-mail rows are already there. The rows
 * stay a locator and the two helpers look up the page at each call, so nothing here holds on to an
 * element that a later step replaces.
 */
const openConversation = async (prompt: string) => {
  const screen = await startMailScreen({ messagesPerMailbox: 30, isLifelike: true })
  screen.app.backend.store.of(scriptedAgent).conduct.isLifelike = false
  const agent = agentScreen(screen)
  await agent.open()
  await agent.ask(prompt)
  await agent.untilAnswered()
  const rows = agent.transcript().getByRole('region', { name: 'E-mails', exact: true }).getByRole('listitem')
  return {
    ...screen,
    ...agent,
    rows,
    editor: () => agent.page().getByRole('textbox', { name: 'Message', exact: true }),
    button: (name: string) => agent.page().getByRole('button', { name, exact: true }),
  }
}

test('a started reply is in the drafts once, whatever replaces it, and an empty one is not', async () => {
  const { app, gmail, page, rows, editor, button, sidePane } = await openConversation('mail search')
  // Waits for the heading with the subject of the row before it presses Reply, because the e-mail
  // opened before may still be on screen and would get the reply. An empty text opens the editor
  // and types nothing. The subject is returned so that the caller can find the same pane again.
  const answer = async (row: number, text: string): Promise<string> => {
    const subject = (await rows.nth(row).locator('.subject').textContent()) ?? ''
    await rows.nth(row).getByRole('button').click()
    await sidePane(subject).getByRole('heading', { name: subject, level: 1 }).waitFor()
    await button('Reply').click()
    await editor().focus()
    if (text) await page().keyboard.type(text)
    return subject
  }
  // Reads the mailbox in the backend, not the screen. Each draft gives its first match, so a body
  // with "Answer 1" becomes 'Answer 1', and a draft without such a text gives nothing. Sorting
  // makes the comparison independent of the order of saving.
  const drafts = () =>
    gmail.messages
      .filter(message => isDraft(message, gmail))
      .flatMap(({ written }) => /Answer \d/.exec(written?.html ?? '') ?? [])
      .sort()
  // Counts drafts whatever their text, so an empty reply that was saved by mistake shows up here,
  // though the list above would leave it out.
  const draftCount = () => gmail.messages.filter(message => isDraft(message, gmail)).length
  const countBefore = draftCount()

  const first = await answer(0, 'Answer 1')
  expect(await findAccessibilityFaults(app.page())).toEqual([])
  // Opening another e-mail replaces this one.
  await answer(1, 'Answer 2')
  await page().keyboard.press('Escape')
  await button('Open in mailbox').waitFor()
  // Replies to the first e-mail again without typing, then closes the pane. The list must still
  // hold just the two earlier answers.
  await answer(0, '')
  await sidePane(first).getByRole('button', { name: 'Close', exact: true }).click()
  await expect.poll(drafts).toEqual(['Answer 1', 'Answer 2'])

  // Sending the answer also removes its draft.
  const pane = sidePane(await answer(1, 'Answer 4'))
  // The draft is saved and seen in the mailbox before the sending, so its absence afterwards means
  // that it was removed.
  await button('Save draft').click()
  await expect.poll(drafts).toEqual(['Answer 1', 'Answer 2', 'Answer 4'])
  await pane.getByRole('button', { name: 'Send', exact: true }).click()
  await editor().waitFor({ state: 'detached' })
  const sent = () =>
    gmail.messages.filter(
      ({ folderIds, written }) =>
        folderIds.includes(gmail.folderId('sent')) && written?.html?.includes('Answer 4'),
    )
  await expect.poll(() => sent().length).toBe(1)
  await expect.poll(drafts).toEqual(['Answer 1', 'Answer 2'])

  await answer(1, 'Answer 3')
  // The app quits while this reply is still open and unsaved, so its text has to reach the drafts
  // on the way out.
  await app.process().quit()
  await app.startAgain()
  await expect.poll(drafts).toEqual(['Answer 1', 'Answer 2', 'Answer 3'])
  // Answers 1, 2 and 3 are left. Answer 4 went when it was sent, and a saved empty reply would
  // make the difference 4.
  expect(draftCount()).toBe(countBefore + 3)
})

test('an e-mail whose id has expired is searched for, and an example for a rule opens in its mailbox', async () => {
  const { page, rows, button, ask, transcript, readingPane } = await openConversation('mail again')
  const subject = (await rows.first().locator('.subject').textContent()) ?? ''
  await rows.first().getByRole('button').click()
  await button('Search for it').click()
  const search = page().getByRole('dialog')
  expect(await search.getByRole('textbox').inputValue()).toBe(subject)
  // The heading carries a number once there are results, so this waits for the search to finish
  // and not just for the dialog to open.
  await search.getByText(/^Mail \(\d/).waitFor()
  await page().keyboard.press('Escape')
  await search.waitFor({ state: 'detached' })

  // Mail that a proposed rule would have matched names its mailbox only by the address.
  await ask('inbox rules')
  const rule = transcript()
    .getByRole('region', { name: 'Rules for your mailbox' })
    .getByRole('listitem')
    .first()
  await rule.locator('.count').click()
  const sample = rule.locator('button.sample').first()
  // Read before the click, to compare it with the heading that the mailbox shows in the end.
  const shown = (await sample.locator('.subject').textContent()) ?? ''
  await sample.click()
  await button('Open in mailbox').click()
  await readingPane().getByRole('heading', { name: shown, level: 1 }).waitFor()
})
