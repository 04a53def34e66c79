// Which to-do the preview shows, and how the arrow keys and the end of a to-do move it on.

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
  /** The rows that the user can see, from top to bottom. */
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
    // Its section or subgroup is folded: what can be seen next to it follows.
    const ordered = actions.todoSections.value.flatMap(inScreenOrder)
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

    /** 1 goes down, -1 up. Answers whether another to-do shows now. */
    navigateTodos(direction: 1 | -1): boolean {
      const target = state.previewRailVisible ? findTarget(direction) : undefined
      if (!target) return false
      state.previewTodoId = target.id
      track('agent_todo_opened', { source: 'keyboard' })
      return true
    },

    /** Ids of the rows below and above. Taken before a to-do leaves the list. */
    previewFallbacksFor({ id }: AgentTodo): readonly string[] {
      const index = indexOf(id)
      if (index < 0) return []
      const rows = navigableTodos.value
      return [rows[index + 1], rows[index - 1]].flatMap(row => row?.id ?? [])
    },
    /** The first of them that is still to be seen. */
    nextPreviewFrom: ({ id }: AgentTodo, fallbacks: readonly string[]): string | null =>
      fallbacks.find(fallback => fallback !== id && indexOf(fallback) >= 0) ?? null,
  }
}

const isTodo = (row: SectionRow): row is AgentTodo => !isSubheaderRow(row)

const inScreenOrder = ({ todos, subgroups }: FeedSection): readonly AgentTodo[] =>
  subgroups ? [...subgroups.groups.flatMap(group => group.todos), ...subgroups.ungrouped] : todos
