import { expect, test } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { openTodoFeed } from '#tests/support/open-agent-home.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { TodosToReopen } from './todos-to-reopen.ts'

const CATEGORIES = 'GET /api/inbox-brain/persona/structured/classification-categories'
const REKEY = 'POST /api/velmora-agent/rekey-todo-messages'
const UPDATE = 'POST /api/velmora-agent/update-todo'

test("the user's change of a to-do stays visible while the server still sends the old state", async () => {
  const { home, todos, todo, backend, untilWaiting } = await openTodoFeed()
  const readStatus = async () => (await home.getTodoById(todo.id))?.status
  home.openTodos(1)
  await untilWaiting()
  // The planned answer accepts the change without making it, so the server goes on sending the
  // to-do as it was.
  backend.faults.plan(UPDATE, { answer: ok() })
  await home.updateTodo(todo.id, 'completed')
  // Nothing was written since.
  const shown = (await home.getCachedTodos()).todos.find(({ id }) => id === todo.id)
  expect(shown?.status).toBe('completed')
  backend.faults.plan(CATEGORIES, { answer: ok({ categories: [{ id: 'Bills' }] }) })
  await home.refreshTaxonomy()
  expect(await readStatus()).toBe('completed')
  // Every round stores a new list with the old status. The user's change has to be laid over each
  // of them, not just the first.
  for (let round = 0; round < 5; round++) {
    todos.put({ ...todo, text: `Round ${round}` })
    await waitFor('the snapshot', async () => (await home.getTodoById(todo.id))?.text === `Round ${round}`)
    expect(await readStatus()).toBe('completed')
  }
  // Once a list requested after the change shows the same status, the change is forgotten.
  // Otherwise it would hide the `active` that the server sends next.
  todos.answer(todo.id, 'completed')
  await waitFor('the server to catch up', async () => {
    const { snapshotVersion } = await home.getCachedTodos()
    return snapshotVersion === todos.version
  })
  todos.answer(todo.id, 'active')
  await waitFor('the newer state of the server', async () => (await readStatus()) === 'active')

  // A change can be refused by the HTTP status or by a status other than 0 in the body. Both have
  // to be undone.
  for (const answer of [json({}, 500), json({ status: 7, message: 'No' })]) {
    const held = Promise.withResolvers<void>()
    backend.faults.plan(UPDATE, { heldUntil: held.promise, answer })
    const refused = expect(home.updateTodo(todo.id, 'completed')).rejects.toThrow()
    // A list that arrives while the change is still being sent shows it as completed. The refusal
    // then has to bring back the old status in the cache too.
    todos.put({ ...todo, text: 'Meanwhile' })
    await waitFor('the snapshot', async () => (await readStatus()) === 'completed')
    held.resolve()
    await refused
    await waitFor('the to-do to be active again', async () => (await readStatus()) === 'active')
  }
})

test('a to-do that is completed and reopened at once is not shown as completed in between', async () => {
  const { home, todos, todo, backend, untilWaiting } = await openTodoFeed()
  home.openTodos(1)
  await untilWaiting()
  // A list from before the change is still on its way.
  const categories = Promise.withResolvers<void>()
  // Opening the page may have requested categories already, so only a request beyond this count
  // shows that the new list has come in.
  const asked = backend.requests.to(CATEGORIES).length
  backend.faults.plan(CATEGORIES, { heldUntil: categories.promise })
  todos.put({ ...todo, text: 'Before' })
  await waitFor('the list', () => backend.requests.to(CATEGORIES).length > asked)
  await home.updateTodo(todo.id, 'completed')
  const sent = Promise.withResolvers<void>()
  backend.faults.plan(UPDATE, { heldUntil: sent.promise })
  const opened = home.updateTodo(todo.id, 'active')
  // The late list still says `active`, which equals the user's second change. It must not settle
  // that change, because it was requested before it: the next list says `completed` and would then
  // be shown as it is.
  categories.resolve()
  const read = async () => {
    const list = await home.getCachedTodos()
    return { version: list.snapshotVersion, status: list.todos.find(({ id }) => id === todo.id)?.status }
  }
  await waitFor('the list from in between', async () => (await read()).version === todos.version)
  // The second change is still held, so the server has the to-do completed while the window
  // already sees it active.
  expect(todos.get(todo.id)?.status).toBe('completed')
  expect((await read()).status).toBe('active')
  sent.resolve()
  await opened
})

test('a to-do whose mail could not be moved is reopened, even if it is completed later, unless the user has changed it since', async () => {
  const clock = manualClock()
  const { home, todos, todo, backend } = await openTodoFeed({ clock })
  const status = () => todos.get(todo.id)?.status
  const completeAfter = (mailChangedAtMs: number) => home.updateTodo(todo.id, 'completed', mailChangedAtMs)
  todos.answer(todo.id, 'completed')
  backend.faults.plan(UPDATE, { answer: json({}, 500) })
  // The number is the time of the mail change that failed. It tells later calls which completion
  // belongs to that change.
  const reopened = home.reopenTodo(todo.id, 10)
  await waitFor('the next try', () => clock.armedDelays().length > 0)
  // Only now the window reports that the mail was archived.
  await expect(completeAfter(10)).rejects.toThrow('mail_change_refused')
  await clock.advance(2000)
  await reopened
  // The refusal is remembered after the reopening has succeeded, so a late report of the same mail
  // change cannot complete the to-do again.
  await expect(completeAfter(10)).rejects.toThrow('mail_change_refused')
  expect(status()).toBe('active')

  // The mail is archived once more, and the refusal arrives while the server completes the to-do.
  const asked = backend.requests.to(UPDATE).length
  const held = Promise.withResolvers<void>()
  backend.faults.plan(UPDATE, { heldUntil: held.promise })
  // 20 is later than the refused 10, so this is a new mail change and the completion is sent.
  const completed = completeAfter(20)
  await backend.requests.waitFor(UPDATE, asked + 1)
  await home.reopenTodo(todo.id, 20)
  held.resolve()
  await completed
  // The first request completes the to-do, the second opens it again.
  await backend.requests.waitFor(UPDATE, asked + 2)
  await waitFor('the to-do', () => status() === 'active')

  // These changes carry no mail time, so they are the user's own. The last one has to outlast a
  // mail change that fails afterwards.
  for (const answer of ['completed', 'dismissed']) await home.updateTodo(todo.id, answer)
  await home.reopenTodo(todo.id, 30)
  expect(status()).toBe('dismissed')
})

test('a to-do that the user dismisses before its server can be told to open it again stays dismissed', async () => {
  const clock = manualClock()
  const { home, todos, todo, backend } = await openTodoFeed({ clock })
  todos.answer(todo.id, 'completed')
  backend.faults.plan(UPDATE, { answer: json({}, 500) })
  const reopened = home.reopenTodo(todo.id, 10)
  await waitFor('the next try', () => clock.armedDelays().length > 0)
  // The user decides while the next try is waiting for its timer. When the timer fires, that try
  // must not overwrite the decision.
  await home.updateTodo(todo.id, 'dismissed')
  await clock.advance(2000)
  await reopened
  expect(todos.get(todo.id)?.status).toBe('dismissed')
})

test('a to-do whose mail could not be moved is reopened, however long the server was unreachable', async () => {
  const clock = manualClock()
  const { home, todos, todo, backend } = await openTodoFeed({ clock })
  todos.answer(todo.id, 'completed')
  // The first request and 69 further tries use up the 70 failures, so the 70th further try is the
  // first to get through. Giving up after fewer tries would leave the to-do completed.
  backend.faults.plan(UPDATE, { answer: json({}, 503) }, 70)
  void home.reopenTodo(todo.id, 0)
  for (let tries = 1; tries <= 70; tries++) {
    await waitFor('the next try', () => clock.armedDelays().length > 0)
    await clock.advance(60_000)
  }
  await waitFor('the to-do', () => todos.get(todo.id)?.status === 'active')
})

test('a to-do whose mail could not be moved is reopened after a restart of the application', async () => {
  const { home, todos, todo, backend, start, userDataPath } = await openTodoFeed()
  // A second store on the same folder shows what is really on the disk, apart from what the
  // running application remembers.
  const kept = new TodosToReopen(userDataPath)
  kept.openForUser('ada')
  todos.answer(todo.id, 'completed')
  const held = Promise.withResolvers<void>()
  backend.faults.plan(UPDATE, { heldUntil: held.promise, answer: json({}, 500) })
  void home.reopenTodo(todo.id, 0)
  await backend.requests.waitFor(UPDATE)
  await expect.poll(() => kept.read()).toEqual([[todo.id, 0]])
  // Stopped before the failure arrives, so the reopening can only come from the stored entry after
  // the next start.
  home.stop()
  held.resolve()
  start()
  await waitFor('the to-do', () => todos.get(todo.id)?.status === 'active')
  // The entry goes once the to-do is open. If it stayed, a later start would try again.
  await expect.poll(() => kept.read()).toEqual([])
})

test('changed categories are added to the cached to-dos, and nothing else changes', async () => {
  const { home, backend, untilWaiting, start } = await openTodoFeed()
  home.openTodos(1)
  await untilWaiting()
  home.closeTodos()
  const before = await home.getCachedTodos()
  home.heard.length = 0
  // Three refreshes must not tell the windows anything: one with the same categories, one that
  // fails, and one whose answer is a page of HTML instead of categories.
  await home.refreshTaxonomy()
  backend.faults.plan(CATEGORIES, { answer: json({}, 500) })
  await home.refreshTaxonomy()
  backend.faults.plan(CATEGORIES, { answer: json('<p>Sign in to this network</p>') })
  await home.refreshTaxonomy()
  expect(home.heard).toEqual([])
  backend.faults.plan(CATEGORIES, { answer: ok({ categories: [{ id: 'Bills' }] }) })
  await home.refreshTaxonomy()
  expect(home.heard).toEqual([['onTodosUpdated', null]])
  // The id is stored in lower case and the missing fields are filled in.
  const categories = [{ id: 'bills', name: '', description: '', collapseView: false, order: 0 }]
  expect(await home.getCachedTodos()).toEqual({ ...before, taxonomy: { categories, isDefault: true } })

  home.stop()
  const next = start()
  // After a restart no categories are known in memory, so a failed request must leave those in the
  // cache alone.
  backend.faults.plan(CATEGORIES, { answer: json({}, 500) })
  await next.refreshTaxonomy()
  expect((await next.getCachedTodos()).taxonomy?.categories).toEqual(categories)
})

test('a to-do follows its moved message, on the device and on the server', async () => {
  const { home, todos, todo, backend, untilWaiting } = await openTodoFeed()
  todos.put({ ...todo, metadata: { ...todo.metadata, message_id: 'imap:INBOX:7' } })
  home.openTodos(1)
  await untilWaiting()
  // With the feed closed, no new list can replace the cached to-do, so its new reference can only
  // come from the call below.
  home.closeTodos()
  const moves = [{ oldId: 'imap:INBOX:7', newId: 'imap:Archive:3' }]
  backend.faults.plan(REKEY, { answer: json({}, 500) })
  await home.rekeyMovedImapMessages(moves)
  expect((await home.getTodoById(todo.id))?.meta.messageId).toBe('imap:Archive:3')
  // The device has followed the move already although the server failed. The same moves can be
  // sent again, and this time they reach the server.
  await home.rekeyMovedImapMessages(moves)
  expect(todos.get(todo.id)?.metadata.message_id).toBe('imap:Archive:3')
  await home.rekeyMovedImapMessages([])
  // The failed and the repeated request make two. An empty list of moves sends nothing.
  expect(backend.requests.to(REKEY)).toHaveLength(2)
})
