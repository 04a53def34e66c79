/*
 * Checks the category operations of a started brain against a local backend, looking both at the
 * body that is sent and at the value that is returned. Most steps run on the backend's own
 * answers. Where a test needs a malformed one, it plans that answer for an endpoint just before
 * the call that is to receive it. What was stored is confirmed by reading the list again.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { openBrain } from '#tests/support/open-brain.ts'

const PATH = '/api/inbox-brain/persona/structured/classification-categories'

/**
 * The empty id marks a category as new: `toWireCategory` then leaves the key out, and the server
 * assigns one.
 */
const newCategory = (name: string, description = '') => ({ id: '', name, description, collapseView: false })

test('a saved list is sent complete and trimmed, and returned with the ids of the new categories', async () => {
  const { backend, start } = await openBrain()
  const brain = start()
  const before = await brain.getCategories()
  expect(before.isDefault).toBe(false)
  expect(before.defaultCategories).toHaveLength(4)
  const [first] = before.categories
  if (!first) throw new Error('The sample user has categories')

  // Three entries go in and two are sent. The name of the second trims to an empty text, so it is
  // dropped, and the blank description of Travel is left out rather than sent as an empty text.
  const saved = await brain.saveCategories({
    categories: [
      newCategory(' Travel ', ' '),
      newCategory('  '),
      { ...first, description: ' x ', collapseView: true },
    ],
  })
  expect(backend.requests.to(`PUT ${PATH}`).at(-1)?.json()).toEqual({
    categories: [
      { name: 'Travel', collapse_view: false },
      { id: first.id, name: first.name, description: 'x', collapse_view: true },
    ],
  })
  expect(saved).toEqual([
    { ...newCategory('Travel'), id: expect.stringMatching(/./) },
    { ...first, description: 'x', collapseView: true },
  ])
  expect((await brain.getCategories()).categories).toEqual(saved)

  // An empty list is answered as empty, but the next read returns the defaults with `isDefault`
  // set.
  expect(await brain.saveCategories({ categories: [] })).toEqual([])
  const { categories, defaultCategories, isDefault } = await brain.getCategories()
  expect({ categories, isDefault }).toEqual({ categories: defaultCategories, isDefault: true })
})

test("a gateway's page is never taken for a list, whether it is read or saved", async () => {
  const { backend, start } = await openBrain()
  const brain = start()
  // With status 200 the page looks like a success, so only its content can give it away.
  const answer = {
    status: 200,
    headers: { 'Content-Type': 'text/html' },
    body: '<p>Sign in to the hotel</p>',
  }
  for (const method of ['GET', 'PUT'] as const) backend.faults.plan(`${method} ${PATH}`, { answer })
  backend.faults.plan('GET /api/inbox-brain/email-skill', { answer })
  const saving = () => brain.saveCategories({ categories: [newCategory('Travel')] })
  for (const ask of [brain.getCategories, saving, brain.getSkills])
    await expect(ask()).rejects.toThrow('answered no JSON object')
})

test('a category that is rewritten by an instruction is stored at once, on the device too', async () => {
  const { backend, start } = await openBrain()
  const brain = start()
  await brain.refresh('open')
  const { category } = await brain.fixCategory({ itemId: 'site', prompt: 'Tools too' })
  expect(category).toMatchObject({ id: 'site', name: 'On site', collapseView: false })
  expect(category.description).toContain('Tools too')
  expect((await brain.getCategories()).categories).toContainEqual(category)
  // In the persona the same category is a row, whose `detail` holds the description.
  expect(await brain.readItems('todo-classification')).toContainEqual(
    expect.objectContaining({ id: 'site', detail: category.description }),
  )

  const fix = (item: object) => {
    const answer = json({ item_kind: 'row', section_id: 'todo-classification', item_id: 'site', item })
    backend.faults.plan('POST /api/inbox-brain/persona/structured/row/fix', { answer })
    return brain.fixCategory({ itemId: 'site', prompt: 'x' })
  }
  // The row has no id, so the requested one is kept. A `detail` that is not text becomes an empty
  // description, and the camel-case flag counts too.
  expect(await fix({ value: 'Bare', detail: 3, collapseView: true })).toEqual({
    category: { id: 'site', name: 'Bare', description: '', collapseView: true },
  })
  // The tags keep this row from counting as empty, so it is the missing name that fails.
  await expect(fix({ tags: ['one'] })).rejects.toThrow('row/fix returned a category row with no name')
})

test('a proposed category is not stored, and one without a name counts as none', async () => {
  const { backend, start } = await openBrain()
  const brain = start()
  const before = await brain.getCategories()
  expect(await brain.addCategoryViaPrompt({ prompt: 'school of the children' })).toEqual({
    command: {
      kind: 'add_category',
      name: 'School of the',
      description: expect.stringContaining('school of the children'),
      collapseView: false,
    },
  })
  expect(await brain.getCategories()).toEqual(before)
  // A missing category, a list, an empty name and a number as name all leave no usable name.
  for (const category of [undefined, [], { name: '' }, { name: 7 }]) {
    backend.faults.plan(`POST ${PATH}/suggest-via-prompt`, { answer: json({ category }) })
    await expect(brain.addCategoryViaPrompt({ prompt: 'x' })).rejects.toThrow('not available yet')
  }
})
