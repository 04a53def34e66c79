// Flattens the to-do list into rows with unique keys, so that only rows near the visible area are drawn.

import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { FeedSection, SubheaderRow } from './feed/state.ts'
import { isSubheaderRow } from './feed/subgroups.ts'
import { isCalendarEventRow } from './feed/todo-facts.ts'
import type { AgentHomeFeed } from './feed/todo-feed.ts'

/**
 * Each item carries its section, so a row can be handled without searching back for its heading.
 * The prefix in `key` keeps a section, a subgroup and a to-do with equal ids apart. The key of a
 * to-do doesn't name its section, so it is unique only while the to-do appears once in the list.
 */
export type ListItem = Readonly<{ key: string; section: FeedSection }> &
  (
    | Readonly<{ kind: 'section' }>
    | Readonly<{ kind: 'subgroup'; row: SubheaderRow }>
    | Readonly<{ kind: 'todo'; todo: AgentTodo }>
    /** Today's next meetings, which share one row. */
    | Readonly<{ kind: 'meetings'; todos: readonly AgentTodo[] }>
  )

type Sections = Pick<AgentHomeFeed, 'todoSections' | 'sectionRows' | 'isSectionExpanded'>

export const listItems = ({ todoSections, sectionRows, isSectionExpanded }: Sections): readonly ListItem[] =>
  todoSections.flatMap((section): readonly ListItem[] => {
    const head = { kind: 'section', key: `section:${section.key}`, section } as const
    // Comes before the check for meetings, so a collapsible section keeps one row per meeting.
    // While it is closed, only its heading remains.
    if (section.collapsible)
      return isSectionExpanded(section.key) ? [head, ...rowItems(section, sectionRows(section))] : [head]
    // A single to-do of another kind gives each meeting its own row again.
    if (section.todos.every(isCalendarEventRow))
      return [head, { kind: 'meetings', key: `meetings:${section.key}`, section, todos: section.todos }]
    return [head, ...rowItems(section, sectionRows(section))]
  })

const rowItems = (section: FeedSection, rows: ReturnType<Sections['sectionRows']>): readonly ListItem[] =>
  rows.map(row =>
    isSubheaderRow(row)
      ? { kind: 'subgroup', key: `subgroup:${row.key}`, section, row }
      : { kind: 'todo', key: `todo:${row.id}`, section, todo: row },
  )
