/*
 * Checks what the list of to-dos shows while its data is late, still being made, or belongs to
 * somebody else. The first two tests use openHome, which adds the backend's store and readers for
 * the list to a mail screen; they change the store directly and poll the page until it follows.
 * The last test switches between two users of one running application and looks for anything that
 * stayed behind.
 */
import { expect, test } from 'vitest'
import { suggestedTodos } from '#local-backend/agent/todos/todos.ts'
import { CATEGORIES, editItems } from '#local-backend/ai/brain/persona.ts'
import { personaRebuild } from '#local-backend/ai/brain/rebuild.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { OWN, openOwnMailbox } from './support/app/own-mailbox.ts'

const openHome = async () => {
  const screen = await createMailScreen({ isLifelike: true })
  const { app } = screen
  const { store } = app.backend
  const home = () => app.page().getByRole('region', { name: 'To-dos', exact: true })
  return {
    ...screen,
    store,
    agent: agentScreen(screen),
    home,
    /** Returns the headings of the list, without their numbers. */
    headings: () => home().getByRole('heading', { level: 2 }).allInnerTexts(),
    // Each name is an id and a heading joined by a colon: "fyi:Reading" becomes the id "fyi" with
    // the value "Reading". The order of the arguments is the order expected on the page.
    nameCategories: (...names: readonly string[]) =>
      editItems(store, CATEGORIES, () =>
        names.map(name => ({ id: name.split(':')[0] ?? '', value: name.split(':')[1] ?? '' })),
      ),
  }
}

test('stored to-dos show in their order before the server answers, and follow its changes', async () => {
  const { app, store, signIn, agent, headings, nameCategories } = await openHome()
  nameCategories('fyi:Reading', 'needs_you:Answers', 'site:Site')
  await signIn()
  await agent.open()
  await expect.poll(headings).toEqual(['Reading', 'Answers', 'Site', 'Clean up', 'Done'])

  await app.process().quit()
  // Both requests for to-dos are held from before the restart until the promise resolves. Headings
  // that show in the meantime can therefore not come from their answers, only from what the device
  // has kept.
  const answer = Promise.withResolvers<void>()
  for (const path of ['suggested-todos', 'suggested-todos/wait'])
    app.backend.faults.plan(`GET /api/velmora-agent/${path}`, { heldUntil: answer.promise })
  await app.startAgain()
  await agent.open()
  await expect.poll(headings).toEqual(['Reading', 'Answers', 'Site', 'Clean up', 'Done'])
  answer.resolve()

  nameCategories('needs_you:Replies', 'fyi:Reading', 'site:Site')
  const [first] = store.of(suggestedTodos).list()
  if (!first) throw new Error('There is no to-do')
  // The to-do is stored again unchanged, so the new order and the new heading can only come from
  // the categories.
  store.of(suggestedTodos).put(first)
  await expect.poll(headings).toEqual(['Replies', 'Reading', 'Site', 'Clean up', 'Done'])
})

test('the first to-dos of a new user show once the assistant has read the mail', async () => {
  const { store, signIn, agent, home, headings } = await openHome()
  const learning = store.of(personaRebuild)
  // Held before the sign-in, or the progress could run past 30 before the page is looked at.
  learning.holdAt(30)
  await signIn()
  await agent.open()
  const bar = home().getByRole('progressbar')
  // A bar without the attribute gives null, which Number turns into 0, so the poll simply goes on.
  const percent = async () => Number(await bar.getAttribute('aria-valuenow'))
  await expect.poll(percent).toBeGreaterThanOrEqual(30)
  expect(await headings()).toEqual(['The assistant is getting to know your mail'])

  learning.holdAt(100)
  await expect.poll(headings).toContain('Needs you')
  expect(await bar.count()).toBe(0)
})

test('the next user sees no to-dos, skills or texts of the one before', async () => {
  const { app, browser } = await openOwnMailbox()
  const agent = agentScreen({ app })
  const press = (name: string) => app.page().getByRole('button', { name, exact: true }).click()
  const home = () => app.page().getByRole('region', { name: 'To-dos', exact: true })
  const skills = () => app.page().getByRole('button', { name: /^Use the skill/ })
  // Waits at the end for the button with the new user's name, so that later steps do not read the
  // page of the user who is leaving.
  const changeUser = async (from: string, to: string) => {
    await press(from)
    await press('Sign out')
    await press('Sign in')
    await browser.signIn(app, to)
    await app.page().getByRole('button', { name: to, exact: true }).waitFor()
  }
  await changeUser(OWN, 'Mara Ellison')
  await agent.open()
  // To-dos, skills and a written text must all have been there for the first user; otherwise
  // finding none of them later would prove nothing.
  await home().getByRole('article').first().waitFor()
  await skills().first().waitFor()
  await agent.box().fill('Between us')

  await changeUser('Mara Ellison', OWN)
  await agent.open()
  // The counts below are read once, without polling, so the list has to settle first. For this
  // user it settles on an alert.
  await home().getByRole('alert').waitFor()
  const left = [await home().getByRole('article').count(), await skills().count()]
  expect([...left, await agent.box().inputValue()]).toEqual([0, 0, ''])
})
