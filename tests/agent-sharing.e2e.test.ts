/*
 * Takes one conversation of the user through renaming and sharing, and compares what the page
 * shows with what the scripted agent's store holds. Planned faults refuse or delay the updates, so
 * that the page's early display, its return to the old state and its messages can each be seen.
 * The steps build on each other: the name "Hall" and the invited address from the middle are
 * needed at the end. A colleague's conversation, and then the user's own without a known identity,
 * show the dialog for those who may not change access.
 */
import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { json } from '#local-backend/answers.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { startMailScreen } from './support/app/mail-screen.ts'

const UPDATE = 'POST /api/project/update'
const IDENTITY = 'GET /api/inbox-brain/admin/persona/me'
const OWN = 'References for the school hall'
const OF_A_COLLEAGUE = 'Questions of the rowing club'
const ONLY_FOR_THE_OWNER = 'Only the owner can change who has access.'

test('past conversations get new names and are shared, as far as the server allows it', async () => {
  const screen = await startMailScreen({ isLifelike: true })
  const { store, faults } = screen.app.backend
  const agent = agentScreen(screen)
  const page = agent.page()
  const dialog = page.getByRole('dialog')
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const newName = dialog.getByRole('textbox', { name: 'Name of the conversation' })
  const title = () => page.getByRole('heading', { level: 1 }).innerText()
  // This is the stored side of the conversation called OWN. It is looked up at each call, so
  // polling sees later changes.
  const project = () => store.of(scriptedAgent).projects.get('sample-references')

  await agent.open()
  await agent.openPast(OWN)
  await button('Rename conversation').click()
  const answer = Promise.withResolvers<void>()
  const refusal = json({ status: -1, message: 'Not now.' })
  // The held answer leaves time to see the new name in the list and in the title before the server
  // has agreed. Once it is released, the refusal must bring the old name back in both places.
  faults.plan(UPDATE, { heldUntil: answer.promise, answer: refusal })
  await newName.fill('School hall')
  await page.keyboard.press('Enter')
  await agent.pastConversation('School hall').waitFor()
  expect(await title()).toBe('School hall')
  answer.resolve()
  await agent.pastConversation(OWN).waitFor()
  await expect.poll(title).toBe(OWN)

  await agent.pastConversation(OWN).hover()
  await agent.pastConversation(OWN).getByRole('button', { name: 'More actions' }).click()
  await page.getByRole('menuitem', { name: 'Rename' }).click()
  await newName.fill('Hall')
  await page.keyboard.press('Enter')
  await expect.poll(() => project()?.name).toBe('Hall')
  await expect.poll(title).toBe('Hall')
  // After the menu and the dialog have closed, the focus must be back on the button that opened
  // the menu.
  await expect.poll(() => page.evaluate('document.activeElement.ariaLabel')).toBe('More actions')

  await button('Share conversation').click()
  const invitation = dialog.getByRole('combobox', { name: 'Invite people by e-mail address' })
  await invitation.fill('New@example.com')
  // Only the first attempt is refused. The second Enter sends the same address without typing it
  // again, so the field must have kept its text.
  faults.plan(UPDATE, { answer: refusal })
  await page.keyboard.press('Enter')
  await dialog.getByText('The change could not be saved.').waitFor()
  await page.keyboard.press('Enter')
  await dialog.getByText('1 person can edit now.').waitFor()
  expect(await findAccessibilityFaults(page)).toEqual([])

  // The application waits fifteen seconds for the answer.
  const saving = Promise.withResolvers<void>()
  // Without an answer of its own, this plan only delays the request. Once released, it takes
  // effect as usual, as the stored sharing shows below.
  faults.plan(UPDATE, { heldUntil: saving.promise })
  await dialog.getByRole('button', { name: 'Who else can open it Nobody else' }).click()
  await page.getByRole('menuitemradio', { name: 'Anyone with the link' }).click()
  await invitation.fill('other@example.com')
  await page.keyboard.press('Enter')
  await dialog.getByText('Your last change was still being saved.').waitFor()
  await page.keyboard.press('Escape')

  await agent.openPast(OF_A_COLLEAGUE)
  await button('Share conversation').click()
  await dialog.getByText(ONLY_FOR_THE_OWNER).waitFor()
  await dialog.getByRole('listitem').filter({ hasText: 'Grace' }).getByText('Owner').waitFor()
  saving.resolve()
  const sharing = { isPrivate: false, readPermissions: [], writePermissions: ['new@example.com'] }
  await expect.poll(() => project()?.sharing).toEqual(sharing)
  // Of all buttons only one without text and "Copy link" are left, so there is nothing to change
  // access with.
  expect(await dialog.getByRole('button').allInnerTexts()).toEqual(['', 'Copy link'])
  await page.keyboard.press('Escape')

  // While the server does not say who the user is, even the user's own conversation must be
  // treated as someone else's: access can be seen but not changed.
  faults.plan(IDENTITY, { answer: json({}, 500) }, 9)
  await agent.openPast('Hall')
  await button('Share conversation').click()
  await dialog.getByText(ONLY_FOR_THE_OWNER).waitFor()
  await dialog.getByText('new@example.com').waitFor()
})
