import { expect, test } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { openTodoFeed } from '#tests/support/open-agent-home.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const CATEGORIES = 'GET /api/inbox-brain/persona/structured/classification-categories'
const WAIT = 'GET /api/velmora-agent/suggested-todos/wait'
const TODOS = 'GET /api/velmora-agent/suggested-todos'

test('an open home page shows each change at once, and a start without a network shows the last to-dos', async () => {
  const { home, todos, todo, start, backend, untilWaiting } = await openTodoFeed()
  expect(await home.getCachedTodos()).toMatchObject({ todos: [], source: 'empty', refreshState: 'loading' })
  home.openTodos(3)
  await untilWaiting()
  const first = await home.getCachedTodos()
  expect(first).toMatchObject({ snapshotVersion: todos.version, refreshState: 'ready', openGeneration: 3 })
  expect(first.todos.length).toBeGreaterThan(0)
  expect(first.taxonomy?.categories.length).toBeGreaterThan(0)

  todos.put({ ...todo, text: 'Call Grace' })
  await waitFor('the change', async () => (await home.getTodoById(todo.id))?.text === 'Call Grace')
  home.stop()
  await backend.close()
  const restarted = start()
  restarted.openTodos(1)
  const cached = await restarted.getCachedTodos()
  expect(cached.todos.map(({ id }) => id)).toEqual(first.todos.map(({ id }) => id))
  await waitFor('the failure to show', async () => {
    const { refreshState } = await restarted.getCachedTodos()
    return refreshState === 'unavailable'
  })
  expect(await restarted.getCachedTodos()).toEqual({ ...cached, refreshState: 'unavailable' })
})

test('nothing is requested while the window is hidden, the machine sleeps or its screen is locked', async () => {
  const { home, todo, backend, untilWaiting, untilAlone } = await openTodoFeed()
  home.setWindowVisible(false, 'blur')
  home.openTodos(1)
  home.setWindowVisible(true, 'show')
  await untilWaiting()
  const pauses = [
    [() => home.setWindowVisible(false, 'blur'), () => home.setWindowVisible(true, 'focus')],
    [() => home.setWindowVisible(false, 'minimize'), () => home.setWindowVisible(true, 'restore')],
    [() => home.setSystemActive('suspend', false), () => home.setSystemActive('suspend', true)],
    [() => home.setSystemActive('lock', false), () => home.setSystemActive('lock', true)],
  ] as const
  for (const [pause, resume] of pauses) {
    const before = backend.requests.to(TODOS).length
    pause()
    await untilAlone()
    resume()
    await untilWaiting()
    expect(backend.requests.to(TODOS)).toHaveLength(before + 1)
  }

  const waitsBefore = backend.requests.to(WAIT).length
  for (let change = 0; change < 10; change++) home.setWindowVisible(change % 2 === 1, 'focus')
  await backend.requests.waitFor(WAIT, waitsBefore + 1)
  await untilWaiting()
  home.setSystemActive('suspend', false)
  home.setSystemActive('lock', false)
  await untilAlone()
  const asked = backend.requests.to(TODOS).length + backend.requests.to(WAIT).length
  home.setSystemActive('lock', true)
  home.openTodos(2)
  await home.updateTodo(todo.id, 'completed')
  expect(backend.requests.to(TODOS).length + backend.requests.to(WAIT).length).toBe(asked)
  home.setWindowVisible(true, 'focus')
  await untilWaiting()
})

test('a server that answers without news, or fails, is asked less and less often', async () => {
  const clock = manualClock()
  const { home, backend, todos, todo } = await openTodoFeed({ clock })
  const { version } = todos
  const cases = [
    [ok({ changed: false, snapshot_version: version }), [5, 10, 15, 20, 25, 30, 30], 4],
    [ok({ changed: true, snapshot_version: version, todos: [todo] }), [5, 10, 20, 40, 60, 60], 1],
    [json({}, 503), [2, 4, 8, 16, 32, 60, 60], 1],
    // A gateway's page says nothing about the user.
    [{ status: 403, headers: {}, body: '<p>Forbidden</p>' }, [2, 4], 1],
  ] as const
  for (const [answer, waitsS, requestsBefore] of cases) {
    const before = backend.requests.to(WAIT).length
    const withdraw = backend.faults.plan(WAIT, { answer }, 100)
    home.openTodos(1)
    for (const waitS of waitsS) {
      await waitFor(`a pause of ${waitS} s`, () => clock.armedDelays()[0] === waitS * 1000)
      await clock.advance(waitS * 1000)
    }
    await waitFor('the last pause', () => clock.armedDelays().length === 1)
    expect(backend.requests.to(WAIT)).toHaveLength(before + requestsBefore + waitsS.length)
    home.closeTodos()
    expect(clock.armedDelays()).toEqual([])
    withdraw()
  }
})

test('a refusal stops the feed until the home is opened again', async () => {
  const { home, backend, untilWaiting } = await openTodoFeed()
  backend.faults.plan(TODOS, { answer: json({}, 403) })
  home.openTodos(1)
  await waitFor('the refusal', () => home.heard.some(([name]) => name === 'onTodosAuthFailed'))
  home.setWindowVisible(false, 'blur')
  home.setWindowVisible(true, 'focus')
  home.refreshTodosNow()
  expect(backend.requests.to(TODOS)).toHaveLength(1)
  home.openTodos(2)
  await untilWaiting()
})

test('a home page that was closed too early requests all to-dos when it opens again', async () => {
  const { home, backend, untilWaiting } = await openTodoFeed()
  home.openTodos(1)
  await untilWaiting()
  const held = Promise.withResolvers<void>()
  backend.faults.plan(TODOS, { heldUntil: held.promise })
  home.refreshTodosNow()
  await backend.requests.waitFor(TODOS, 2)
  home.closeTodos()
  held.resolve()
  home.openTodos(2)
  await backend.requests.waitFor(TODOS, 3)
})

test('to-dos that were requested for one user never reach another one', async () => {
  const { home, backend, untilWaiting } = await openTodoFeed()
  home.openTodos(1)
  await untilWaiting()
  const ofAda = await home.getCachedTodos()
  const held = Promise.withResolvers<void>()
  backend.faults.plan(TODOS, { heldUntil: held.promise })
  home.refreshTodosNow()
  await backend.requests.waitFor(TODOS, 2)
  home.stop()
  home.startForUser('grace')
  expect((await home.getCachedTodos()).todos).toEqual([])

  const asked = backend.requests.to(CATEGORIES).length
  backend.faults.plan(CATEGORIES, { heldUntil: held.promise, answer: ok({ categories: [{ id: 'bills' }] }) })
  const refreshed = home.refreshTaxonomy()
  await backend.requests.waitFor(CATEGORIES, asked + 1)
  home.startForUser('ada')
  held.resolve()
  await refreshed
  expect(await home.getCachedTodos()).toEqual({ ...ofAda, refreshState: 'loading' })
})

test('to-dos are never replaced by a damaged answer', async () => {
  const { home, backend, untilWaiting } = await openTodoFeed()
  home.openTodos(1)
  await untilWaiting()
  const { todos } = await home.getCachedTodos()
  for (const [endpoint, answer] of [
    [TODOS, json('<p>Sign in to this network</p>')],
    [TODOS, ok()],
    [WAIT, ok({ changed: true, todos: [] })],
  ] as const) {
    home.closeTodos()
    const asked = backend.requests.to(endpoint).length
    backend.faults.plan(endpoint, { answer })
    if (endpoint === TODOS) {
      home.setWindowVisible(false, 'hide')
      home.setWindowVisible(true, 'show')
    }
    home.openTodos(1)
    await backend.requests.waitFor(endpoint, asked + 1)
    await waitFor('the answer', async () => (await home.getCachedTodos()).refreshState === 'unavailable')
    expect((await home.getCachedTodos()).todos).toEqual(todos)
  }
})
