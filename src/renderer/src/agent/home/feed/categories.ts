// Assigns to-dos to categories, which are the headings of the list. Uses the user's own categories, or else the built-in
// ones.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import { DEFAULT_LOCALE } from '#shared/locales/registry.ts'
import type { AgentTodo, TodoCategory, TodoTaxonomy } from '#shared/types/agent-todo.ts'
import { isCalendarEventRow } from './todo-facts.ts'

export const UPCOMING = 'upcoming'
const NEEDS_YOU = 'needs_you'
export const CLEANUP = 'cleanup'

/** The order of the built-in categories. Unknown ones come in between. */
const BUILT_IN_ORDER: ReadonlyMap<string, number> = new Map([
  [UPCOMING, 10],
  [NEEDS_YOU, 20],
  ['fyi', 40],
  [CLEANUP, 90],
])
const UNKNOWN_ORDER = 50

type Taxonomy = TodoTaxonomy | null

export const findCategory = (taxonomy: Taxonomy, key: string): TodoCategory | undefined =>
  taxonomy?.categories.find(({ id }) => id === key)

export const showsMeetings = (taxonomy: Taxonomy): boolean =>
  !taxonomy || taxonomy.isDefault || findCategory(taxonomy, UPCOMING) !== undefined

/** Whether the user has removed this category from their own ones. */
export const isRemoved = (taxonomy: Taxonomy, key: string): boolean =>
  taxonomy !== null && !taxonomy.isDefault && key !== UPCOMING && !findCategory(taxonomy, key)

export const _categoryKeyForTodo = (todo: AgentTodo): string => {
  const isMeeting = isCalendarEventRow(todo)
  const key = todo.category || (isMeeting ? UPCOMING : NEEDS_YOU)
  return key === UPCOMING && !isMeeting ? NEEDS_YOU : key
}

export const _categoryOrderForTodo = (todo: AgentTodo, taxonomy: Taxonomy): number => {
  const key = _categoryKeyForTodo(todo)
  const { categoryOrder } = todo
  return (
    findCategory(taxonomy, key)?.order ??
    BUILT_IN_ORDER.get(key) ??
    (categoryOrder !== null && categoryOrder > 0 ? categoryOrder : UNKNOWN_ORDER)
  )
}

export const _categoryLabelForTodo = (todo: AgentTodo, taxonomy: Taxonomy): string => {
  const key = _categoryKeyForTodo(todo)
  const { t } = i18n.global
  const messageKey = BUILT_IN_ORDER.has(key) ? `agent.home.group.${key}` : undefined
  const ownName = taxonomy?.isDefault ? undefined : findCategory(taxonomy, key)?.name
  // A built-in name that the user has not changed shows in the language of the UI.
  if (ownName && !(messageKey && ownName === t(messageKey, {}, { locale: DEFAULT_LOCALE }))) return ownName
  return messageKey ? t(messageKey) : todo.categoryLabel?.trim() || key
}
