/*
 * Drives the dialog for managing to-do categories in the running application and compares three
 * views of the same data: the fields in the dialog, the headings on the home and the sections in
 * the backend's store. The setup returns locators and readers as functions, so a call looks at the
 * page and the store as they are at that moment. The tests sign in and open the agent before the
 * dialog, then delay or refuse requests to the categories route to see what becomes of an edit.
 */
import { expect, test } from 'vitest'
import { CATEGORIES, itemsOf, persona } from '#local-backend/ai/brain/persona.ts'
import { json } from '#local-backend/answers.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

const PATH = '/api/inbox-brain/persona/structured/classification-categories'

const openCategories = async () => {
  const screen = await createMailScreen({ isLifelike: true })
  const { app } = screen
  const agent = agentScreen(screen)
  const page = () => app.page()
  const dialog = () => page().getByRole('dialog', { name: 'Manage your to-dos' })
  const button = (name: string) => dialog().getByRole('button', { name, exact: true })
  return {
    ...screen,
    agent,
    page,
    dialog,
    button,
    open: () => page().getByRole('button', { name: 'Manage your to-dos' }).click(),
    names: () => dialog().getByRole('textbox', { name: 'Name', exact: true }),
    row: (index: number) =>
      dialog().getByRole('list', { name: 'Categories' }).getByRole('listitem').nth(index),
    /** Returns the headings of the list on the home, without their numbers. */
    headings: () =>
      page()
        .getByRole('region', { name: 'To-dos', exact: true })
        .getByRole('heading', { level: 2 })
        .allInnerTexts(),
    // Reads the backend's store directly, as pairs such as [id, 'Bills']. The id tells a category
    // that was renamed from one that was added.
    stored: () =>
      itemsOf(
        app.backend.store
          .of(persona)
          .get()
          .sections.find(({ id }) => id === CATEGORIES.id),
      ).map(({ id, value }) => [id, value]),
  }
}

test('the home follows the order of the categories, and text that is typed during a save is saved next', async () => {
  const { app, signIn, agent, page, open, button, names, row, headings, stored } = await openCategories()
  await signIn()
  await agent.open()
  await expect.poll(headings).toContain('Needs you')
  const before = await headings()
  await open()
  // Grabs the row 4 pixels from its left edge, because Playwright would otherwise press in its
  // centre. Moving the second row onto the first must put 'Needs you' on top.
  await row(1).dragTo(row(0), { sourcePosition: { x: 4, y: 20 }, targetPosition: { x: 4, y: 20 } })
  await expect.poll(() => names().first().inputValue()).toBe('Needs you')
  await button('Save').click()
  await expect.poll(headings).toEqual(['Needs you', ...before.filter(name => name !== 'Needs you')])

  await button('Add a category').click()
  await button('Write it myself').click()
  await page().keyboard.type('Bills')
  // Keeps the save of 'Bills' open until the promise resolves, so that typing ' to pay' falls in
  // the middle of it.
  const held = Promise.withResolvers<void>()
  app.backend.faults.plan(`PUT ${PATH}`, { heldUntil: held.promise })
  await button('Save').click()
  await names().last().click()
  await page().keyboard.press('End')
  await page().keyboard.type(' to pay')
  held.resolve()
  // The first save carries the text from the moment of the click, so the store shows 'Bills' while
  // the field already reads 'Bills to pay'. The id that is read next must survive the second save.
  await expect.poll(() => stored().at(-1)?.[1]).toBe('Bills')
  const bills = stored().at(-1)?.[0]
  await button('Save').click()
  await expect.poll(() => stored().at(-1)).toEqual([bills, 'Bills to pay'])
  expect(stored().filter(([, name]) => String(name).startsWith('Bills'))).toHaveLength(1)
})

test('if the server refuses a change, the user loses neither the edit nor the list', async () => {
  const { app, signIn, agent, dialog, open, button, names, stored } = await openCategories()
  const { faults } = app.backend
  const before = stored()
  await signIn()
  await agent.open()
  // The endless count keeps loading broken until mendLoading is called, however often the dialog
  // asks.
  const mendLoading = faults.plan(`GET ${PATH}`, { answer: json({}, 500) }, Number.POSITIVE_INFINITY)
  await open()
  await dialog().getByText('Your categories could not be loaded.').waitFor()
  expect([await names().count(), await button('Save').count()]).toEqual([0, 0])
  mendLoading()
  await button('Try again').click()

  await names().first().fill('Soon')
  // Without a count the fault refuses a single save, so the next click on the same button succeeds
  // with the text that stayed in the field.
  faults.plan(`PUT ${PATH}`, { answer: json({}, 500) })
  await button('Save').click()
  await dialog().getByRole('alert').filter({ hasText: 'could not be saved' }).waitFor()
  expect(await names().first().inputValue()).toBe('Soon')
  expect(stored()).toEqual(before)

  await button('Save').click()
  await dialog().getByText('Saved', { exact: true }).waitFor()
  expect(stored()[0]?.[1]).toBe('Soon')
})
