/*
 * Splits the to-dos of a section by subcategory in one pass, leaving those without one in
 * `ungrouped`.
 */
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { FeedSubgroup, FeedSubgroups } from './state.ts'

/** Subgroups and rows keep the order of the section. */
export const buildSubgroups = (todos: readonly AgentTodo[]): FeedSubgroups => {
  const ungrouped: AgentTodo[] = []
  // A `Map` iterates in insertion order, so a subgroup stands where its first to-do did, and that
  // to-do also supplies the label.
  const groups = new Map<string, FeedSubgroup & { todos: AgentTodo[] }>()
  for (const todo of todos) {
    const key = todo.subcategory
    const group = key ? groups.get(key) : undefined
    if (!key) ungrouped.push(todo)
    else if (group) group.todos.push(todo)
    else groups.set(key, { key, label: todo.subcategoryLabel || key, todos: [todo] })
  }
  return { ungrouped, groups: [...groups.values()] }
}
