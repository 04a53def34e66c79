// Reads the agent's plan from its call.

import { isRecord, listOf, textOf } from '#shared/outside-values.ts'
import type { WebToolCall } from '../session/types.ts'
import { parseArgs } from '../steps/tool-call.ts'

export type PlanItemState = 'pending' | 'running' | 'done' | 'cancelled'

export type PlanItem = Readonly<{ key: string; content: string; state: PlanItemState }>

/**
 * Both spellings of a running step are accepted, and an empty status counts as not started.
 */
const STATES: ReadonlyMap<string, PlanItemState> = new Map<string, PlanItemState>([
  ['completed', 'done'],
  ['done', 'done'],
  ['in_progress', 'running'],
  ['in-progress', 'running'],
  ['pending', 'pending'],
  ['', 'pending'],
])

/** Long enough to distinguish items without an id when the agent reorders them. */
const KEY_TEXT_LENGTH = 30

export const readPlan = (toolCall: WebToolCall): readonly PlanItem[] => {
  const { todos } = parseArgs(toolCall)
  const ids = new Set<string>()
  // Entries that are not records are dropped first, so index counts only the remaining ones.
  return listOf(Array.isArray(todos) ? todos.filter(isRecord) : []).map((todo, index) => {
    const content = textOf(todo.content)
    const id = textOf(todo.id)
    // Keys must differ within a plan. If a second item "Read" repeats the id "a" at index 1, its
    // key is "1-Read".
    const key = id && !ids.has(id) ? id : `${index}-${content.slice(0, KEY_TEXT_LENGTH)}`
    ids.add(id)
    // An unknown status such as "blocked" shows as cancelled.
    return { key, content, state: STATES.get(textOf(todo.status)) ?? 'cancelled' }
  })
}
