import type { AgentTodo, TodoTaxonomy } from '#shared/types/agent-todo.ts'

const CATEGORY_DIAG_MAX_KEYS = 12
const UNTAGGED = 'untagged'

/**
 * Describes for the log how many to-dos each category has. It shows whether the server uses categories that the user
 * does not have.
 */
export const describeTodoCategoryDistribution = (
  todos: readonly AgentTodo[],
  taxonomy: TodoTaxonomy | null,
  keyOf = (todo: AgentTodo): string => todo.category,
): string => {
  const counts = new Map<string, number>()
  for (const todo of todos) {
    const key = keyOf(todo).toLowerCase() || UNTAGGED
    counts.set(key, (counts.get(key) ?? 0) + 1)
  }
  const keys = [...counts]
    .sort(([key, count], [otherKey, otherCount]) => otherCount - count || (key < otherKey ? -1 : 1))
    .map(([key, count]) => `${key}=${count}`)
  const shown = keys.slice(0, CATEGORY_DIAG_MAX_KEYS).join(',') || 'empty'
  const more = keys.length > CATEGORY_DIAG_MAX_KEYS ? ',…' : ''
  const kind = taxonomy?.isDefault ? 'default' : 'user'
  return [
    `tax_size:${taxonomy?.categories.length ?? '-'}`,
    `tax_kind:${taxonomy ? kind : 'unknown'}`,
    `todos:${todos.length}`,
    `distinct_keys:${keys.length}`,
    `keys:${shown}${more}`,
  ].join(' ')
}
