// Selects the to-do in the preview, and moves to another one with the arrow keys or when the to-do is done.

import { computed } from 'vue'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { FeedContext } from './context.ts'
import type { sections } from './sections.ts'
import type { FeedSection, SectionRow } from './state.ts'
import type { subgroups } from './subgroups.ts'
import { isSubheaderRow } from './subgroups.ts'

export const navigation = ({ state, shell, actions }: FeedContext<typeof sections | typeof subgroups>) => {
  const previewTodo = computed(() => shell.todos.find(({ id }) => id === state.previewTodoId) ?? null)
  /** The visible rows from top to bottom. */
  const navigableTodos = computed(() =>
    actions.todoSections.value
      .filter(({ collapsible, key }) => !collapsible || actions.isSectionExpanded(key))
      .flatMap(section => actions.sectionRows(section).filter(isTodo)),
  )
  const indexOf = (todoId: string | null): number => navigableTodos.value.findIndex(({ id }) => id === todoId)

  const findTarget = (direction: 1 | -1): AgentTodo | undefined => {
    const rows = navigableTodos.value
    const index = indexOf(state.previewTodoId)
    if (index >= 0) return rows[index + direction]
    // The section or subgroup of the to-do is collapsed, so this selects the nearest visible row.
    const ordered = actions.todoSections.value.flatMap(listInScreenOrder)
    const hidden = ordered.findIndex(({ id }) => id === state.previewTodoId)
    if (hidden < 0) return rows.at(direction === 1 ? 0 : -1)
    const visible = new Set(rows)
    return direction === 1
      ? ordered.slice(hidden + 1).find(todo => visible.has(todo))
      : ordered.slice(0, hidden).findLast(todo => visible.has(todo))
  }

  return {
    previewTodo,
    navigableTodos,
    selectPreview({ id }: AgentTodo): void {
      state.previewTodoId = id
    },
    closePreview(): void {
      state.previewTodoId = null
    },

    /** Moves down with 1 and up with -1. Returns whether another to-do shows now. */
    navigateTodos(direction: 1 | -1): boolean {
      const target = state.previewRailVisible ? findTarget(direction) : undefined
      if (!target) return false
      state.previewTodoId = target.id
      track('agent_todo_opened', { source: 'keyboard' })
      return true
    },

    /** Returns the ids of the rows below and above. Call this before the to-do leaves the list. */
    previewFallbacksFor({ id }: AgentTodo): readonly string[] {
      const index = indexOf(id)
      if (index < 0) return []
      const rows = navigableTodos.value
      return [rows[index + 1], rows[index - 1]].flatMap(row => row?.id ?? [])
    },
    /** Returns the first of these ids that is still visible. */
    nextPreviewFrom: ({ id }: AgentTodo, fallbacks: readonly string[]): string | null =>
      fallbacks.find(fallback => fallback !== id && indexOf(fallback) >= 0) ?? null,
  }
}

const isTodo = (row: SectionRow): row is AgentTodo => !isSubheaderRow(row)

const listInScreenOrder = ({ todos, subgroups }: FeedSection): readonly AgentTodo[] =>
  subgroups ? [...subgroups.groups.flatMap(group => group.todos), ...subgroups.ungrouped] : todos
