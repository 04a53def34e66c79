// Questions about a draft go from the composer into a conversation with the agent.

import type { Locator } from 'playwright'
import { beforeAll, expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

/**
 * Sets up one signed-in screen with a scripted agent that records what it receives. Each time the
 * scene plays, its prompt goes into `prompts` and the names of its private files into `fileNames`,
 * so the tests can compare what was sent with what the conversation shows.
 */
const openScreen = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { address } = await screen.addDovecotAccount()
  await screen.signIn()
  const controls = composeControls(screen)
  const { page } = controls
  const agent = screen.app.backend.store.of(scriptedAgent)
  agent.conduct.isLifelike = false
  const prompts: string[] = []
  const fileNames: string[] = []
  agent.scenes.push({
    name: 'draft',
    markers: ['"draft_reference"', '"current_draft"'],
    async play({ prompt, parts, say }) {
      // The prompt is stored before the answer is made, so the number in the answer counts this
      // prompt too: the first answer says 1.
      prompts.push(prompt)
      for (const part of parts) if (part.type === 'private_file') fileNames.push(part.private_file.name)
      await say(`I have read it ${prompts.length} times.`)
    },
  })
  const column = page().getByRole('region', { name: 'Assistant', exact: true })
  return {
    ...screen,
    ...controls,
    prompts,
    fileNames,
    ownAddress: address,
    column,
    box: column.getByRole('textbox', { name: 'Message to the agent' }),
    /** Asks in the panel of a composer. The answer comes in the conversation. */
    async askWriter(place: Locator, question: string): Promise<void> {
      await place.getByRole('button', { name: 'Write', exact: true }).click()
      const panel = place.getByRole('region', { name: 'Write with the assistant' })
      await panel.getByRole('textbox').fill(question)
      await panel.getByRole('button', { name: 'Continue in the agent' }).click()
    },
  }
}

/**
 * The tests share this screen and must run in order. The answer numbers go on from 1 to 5 across
 * them, and the second test asks about the mail to Pier that the first has written.
 */
let screen: Awaited<ReturnType<typeof openScreen>>

beforeAll(async () => {
  screen = await openScreen()
})

test('a question about a draft goes into the conversation beside the mail, but never replaces what the user is writing there', async () => {
  const { button, folder, ownAddress, column, box, prompts, fileNames, write } = screen
  const continueCheck = async (): Promise<void> => {
    await button('Check').click()
    await button('Continue in chat').click()
  }
  // The agent cannot read this mailbox, so the draft goes along as a file.
  await folder('Inbox', ownAddress).click()
  await write('Pier', 'See attached.')
  // The box of the agent is still empty, so this question is sent without a further step.
  await continueCheck()
  await column.getByText('I have read it 1 times.').waitFor()
  expect(fileNames).toEqual([expect.stringMatching(/^send-check-draft-.*\.json$/)])
  expect(prompts[0]).toContain(`"name":"${fileNames[0]}"`)
  // The prompt carries this marker for the agent, but the conversation must not show it to the
  // user.
  expect(await column.getByText('draft_reference').count()).toBe(0)

  // Now the box holds text, so the next question has to wait. The prompt count stays at 1 until
  // the user agrees to the replacement.
  await box.fill('My own words')
  await continueCheck()
  await column.getByText('waits until this prompt is sent').waitFor()
  expect([await box.inputValue(), prompts.length]).toEqual(['My own words', 1])
  await column.getByRole('button', { name: 'Replace it' }).click()
  await column.getByText('I have read it 2 times.').waitFor()
  // Both answers stand in the same conversation, so the second question did not begin another one.
  expect(await column.getByText('I have read it').count()).toBe(2)
  expect(await box.inputValue()).toBe('')
})

test('a request to write something begins another conversation when the user sends it', async () => {
  const { page, column, box, prompts, askWriter } = screen
  await askWriter(page().getByRole('region', { name: 'New mail', exact: true }), 'Is this polite?')
  await expect.poll(() => box.inputValue()).toBe('Is this polite?')
  await column.getByText('Pier').waitFor()
  // No earlier answer is visible, so this is another conversation. The count of 2 shows that the
  // question is still waiting in the box.
  expect([await column.getByText('I have read it').count(), prompts.length]).toEqual([0, 2])
  await box.press('Enter')
  await column.getByText('I have read it 3 times.').waitFor()
  expect(prompts[2]).toContain('"subject":"Pier"')
  expect(await column.getByText('current_draft').count()).toBe(0)
})

test('a draft by the agent closes for a question in its conversation, and keeps its text', async () => {
  const { page, gmail, column, box, prompts, askWriter } = screen
  // This prompt does not play the scene above and adds nothing to `prompts`, so the answer to the
  // next question is number 4.
  await box.fill('mail draft')
  await box.press('Enter')
  // Finds the file in the list, not in the step that has written it, which folds.
  const file = column.getByRole('listitem').getByRole('button', { name: /Drawings/ })
  await file.click()
  // A locator is resolved again at each use, so this one also finds the dialog after it has closed
  // and the file is opened a second time.
  const dialog = page().getByRole('dialog', { name: /Drawings/ })
  await dialog.getByRole('textbox', { name: 'Subject' }).fill('Drawings at last')
  await column.getByText('Read it before you send it.').waitFor()
  await askWriter(dialog, 'Is it too short?')
  await dialog.waitFor({ state: 'hidden' })
  await expect.poll(() => box.inputValue()).toBe('Is it too short?')
  // The key press below goes to whatever has the focus, so the box must have it first.
  await box.and(page().locator(':focus')).waitFor()
  await page().keyboard.press('Enter')
  await column.getByText('I have read it 4 times.').waitFor()
  expect(prompts[3]).toContain('"subject":"Drawings at last"')
  // Answer 3 is still visible next to answer 4: a question about the agent's own draft stays in
  // the conversation that made the draft.
  await column.getByText('I have read it 3 times.').waitFor()
  await file.click()
  await expect
    .poll(() => dialog.getByRole('textbox', { name: 'Subject' }).inputValue())
    .toBe('Drawings at last')

  await dialog.getByRole('button', { name: 'Check', exact: true }).click()
  await page().getByRole('button', { name: 'Continue in chat' }).click()
  await column.getByText('I have read it 5 times.').waitFor()
  // Without a message of this subject, the expected id would read "undefined" and the check would
  // fail.
  const draft = gmail.messages.find(({ subject }) => subject === 'Drawings at last')
  expect(prompts[4]).toContain(`"messageId":"${draft?.id}"`)
})
