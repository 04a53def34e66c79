/*
 * Shows the category editor in a browser page, on a bridge whose server is a plain object that the
 * tests change while the editor runs. `openServer` must come first, since the editor loads its
 * list through that bridge; `showEditor` then mounts it and returns a getter for its exposed
 * methods. The tests act by mouse, keyboard or those methods, and compare the shown names with the
 * lists that the server received. Promises in `held` and `heldSaves` decide when answers arrive,
 * which lets edits, sign-outs and rewrites fall in the middle of a request.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import { provideScreenShown } from '#renderer/core/shell-host.ts'
import type { CategorySnapshot, InboxCategory } from '#shared/types/email-brain.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useEmailBrainStore } from '../brain-store.ts'
import BrainCategoriesEditor from './categories-editor.vue'

const ok = { success: true, data: true } as const
/**
 * The editor shows this message to the user, so a test looks for its text at the end of the alert.
 */
const refused = { success: false, error: { message: 'PUT failed: 500 busy' } } as const

/**
 * Derives the id from the name: "A" gets "id-A". A nameless category gets an empty id, which is
 * also how a category looks that the server has not stored yet.
 */
const category = (name: string, more: Partial<InboxCategory> = {}): InboxCategory => ({
  id: name && `id-${name}`,
  name,
  description: '',
  collapseView: false,
  ...more,
})
const LETTERS = ['A', 'B', 'C', 'D'].map(name => category(name))

/**
 * Opens a server that keeps the list like the real one: without nameless categories, with an id for each new one, and
 * in its own words.
 */
const openServer = ({ stored = LETTERS, isDefault = false } = {}) => {
  const server = {
    snapshot: {
      categories: stored,
      isDefault,
      defaultCategories: [category('Standard')],
    } as CategorySnapshot,
    saves: [] as (readonly InboxCategory[])[],
    mintedIds: 0,
    homeRefreshes: 0,
    /** All answers wait for this. */
    held: Promise.resolve(),
    /** The answers to saves wait for this too. */
    heldSaves: Promise.resolve(),
    isRefusing: false,
  }
  // Reads `isRefusing` and the data only after the wait, so a test can still change both while an
  // answer is held. A refused save therefore stores nothing and uses up no id.
  const answer = async <Data>(data: () => Data) => {
    await server.held
    return server.isRefusing ? refused : ({ success: true, data: data() } as const)
  }
  const { push } = openPageBridge({
    emailBrain: {
      getCategories: () => answer(() => server.snapshot),
      async saveCategories({ categories }) {
        // Records the list before any wait, so that a test can see that a save was sent while its
        // answer is still held. Refused saves are counted too.
        server.saves.push(categories)
        await server.heldSaves
        return answer(() => {
          // Changes the list as a server may: " Bills & fees " without an id comes back as "Bills
          // and fees" with "new-1". The editor has to recognise its own row in that answer
          // although name and id differ.
          const saved = categories
            .filter(({ name }) => name.trim() !== '')
            .map(one => ({
              ...one,
              name: one.name.trim().replaceAll('&', 'and'),
              id: one.id || `new-${++server.mintedIds}`,
            }))
          server.snapshot = { ...server.snapshot, categories: saved, isDefault: false }
          return saved
        })
      },
      // Answers with the rewritten category but leaves `snapshot` as it was, so a test that needs
      // a newer text on the server sets it itself.
      fixCategory: ({ itemId }) => answer(() => ({ category: category('Rewritten', { id: itemId }) })),
      // Only proposes a category and stores nothing. The spaces around the name check that the
      // editor trims it.
      addCategoryViaPrompt: ({ prompt }) =>
        answer(() => ({
          command: { kind: 'add_category', name: ` ${prompt} `, description: '', collapseView: true },
        })),
    },
    nativeAgent: {
      homeRefreshTaxonomy() {
        server.homeRefreshes += 1
        return ok
      },
    },
    tracking: { event: () => ok },
    log: { forward: () => ok },
  })
  // Adds `push` to the same object. A copy would cut the tests off from the handlers, which read
  // `server` at each call.
  return Object.assign(server, { push })
}

const showEditor = (cached?: CategorySnapshot, isShown = ref(true)) => {
  const editor = ref<InstanceType<typeof BrainCategoriesEditor>>()
  showComponent({
    setup() {
      provideScreenShown(() => isShown.value)
      // Fills the store before the editor is created, so that its first rendering already has the
      // known list.
      if (cached) useEmailBrainStore().categoriesCache = cached
      return () =>
        h('div', { style: { inlineSize: '640px', blockSize: '600px', overflow: 'auto' } }, [
          h(BrainCategoriesEditor, { ref: editor }),
        ])
    },
  })
  // Returns a getter, because the reference is empty until the editor is mounted and its exposed
  // state has to be read anew after each change.
  return () => {
    if (!editor.value) throw new Error('The editor does not show')
    return editor.value
  }
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const rows = page.getByRole('listitem')
const names = page.getByRole('textbox', { name: 'Name', exact: true })
const shownNames = () => names.elements().map(field => (field as HTMLInputElement).value)
const namesOf = (categories: readonly InboxCategory[] | undefined) => categories?.map(({ name }) => name)

// Leaves room for the box of 640 by 600 pixels in `showEditor`, since some tests aim the mouse at
// positions on the page.
beforeEach(() => page.viewport(900, 700))

test('rows can be reordered by mouse and by arrow keys, and the home page gets the new order', async () => {
  const server = openServer()
  const editor = showEditor()
  await expect.poll(shownNames).toEqual(['A', 'B', 'C', 'D'])
  const grip = (index: number) => rows.nth(index).getByRole('button', { name: /^Drag/ })
  // Dropping a row on itself is no change, so the list must not become dirty.
  await userEvent.dragAndDrop(grip(1), rows.nth(1))
  expect(editor().isDirty).toBe(false)
  // A row takes the place of the one it is dropped on. A goes from 0 to 2, which gives B, C, A, D;
  // then D goes from 3 to 1, which gives B, D, C, A.
  await userEvent.dragAndDrop(grip(0), rows.nth(2))
  await expect.poll(shownNames).toEqual(['B', 'C', 'A', 'D'])
  await userEvent.dragAndDrop(grip(3), rows.nth(1))
  await expect.poll(shownNames).toEqual(['B', 'D', 'C', 'A'])

  grip(3).element().focus()
  // Three steps bring A from the last place to the first, and the fourth has no effect. The focus
  // must move along with the row, or the later key presses would go elsewhere.
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{ArrowUp}{ArrowUp}')
  await expect.poll(shownNames).toEqual(['A', 'B', 'D', 'C'])
  await expect.element(grip(0)).toHaveFocus()
  await button('Save').click()
  await expect.element(page.getByText('Saved')).toBeVisible()
  expect(namesOf(server.saves[0])).toEqual(['A', 'B', 'D', 'C'])
  // The store tells the home without waiting for it, so this call can come after "Saved" shows.
  await expect.poll(() => server.homeRefreshes).toBe(1)
  expect(editor().isDirty).toBe(false)
})

test('a double click removes one category, not the next one too', async () => {
  openServer()
  showEditor()
  await expect.poll(shownNames).toEqual(['A', 'B', 'C', 'D'])
  // The first click removes B, and C moves up under the pointer. The second click must not hit C's
  // button.
  await rows.nth(1).getByRole('button', { name: 'Remove' }).dblClick()
  expect(shownNames()).toEqual(['A', 'C', 'D'])
})

test('the mouse selects text in a field, even if it quickly leaves the field', async () => {
  openServer()
  showEditor()
  await names.nth(1).fill('Invoices and receipts')
  const { right, top, height } = names.nth(1).element().getBoundingClientRect()
  const middle = top + height / 2
  await mouse('move', right - 10, middle, { isHeld: false })
  // Presses near the right end of the field and drags far past its left edge, which must select
  // the whole text. The unchanged order at the end shows that no row was dragged instead.
  await mouse('press', right - 10, middle)
  await mouse('move', 5, middle)
  await mouse('move', 4, middle)
  await expect.poll(() => getSelection()?.toString()).toBe('Invoices and receipts')
  await mouse('release', 4, middle)
  await expect.poll(shownNames).toEqual(['A', 'Invoices and receipts', 'C', 'D'])
})

test('text that is typed during a save stays, and no category is created twice', async () => {
  const server = openServer()
  const editor = showEditor()
  await button('Add a category').click()
  await button('Write it myself').click()
  await expect.element(names.nth(4)).toHaveFocus()
  await userEvent.keyboard('Bills & fees')
  // The second new row stays nameless for now, so the server will leave it out of the first save.
  await button('Add a category').click()
  await button('Write it myself').click()
  await expect.element(names.nth(5)).toHaveFocus()

  const answer = Promise.withResolvers<void>()
  // Holds the save's answer but not the request, so the edits below happen after the list was sent
  // and before the answer to it arrives.
  server.heldSaves = answer.promise
  await button('Save').click()
  await expect.poll(() => server.saves).toHaveLength(1)
  await names.nth(5).click()
  await userEvent.keyboard('Late')
  await names.nth(4).fill('Bills to pay')
  await rows.nth(0).getByRole('button', { name: 'Remove' }).click()
  answer.resolve()
  await expect.element(button('Save')).toBeVisible()
  // The answer still holds A and "Bills and fees" and lacks the nameless row. None of that may
  // undo the removal, the newer name or the row typed into meanwhile.
  expect(shownNames()).toEqual(['B', 'C', 'D', 'Bills to pay', 'Late'])
  // Edits made during the save are not stored yet, so the list stays dirty and "Saved" must not
  // show.
  expect([editor().isDirty, page.getByText('Saved').elements()]).toEqual([true, []])

  await names.nth(4).click()
  expect(await editor().save()).toBe(true)
  // The renamed row has taken over "new-1" from the first answer, so it is updated and not created
  // again. "Late" still has no id and gets the second one, which makes two in all.
  expect(server.saves[1]?.map(({ id, name }) => [id, name])).toEqual([
    ['id-B', 'B'],
    ['id-C', 'C'],
    ['id-D', 'D'],
    ['new-1', 'Bills to pay'],
    ['', 'Late'],
  ])
  expect(server.mintedIds).toBe(2)
  // Taking over the server's answer must keep the row's field, or the user would lose the focus
  // while typing.
  await expect.element(names.nth(4)).toHaveFocus()
})

test('a refused save keeps every edit, and a list without names is not sent', async () => {
  const server = openServer({ stored: [category('A')] })
  const editor = showEditor()
  await names.fill('Work')
  server.isRefusing = true
  await button('Save').click()
  await expect
    .element(page.getByRole('alert'))
    .toMatchTextContent(/could not be saved: PUT failed: 500 busy$/)
  expect([shownNames(), editor().isDirty]).toEqual([['Work'], true])
  await names.fill(' ')
  // The next edit removes the old error, so the alert checked below can only come from the second
  // attempt.
  expect(page.getByRole('alert').elements()).toEqual([])
  await button('Save').click()
  await expect.element(page.getByRole('alert')).toMatchTextContent(/a name/)
  // The one recorded save is the refused one. A list without names is stopped before it reaches
  // the server.
  expect(server.saves).toHaveLength(1)
})

test('a list that could not be loaded cannot be saved either', async () => {
  const server = openServer()
  server.isRefusing = true
  const editor = showEditor()
  await expect.element(page.getByRole('alert')).toMatchTextContent(/could not be loaded/)
  // Without a loaded list there must be no way to save, since an empty list would replace the one
  // on the server.
  expect([rows.elements(), button('Save').elements()]).toEqual([[], []])
  // The exposed methods obey the same rule and report it by their results, false and -1, without
  // throwing.
  expect([await editor().save(), editor().addCategory('X', '', false)]).toEqual([false, -1])
  server.isRefusing = false
  button('Try again').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(shownNames).toEqual(['A', 'B', 'C', 'D'])
  // "Try again" disappears once the list is there. The focus must go to something else in the page
  // and not fall back to the body.
  expect(document.activeElement).not.toBe(document.body)
  expect(server.saves).toEqual([])
})

test('a known list shows at once, and a newer one replaces only what the user has not edited', async () => {
  const server = openServer({ stored: [...LETTERS.toReversed(), category('E')] })
  const known = { categories: LETTERS, isDefault: false, defaultCategories: [] }
  const answer = Promise.withResolvers<void>()
  // The server cannot answer yet, so the names checked below, without a poll, must come from the
  // cached list.
  server.held = answer.promise
  const editor = showEditor(known)
  expect(shownNames()).toEqual(['A', 'B', 'C', 'D'])
  await rows
    .nth(0)
    .getByRole('button', { name: /rewrite/ })
    .click()
  await userEvent.keyboard('Only from clients')
  answer.resolve()
  // Nothing was edited, so the server's order is taken over and E is added. A moves from 0 to 3,
  // and the instruction begun in its row moves with it.
  await expect.poll(shownNames).toEqual(['D', 'C', 'B', 'A', 'E'])
  await expect.element(rows.nth(3).getByPlaceholder(/different/)).toHaveValue('Only from clients')
  // An instruction that was not sent is no change to the list.
  expect(editor().isDirty).toBe(false)
})

test('a list that was open behind another mode is refreshed when it is shown again', async () => {
  const server = openServer()
  const isShown = ref(false)
  showEditor(undefined, isShown)
  await expect.poll(shownNames).toEqual(['A', 'B', 'C', 'D'])
  // Changes the server alone. The editor learns of it only when the screen is shown again, which
  // makes it load the list once more.
  server.snapshot = { ...server.snapshot, categories: [category('E')] }
  isShown.value = true
  await expect.poll(shownNames).toEqual(['E'])
})

test('the user’s changes are merged with those from another device when the list is saved', async () => {
  const server = openServer({ stored: [category('A'), category('B', { description: 'New' }), category('E')] })
  const answer = Promise.withResolvers<void>()
  server.held = answer.promise
  showEditor({ categories: LETTERS, isDefault: false, defaultCategories: [] })
  await names.nth(0).fill('Mine')
  await names.nth(3).fill('My D')
  answer.resolve()
  // Compared with the known A, B, C, D, the server has a new text for B, lacks C and D, and has E.
  // The untouched C goes, but D stays because the user has edited it, and "Mine" wins over the
  // server's A.
  await expect.poll(shownNames).toEqual(['Mine', 'B', 'My D', 'E'])
  const addElsewhere = (name: string): void => {
    server.snapshot = { ...server.snapshot, categories: [...server.snapshot.categories, category(name)] }
  }
  addElsewhere('F')
  // The editor reads the list again when the window gets the focus, and F is added without loss of
  // the two edits.
  window.dispatchEvent(new Event('focus'))
  await expect.poll(shownNames).toEqual(['Mine', 'B', 'My D', 'E', 'F'])
  // No event announces G. It reaches the saved list because a save first reads the server's newest
  // list and merges it.
  addElsewhere('G')
  await button('Save').click()
  await expect.element(page.getByText('Saved')).toBeVisible()
  expect(server.saves[0]?.map(({ name, description }) => name + description)).toEqual([
    'Mine',
    'BNew',
    'My D',
    'E',
    'F',
    'G',
  ])
})

test('a save that is interrupted by a sign-out does not change the list of the next user', async () => {
  const server = openServer()
  showEditor()
  await expect.poll(shownNames).toHaveLength(LETTERS.length)
  const answer = Promise.withResolvers<void>()
  // Stops the save at its first step, the reading of the newest list. The sign-out comes before
  // anything is sent, so after the release the list must not be sent at all.
  server.held = answer.promise
  await button('Save').click()
  // Waits until the save is really under way; its button is gone for that time.
  await expect.element(button('Save')).not.toBeInTheDocument()
  server.push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  answer.resolve()
  await expect.element(button('Save')).toBeVisible()
  expect(server.saves).toEqual([])
})

test('proposed categories get unique names, and the list is limited to twenty', async () => {
  openServer({
    stored: [category('work '), ...Array.from({ length: 17 }, (_, index) => category(`${index}`))],
  })
  const editor = showEditor()
  for (const name of ['Work (2)', 'Work (3)']) {
    await button('Add a category').click()
    await userEvent.keyboard('Work{Enter}')
    await expect.element(names.last()).toHaveValue(name)
    await expect.element(names.last()).toHaveFocus()
  }
  await expect.element(page.getByText(/no more than 20/)).toBeVisible()
  expect(button('Add a category').elements()).toEqual([])
  // The limit holds for the exposed method as well, not just for the button.
  expect(editor().addCategory('X', '', false)).toBe(-1)
})

test('the assistant can rewrite only saved categories', async () => {
  const server = openServer({ isDefault: true })
  const editor = showEditor()
  const pens = page.getByRole('button', { name: /rewrite/ })
  await expect.element(page.getByText('Default list')).toBeVisible()
  // A default list is not stored for this user yet, so there is nothing on the server to rewrite.
  // The save makes the list the user's own and enables the buttons.
  await expect.element(pens.first()).toBeDisabled()
  await button('Save').click()
  await expect.element(pens.first()).toBeEnabled()
  expect(page.getByText('Default list').elements()).toEqual([])

  await pens.nth(1).click()
  await userEvent.keyboard('Shorter')
  await button('Rewrite').click()
  await expect.poll(shownNames).toEqual(['A', 'Rewritten', 'C', 'D'])
  expect(editor().isDirty).toBe(false)

  // Puts the default list into the editor only. No second save is sent, and its category cannot be
  // rewritten until it is saved.
  await button('Use the default list').click()
  await expect.poll(shownNames).toEqual(['Standard'])
  await expect.element(pens).toBeDisabled()
  expect(server.saves).toHaveLength(1)
})

test('a text that the assistant has rewritten is no unsaved change, and a newer one from the server replaces it', async () => {
  const server = openServer()
  const editor = showEditor()
  await expect.poll(shownNames).toHaveLength(LETTERS.length)
  await names.nth(1).fill('Mine')
  expect(editor().isDirty).toBe(true)
  await page
    .getByRole('button', { name: /rewrite/ })
    .nth(1)
    .click()
  await userEvent.keyboard('Shorter')
  await button('Rewrite').click()
  await expect.poll(shownNames).toEqual(['A', 'Rewritten', 'C', 'D'])
  // The rewritten text replaces the typed "Mine", and the server has it already, so nothing is
  // left to save.
  await expect.poll(() => editor().isDirty).toBe(false)

  // Keeps "id-B" explicitly, because `category` would derive "id-Elsewhere" and the editor would
  // take it for another category.
  const newest = LETTERS.with(1, category('Elsewhere', { id: 'id-B' }))
  server.snapshot = { ...server.snapshot, categories: newest }
  await names.nth(0).fill('My A')
  await button('Save').click()
  // Only the name of A counts as the user's edit. "Rewritten" does not, so the merge before the
  // save takes the server's newer text for B.
  await expect.poll(() => namesOf(server.saves[0])).toEqual(['My A', 'Elsewhere', 'C', 'D'])
})

test('a text that the assistant rewrites during a save is part of the next save', async () => {
  const server = openServer()
  const editor = showEditor()
  const answer = Promise.withResolvers<void>()
  // Only saves wait for this, so the rewrite below is answered while the first save is still open.
  server.heldSaves = answer.promise
  await button('Save').click()
  await expect.poll(() => server.saves).toHaveLength(1)
  await page
    .getByRole('button', { name: /rewrite/ })
    .nth(1)
    .click()
  await userEvent.keyboard('Shorter')
  await button('Rewrite').click()
  await expect.poll(shownNames).toEqual(['A', 'Rewritten', 'C', 'D'])
  answer.resolve()
  // The first save was sent with the old B, and its late answer must not bring that name back. The
  // second save then carries "Rewritten".
  await button('Save').click()
  await expect.poll(() => server.saves).toHaveLength(2)
  expect(namesOf(server.saves[1])).toEqual(['A', 'Rewritten', 'C', 'D'])
  await expect.poll(() => editor().isDirty).toBe(false)
})

test('the assistant can make the same edits', async () => {
  openServer()
  const editor = showEditor()
  await expect.poll(() => editor().isReady).toBe(true)
  const { moveCategory, renameCategory, setDescription, setCollapse, removeCategory } = editor()
  // None of these four does anything: the same place, a row that does not exist, a blank name and
  // a negative index. Each returns false and leaves the list clean.
  expect([moveCategory(2, 2), moveCategory(4, 0), renameCategory(0, ' '), removeCategory(-1)]).toEqual(
    Array(4).fill(false),
  )
  expect(editor().isDirty).toBe(false)
  // The calls build on each other. The target 99 is limited to the end, which gives B, C, D, A; A
  // then becomes "Last". The search for " b " ignores case and spaces and finds B at 0, and its
  // removal leaves three rows, so the new one gets index 3. Unlike a rename, adding accepts a
  // blank name, which the user can then fill in.
  expect([
    moveCategory(0, 99),
    renameCategory(3, ' Last '),
    setDescription(3, ' '),
    setCollapse(3, true),
    removeCategory(editor().findIndexByName(' b ')),
    editor().addCategory(' ', ' Text ', false),
  ]).toEqual([true, true, true, true, true, 3])
  expect(
    editor().categories.map(({ name, description, collapseView }) => [name, description, collapseView]),
  ).toEqual([
    ['C', '', false],
    ['D', '', false],
    ['Last', '', true],
    ['', 'Text', false],
  ])
  await expect.element(names.nth(3)).toHaveFocus()
})

test('a list that was shown without a network is refreshed once there is one', async () => {
  const server = openServer({ stored: [...LETTERS, category('E')] })
  server.isRefusing = true
  showEditor({ categories: LETTERS, isDefault: false, defaultCategories: [] })
  server.push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  // The refused load must not empty the known list.
  await expect.poll(shownNames).toEqual(['A', 'B', 'C', 'D'])
  server.isRefusing = false
  // Coming back online is enough to load the list again; the user does not have to ask for it.
  server.push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(shownNames).toEqual(['A', 'B', 'C', 'D', 'E'])
})
