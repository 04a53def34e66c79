/*
 * Opens the details of a to-do beside the list and checks what they show and what they let happen.
 * The first test stores a hostile and very long text before the sign-in, opens it, and then
 * changes the user in the same application to look for remains. The second answers an invitation
 * from the details and expects the answer to show there.
 */
import { expect, test } from 'vitest'
import { suggestedTodos } from '#local-backend/agent/todos/todos.ts'
import { deleteOwnSkill } from '#local-backend/ai/brain/own-skills.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

/**
 * A script, a picture that fails to load and a link each try to set a mark on the top window. The
 * remote picture would show up as a request to its server.
 */
const HOSTILE = `<script>top.isTakenOver = true</script><img src=x onerror="top.isTakenOver = true">
[press](javascript:top.isTakenOver=true) ![](https://watch.example/seen.png)\n\n`

test("a preview that the agent has made from a stranger's mail runs no scripts, however long it is, and the next user sees nothing of it", async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const { backend } = screen.app
  const next = backend.users.add(
    { name: 'Noor Vale', email: 'noor@mailmoor.example' },
    { messagesPerMailbox: 1 },
  )
  // The next user lacks this skill, so a button for it after the change could only be left over
  // from the first user.
  deleteOwnSkill(next, 'client-update')
  const todos = backend.store.of(suggestedTodos)
  const [todo] = todos.list()
  if (!todo) throw new Error('The sample has no to-do')
  // The line has 25 characters, so each section gets about a million. The hostile part stands once
  // at the start, because repeat applies to the line alone.
  const body = HOSTILE + '- an **offer** for `you`\n'.repeat(40_000)
  const brief = {
    intro: 'It is long.',
    sections: [
      { title: 'Offer', body },
      { title: 'More', body },
    ],
  }
  todos.put({ ...todo, text: 'Read the offer', brief })
  await screen.signIn()

  const { open, page } = agentScreen(screen)
  const skill = (name: string) => page().getByRole('button', { name: `Use the skill “${name}”` })
  const requests: string[] = []
  // Listens before the assistant is opened, so that no request made by the preview is missed.
  page().on('request', request => requests.push(request.url()))
  await open()
  await page().getByRole('button', { name: 'Read the offer' }).click()
  const preview = page().getByRole('region', { name: 'Details' })
  // This is the text of the hostile link. Once it shows, that part has been drawn, and only then
  // do the two checks below mean anything.
  await preview.getByText('press').waitFor()
  expect(await page().evaluate('globalThis.isTakenOver')).toBe(undefined)
  expect(requests.filter(url => url.includes('watch.example'))).toEqual([])
  await preview.getByRole('button', { name: 'Close', exact: true }).click()
  await preview.waitFor({ state: 'detached' })
  await skill('Update for a client').waitFor()

  await page().getByRole('button', { name: 'Mara Ellison', exact: true }).click()
  await page().getByRole('button', { name: 'Sign out', exact: true }).click()
  await page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await screen.browser.signIn(screen.app, next.user.name)
  await page().getByRole('button', { name: next.user.name, exact: true }).waitFor()
  await open()
  // Waits for a to-do of the new user first. Counting the old one earlier could give zero just
  // because the list was still empty.
  const [theirs] = next.of(suggestedTodos).list()
  await page()
    .getByText(theirs?.text ?? '')
    .first()
    .waitFor()
  expect(await page().getByText('Read the offer').count()).toBe(0)
  // The same order for the skills: one that this user has must show before the absence of the
  // other counts.
  await skill('Weekly site report').waitFor()
  expect(await skill('Update for a client').count()).toBe(0)
})

test('an invitation is answered beside its to-do', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 20, isLifelike: true })
  await screen.signIn()
  const { open, page } = agentScreen(screen)
  await open()
  await page().getByRole('button', { name: 'Answer the invitation to the design review' }).click()
  const preview = page().getByRole('region', { name: 'Details' })
  await preview.getByRole('button', { name: 'Answer invitation' }).click()
  const dialog = page().getByRole('dialog', { name: 'Answer the invitation' })
  await dialog.getByRole('radio', { name: 'Accept' }).check()
  await dialog.getByRole('button', { name: 'Send answer' }).click()
  // The dialog has to be gone before the preview is searched for the outcome.
  await dialog.waitFor({ state: 'detached' })
  // The preview shows the answer although the calendar on the device does not have it yet.
  await preview.getByTestId('event-attendees').getByText('Accepted').waitFor()
  await preview.getByText('Mara Ellison').waitFor()
})
