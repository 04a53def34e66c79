/*
 * Walks through a small list with the arrow keys, including from to-dos that are hidden or no
 * longer exist. The sections are fixed, and stubs decide which rows are visible, so only the
 * choice of the next row is tested. On screen the order is a, b, c, d, e, f, of which a, b and f
 * are visible.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, test } from 'vitest'
import { computed } from 'vue'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { setUpActionFile } from '#tests/support/set-up-action-file.ts'
import { createFeedContext } from './context.ts'
import { navigation } from './navigation.ts'
import type { FeedSection } from './state.ts'

const todosOf = (ids: string) => [...ids].map(id => ({ id }) as AgentTodo)

const sectionOf = (ids: string, details: Partial<FeedSection> = {}): FeedSection => ({
  key: ids,
  label: ids,
  collapsible: false,
  bulkClear: false,
  deletedFromTaxonomy: false,
  todos: todosOf(ids),
  ...details,
})

/**
 * Opens a list with the rows "a" and "b", a collapsed section with "c" and "d", and a section with "f" below its collapsed
 * subgroup of "e".
 */
const openNavigation = () => {
  setActivePinia(createPinia())
  const context = createFeedContext()
  const [e, f] = [todosOf('e'), todosOf('f')]
  const subgroups = { groups: [{ key: 'e', label: 'e', todos: e }], ungrouped: f }
  const sections = [
    sectionOf('ab'),
    sectionOf('cd', { collapsible: true }),
    sectionOf('fe', { todos: [...f, ...e], subgroups }),
  ]
  context.shell.setTodos(sections.flatMap(({ todos }) => todos))
  context.state.previewRailVisible = true
  const actions = {
    todoSections: computed(() => sections),
    // Returns only the ungrouped rows, as if each subgroup were collapsed, which hides "e".
    sectionRows: ({ todos, subgroups }: FeedSection) => subgroups?.ungrouped ?? todos,
    isSectionExpanded: () => false,
  }
  return { state: context.state, ...setUpActionFile(navigation, context, actions) }
}

// From the hidden "c", down skips "d" and "e" to reach "f", and up reaches "b". An unknown id acts
// like no selection: down starts at the first row and up at the last.
test.each([
  [null, 'a', 'f'],
  ['a', 'b', null],
  ['b', 'f', 'a'],
  ['c', 'f', 'b'],
  ['e', 'f', 'b'],
  ['f', null, 'b'],
  ['gone', 'a', 'f'],
])('from %s the arrow keys lead down to %s and up to %s', (from, below, above) => {
  const { state, navigateTodos } = openNavigation()
  const walk = (direction: 1 | -1) => {
    // Set before each step, because the previous walk has moved the selection.
    state.previewTodoId = from
    return navigateTodos(direction) ? state.previewTodoId : null
  }
  expect([walk(1), walk(-1)]).toEqual([below, above])
  state.previewRailVisible = false
  expect([walk(1), walk(-1)]).toEqual([null, null])
})
