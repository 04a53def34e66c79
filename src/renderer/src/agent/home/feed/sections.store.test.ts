/*
 * Checks how the home store turns to-dos and categories into sections, rows and subgroup
 * summaries. The tests open the home at a fixed time, put to-dos and, where needed, the user's own
 * categories on the shell, and read the result back. The first ones compare each section as a line
 * with its label and ids. The last two follow subgroups, including how often a summary is
 * requested from the server.
 */
import { expect, test } from 'vitest'
import type { AgentTodo, TodoCategory, TodoTaxonomy } from '#shared/types/agent-todo.ts'
import { exampleTodo } from '#tests/support/example-todo.ts'
import { openHeldHome } from '#tests/support/store/held-home.ts'

const NOW = '2026-03-11T12:00:00Z'
/**
 * Two hours before NOW, so that the default change times, one minute apart, still lie in the past
 * in these short lists.
 */
const TEN = Date.parse('2026-03-11T10:00:00Z')

/** Creates to-dos whose text is their id. Each is newer than the previous one. */
const todosOf = (...fields: readonly Partial<AgentTodo>[]): readonly AgentTodo[] =>
  fields.map((todo, index) =>
    exampleTodo({ updatedAt: new Date(TEN + index * 60_000).toISOString(), text: todo.id ?? '', ...todo }),
  )

/**
 * The position among the arguments becomes the order. It is written after the spread, so an order
 * given in a category has no effect.
 */
const ownCategories = (...categories: readonly (Partial<TodoCategory> & { id: string })[]): TodoTaxonomy => ({
  isDefault: false,
  categories: categories.map((category, order) => ({
    name: '',
    description: '',
    collapseView: false,
    ...category,
    order,
  })),
})

const openList = (todos: readonly AgentTodo[], taxonomy: TodoTaxonomy | null = null) => {
  // The spaces around the digest are there on purpose: the test for subgroups expects the summary
  // without them.
  const opened = openHeldHome({ now: NOW, answers: { homeSubgroupDigest: { digest: ' Three bills ' } } })
  opened.home.shell.todosTaxonomy = taxonomy
  opened.home.shell.setTodos(todos)
  const { home } = opened
  return {
    ...opened,
    // This is a function, so each call reads the sections as they are after the latest change to
    // the store.
    lines: () =>
      home.todoSections.map(({ label, todos }) => `${label}: ${todos.map(({ id }) => id).join(' ')}`),
  }
}

const MEETING = { kind: 'calendar', category: 'upcoming' }

test('to-dos are grouped by category, with the newest first and meetings sorted by time', () => {
  const { lines } = openList(
    todosOf(
      { id: 'old', updatedAt: '2026-03-09T23:59:00Z' },
      { id: 'yesterday', updatedAt: '2026-03-10T00:00:00Z' },
      { id: 'new' },
      { id: 'late', ...MEETING, startTime: '2026-03-11T16:00:00Z' },
      { id: 'early', ...MEETING, startTime: '2026-03-11T13:00:00Z' },
      { id: 'day', ...MEETING, startTime: '2026-03-11', isAllDay: true },
      { id: 'over', ...MEETING, startTime: '2026-03-11T10:00:00Z' },
      { id: 'about', ...MEETING },
      { id: 'news', category: 'cleanup' },
      { id: 'plot', category: 'site', categoryLabel: 'Building site' },
      { id: 'gone', status: 'dismissed' },
      { id: 'answered', status: 'stale', staleReason: 'outbound_replied', updatedAt: '2026-03-11T08:00:00Z' },
      { id: 'done', status: 'completed' },
      { id: 'met', ...MEETING, startTime: '2026-03-11T08:00:00Z', status: 'completed' },
      { id: 'long done', status: 'completed', updatedAt: '2026-03-01T08:00:00Z' },
    ),
  )
  // NOW is a Wednesday, so the range of days begins on Tuesday: “old” misses it by one minute and
  // “long done” by days. “over” is an open meeting that has passed, whereas “met” is completed and
  // therefore stays. “about” has no start time and lands among the ordinary to-dos. Completed ones
  // are ordered by their last change: 10:13, 10:12 and 8:00.
  expect(lines()).toEqual([
    'Upcoming: day early late',
    'Needs you: about new yesterday',
    'Building site: plot',
    'Clean up: news',
    'Done: met done answered',
  ])
})

test("the user's own categories decide order, names and whether meetings show", () => {
  const todos = todosOf(
    { id: 'a' },
    { id: 'b', category: 'fyi' },
    { id: 'c', category: 'site' },
    { id: 'd', category: 'sold' },
    { id: 'e', ...MEETING, startTime: '2026-03-11T13:00:00Z' },
    { id: 'f', ...MEETING, startTime: '2026-03-11T13:00:00Z', status: 'completed' },
  )
  const taxonomy = ownCategories(
    { id: 'site', name: 'Site' },
    { id: 'fyi', name: 'Good to know' },
    { id: 'needs_you', name: 'Mine' },
  )
  const { home, lines } = openList(todos, taxonomy)
  // Neither the open meeting nor the completed one shows, because the user's list has no category
  // for them. “sold” is not in the list either, but its to-do is kept in a section at the end,
  // named after the key.
  expect(lines()).toEqual(['Site: c', 'Good to know: b', 'Mine: a', 'sold: d'])
  expect(home.todoSections.filter(section => section.deletedFromTaxonomy).map(({ key }) => key)).toEqual([
    'sold',
  ])
  // Only the names change here, so the labels must come from the current categories and not from
  // an earlier result.
  home.shell.todosTaxonomy = {
    ...taxonomy,
    categories: taxonomy.categories.map(own => ({ ...own, name: 'New' })),
  }
  expect(lines().slice(0, 3)).toEqual(['New: c', 'New: b', 'New: a'])
})

test('a dismissed to-do stays until the server has answered', () => {
  const { home, lines } = openList(todosOf({ id: 'a', status: 'dismissed' }, { id: 'b' }))
  home.pendingTodoIds = new Set(['a'])
  // “b” comes first because it is a minute newer than “a”.
  expect(lines()).toEqual(['Needs you: b a'])
  home.pendingTodoIds = new Set()
  expect(lines()).toEqual(['Needs you: b'])
})

test('subgroups collapse their rows, and the remaining rows follow', async () => {
  const bill = { category: 'cleanup', subcategory: 'bills', subcategoryLabel: 'Bills' }
  const from = (...senders: readonly string[]) =>
    senders.map((sender, index) => ({
      ...bill,
      id: `bill ${index}`,
      meta: { from: `${sender} <x@example.com>` },
    }))
  const taxonomy = ownCategories({ id: 'cleanup', name: 'Clean up', collapseView: true })
  const { home, takeCalls } = openList(
    todosOf({ id: 'rest', category: 'cleanup' }, ...from('Dora', 'Cem', 'ann', 'Ann', 'Bo')),
    taxonomy,
  )
  const rows = () => {
    const [section] = home.todoSections
    if (!section) throw new Error('There is no section')
    return { section, rows: home.sectionRows(section) }
  }
  const heads = () =>
    rows().rows.map(row =>
      'subheader' in row ? `${row.label}: ${home.subgroupDisplaySummary(row)}` : row.id,
    )
  // From the newest on, the senders are Bo, Ann, ann, Cem and Dora. “Ann” and “ann” count as one,
  // and three names are shown, so Dora is left out.
  expect(heads()).toEqual(['Bills: 5 conversations · Bo, Ann, Cem', 'Other: 1 conversation · rest'])

  const [bills, other] = rows().rows
  if (!bills || !other || !('subheader' in bills) || !('subheader' in other)) throw new Error('No subgroup')
  home.toggleSection(other.key)
  expect(heads().slice(1)).toEqual(['Other: 1 conversation · rest', 'rest'])
  // The to-do passed in has the id but not the subcategory, so it has to be found among the rows
  // of the section by its id.
  const isShown = (id: string) => home.isTodoInExpandedSubgroup(rows().section, exampleTodo({ id }))
  expect(['rest', 'bill 0'].map(isShown)).toEqual([true, false])

  // Two requests at the same time and a third one after the answer must lead to a single call.
  await Promise.all([
    home.ensureSubgroupDigest(rows().section, bills),
    home.ensureSubgroupDigest(rows().section, bills),
  ])
  await home.ensureSubgroupDigest(rows().section, bills)
  expect(heads()[0]).toBe('Bills: Three bills')
  expect(takeCalls().filter(name => name === 'homeSubgroupDigest')).toHaveLength(1)
  // This leaves “rest” and the bills from Dora and Cem. The digest was written for five bills, so
  // the heading returns to the count and the senders.
  home.shell.setTodos(home.shell.todos.slice(0, 3))
  expect(heads()[0]).toBe('Bills: 2 conversations · Cem, Dora')

  // The server can use the same key as the rows without a subgroup.
  home.shell.setTodos(home.shell.todos.map(todo => ({ ...todo, subcategory: todo.subcategory && '__other' })))
  // The bills keep their heading, and “rest” follows without a second heading for the same key.
  expect(heads()).toEqual(['Bills: 2 conversations · Cem, Dora', 'bill 1', 'bill 0', 'rest'])
})

test('a summary that the server does not provide is not requested with every redraw', async () => {
  // The answer is read anew for each request, so the test can change it between two rounds.
  let answer: unknown
  const { home, takeCalls, wait } = openHeldHome({ now: NOW, answers: { homeSubgroupDigest: () => answer } })
  home.shell.todosTaxonomy = ownCategories({ id: 'cleanup', name: 'Clean up', collapseView: true })
  home.shell.setTodos(todosOf({ id: 'bill', category: 'cleanup', subcategory: 'bills' }))
  const countRequests = async (): Promise<number> => {
    const [section] = home.todoSections
    const [bills] = section ? home.sectionRows(section) : []
    if (!section || !bills || !('subheader' in bills)) throw new Error('No subgroup')
    // Waiting for each call means that no request is still under way at the next one, so it is the
    // remembered outcome that prevents a repeat.
    for (let drawing = 0; drawing < 3; drawing++) await home.ensureSubgroupDigest(section, bills)
    return takeCalls().filter(name => name === 'homeSubgroupDigest').length
  }
  expect(await countRequests()).toBe(1)
  await wait(60)
  answer = { digest: '' }
  // After a missing answer, the wait permits one new request. An empty digest counts as an answer,
  // so the next wait leads to none.
  expect(await countRequests()).toBe(1)
  await wait(60)
  expect(await countRequests()).toBe(0)
})
