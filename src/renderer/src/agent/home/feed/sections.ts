// Sorts the to-dos into sections: one for each category, and one at the end for completed ones.

import { computed } from 'vue'
import { startOfDay } from '#renderer/composables/today.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import {
  _categoryKeyForTodo,
  _categoryLabelForTodo,
  _categoryOrderForTodo,
  CLEANUP,
  findCategory,
  isRemoved,
  showsMeetings,
  UPCOMING,
} from './categories.ts'
import type { FeedContext } from './context.ts'
import { isMeetingPast, meetingStartMs } from './meeting-times.ts'
import type { FeedSection, FeedSubgroup, FeedSubgroups } from './state.ts'
import { isCalendarEventRow, isShownDone, parseIsoMs, todoRecencyMs } from './todo-facts.ts'

export const COMPLETED_SECTION = '__completed'

/**
 * The reference to the list is fixed, but its content is not: to-dos are added one by one and then
 * sorted in place.
 */
type Group = { readonly key: string; readonly order: number; readonly todos: AgentTodo[] }

export const sections = ({ state, shell }: FeedContext) => {
  const todoSections = computed((): readonly FeedSection[] => {
    const taxonomy = shell.todosTaxonomy
    const { groups, completed } = sortIntoGroups()
    // A group is created together with its first to-do, so the list is not empty here. The label
    // is taken from that to-do because it can bring a name for a category that the taxonomy does
    // not contain.
    const shown = groups.map(({ key, todos }): FeedSection => {
      const isCleanup = key === CLEANUP
      return {
        key,
        label: todos[0] ? _categoryLabelForTodo(todos[0], taxonomy) : key,
        collapsible: isCleanup,
        bulkClear: isCleanup,
        deletedFromTaxonomy: isRemoved(taxonomy, key),
        todos,
        ...(findCategory(taxonomy, key)?.collapseView && { subgroups: buildSubgroups(todos) }),
      }
    })
    // Completed to-dos come last whatever the order of the categories, and without any the section
    // is left out.
    if (completed.length === 0) return shown
    const drawer: FeedSection = {
      key: COMPLETED_SECTION,
      label: i18n.global.t('agent.home.group.completed'),
      collapsible: true,
      bulkClear: false,
      deletedFromTaxonomy: false,
      todos: completed,
    }
    return [...shown, drawer]
  })

  const sortIntoGroups = () => {
    // Reading the clock from the state makes the sections update when it advances. A call of
    // Date.now() would not trigger that.
    const { nowTick, pendingTodoIds } = state
    const taxonomy = shell.todosTaxonomy
    const hasMeetings = showsMeetings(taxonomy)
    const isOfToday = isSinceLastWorkingDay(nowTick)
    const groups = new Map<string, Group>()
    const completed: AgentTodo[] = []
    for (const todo of shell.todos) {
      const isMeeting = isCalendarEventRow(todo)
      // A to-do that is being dismissed stays visible until the server has answered.
      if (todo.status === 'dismissed' && !pendingTodoIds.has(todo.id)) continue
      // Meetings depend only on whether the categories show them. The range of days applies to all
      // other to-dos, completed ones included.
      if (isMeeting ? !hasMeetings : !isOfToday(todoRecencyMs(todo))) continue
      // This has to come before the check for past meetings. Otherwise a completed meeting would
      // vanish once it is over, instead of moving to the completed ones.
      if (isShownDone(todo)) {
        completed.push(todo)
        continue
      }
      if (isMeeting && isMeetingPast(todo, nowTick)) continue
      const key = _categoryKeyForTodo(todo)
      // The first to-do of a category sets the order of its group, and later ones just join it.
      const group = groups.get(key) ?? { key, order: _categoryOrderForTodo(todo, taxonomy), todos: [] }
      groups.set(key, group)
      group.todos.push(todo)
    }
    for (const { key, todos } of groups.values()) todos.sort(key === UPCOMING ? byStart : byRecency)
    // Categories with the same order are sorted by key, so their sequence does not depend on which
    // to-do came first.
    return {
      groups: [...groups.values()].sort(
        (one, other) => one.order - other.order || (one.key < other.key ? -1 : 1),
      ),
      completed: completed.sort((one, other) => parseIsoMs(other.updatedAt) - parseIsoMs(one.updatedAt)),
    }
  }

  return {
    todoSections,
    isSectionExpanded: (key: string): boolean => state.expandedSections.has(key),
    /** Also works for subgroups. */
    toggleSection(key: string): void {
      // The set is replaced and not changed in place. With “a” and “b” expanded, toggling “b”
      // leaves “a”, and toggling “c” gives “a”, “b” and “c”.
      const others = new Set([...state.expandedSections].filter(other => other !== key))
      state.expandedSections = state.expandedSections.has(key) ? others : others.add(key)
    },
    /** Sections with less important to-dos take less space. */
    sectionDensity: ({ collapsible }: FeedSection) => (collapsible ? 'compact' : 'comfortable'),
    /** Returns the original category of a to-do, also for one in the section of completed ones. */
    categoryLabelForTodo: (todo: AgentTodo): string => _categoryLabelForTodo(todo, shell.todosTaxonomy),
  }
}

/** Subgroups and their rows keep the order of the section. */
export const buildSubgroups = (todos: readonly AgentTodo[]): FeedSubgroups => {
  const ungrouped: AgentTodo[] = []
  const groups = new Map<string, FeedSubgroup & { todos: AgentTodo[] }>()
  for (const todo of todos) {
    const key = todo.subcategory
    // An empty subcategory counts as none, so its to-do goes to the ungrouped ones.
    const group = key ? groups.get(key) : undefined
    if (!key) ungrouped.push(todo)
    else if (group) group.todos.push(todo)
    else groups.set(key, { key, label: todo.subcategoryLabel || key, todos: [todo] })
  }
  // A Map keeps the order of insertion, so in a list with the newest first, the subgroup with the
  // newest to-do leads.
  return { ungrouped, groups: [...groups.values()] }
}

/** Sorts all-day events first. */
const byStart = (one: AgentTodo, other: AgentTodo): number =>
  Number(other.isAllDay) - Number(one.isAllDay) || meetingStartMs(one) - meetingStartMs(other)

const byRecency = (one: AgentTodo, other: AgentTodo): number => todoRecencyMs(other) - todoRecencyMs(one)

/** Selects times between the beginning of the last weekday before today and the end of today. */
const isSinceLastWorkingDay = (nowMs: number): ((timeMs: number) => boolean) => {
  const now = new Date(nowMs)
  // Sunday goes back two days and Monday three, both to Friday, and the other days go back one. On
  // Monday, March 16, the range runs from the beginning of Friday, March 13, up to but not
  // including the beginning of Tuesday.
  const daysBack = { 0: 2, 1: 3 }[now.getDay()] ?? 1
  const [startMs, endMs] = [startOfDay(now, -daysBack), startOfDay(now, 1)]
  return timeMs => timeMs >= startMs && timeMs < endMs
}
