// The buttons of a to-do. The assistant suggests the actions; without suggestions, they follow from the type of the to-do.

import { i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import type { IconName } from '#renderer/core/icons.ts'
import type { AgentTodo, TodoAgentAction } from '#shared/types/agent-todo.ts'
import { resolveTodoQuickAction, TODO_ROW_ACTIONS } from '../quick-actions/resolve-action.ts'
import { buildSchedulePillForAction } from '../quick-actions/schedule-pill.ts'
import type { TodoInPageAction, TodoQuickPill } from '../todo-pill.ts'
import type { FeedContext } from './context.ts'
import type { todoActions } from './todo-actions.ts'
import { isCalendarEventRow, isShownDone, todoMessageId } from './todo-facts.ts'

/**
 * Has an entry for every action in the page, so a new action does not compile without an icon.
 * Menu buttons get theirs in `pillOf`.
 */
const ICONS_OF_ACTIONS: Readonly<Record<TodoInPageAction, IconName>> = {
  rsvp: 'check',
  schedule: 'calendar',
  reply: 'reply',
  reply_all: 'replyAll',
  forward: 'forward',
  move: 'folder',
  archive: 'archive',
}

/**
 * Covers just the default actions, because a suggestion brings its own label. The keys are also
 * the return type of `defaultActionsOf`, so a new default needs a label here.
 */
const DEFAULT_LABELS = {
  rsvp: 'agent.home.quick.rsvp',
  schedule: 'agent.home.quick.addToCalendar',
  move: 'agent.home.quick.move',
  archive: 'agent.home.quick.archive',
} as const

/**
 * The labels are translated text, so the pills are valid only for the locale they were built in.
 */
type RowPills = Readonly<{ locale: string; pills: readonly TodoQuickPill[] }>

export const todoPills = ({ actions }: FeedContext<typeof todoActions>) => {
  const { t } = i18n.global
  /** Cached by the record, which the next list replaces when anything about the to-do has changed. */
  const pillsOfRows = new WeakMap<AgentTodo, RowPills>()

  const todoQuickPills = (todo: AgentTodo): readonly TodoQuickPill[] => {
    const offered = todo.brief?.agentCanDo ?? []
    // A single suggestion is enough to replace all defaults. An empty list counts as no
    // suggestions.
    if (offered.length > 0) return offered.map(action => pillOf(todo, action))
    return defaultActionsOf(todo).map(action => ({
      key: action,
      label: t(DEFAULT_LABELS[action]),
      kind: action,
      icon: ICONS_OF_ACTIONS[action],
      prompt: '',
    }))
  }

  const rowPillsOf = (todo: AgentTodo): readonly TodoQuickPill[] => {
    const locale = uiLocale()
    const known = pillsOfRows.get(todo)
    if (known?.locale === locale) return known.pills
    // Keeps the first pill of each kind, in the order in which the kinds first appear: move, move,
    // reply becomes move, reply, and then the kinds that do not belong in a row drop out.
    const byKind = Map.groupBy(todoQuickPills(todo), ({ kind }) => kind)
    const pills = [...byKind].flatMap(([kind, [first]]) => (first && TODO_ROW_ACTIONS.has(kind) ? first : []))
    pillsOfRows.set(todo, { locale, pills })
    return pills
  }

  return {
    todoQuickPills,
    /** The few buttons that fit into the row. */
    todoRowQuickActions: (todo: AgentTodo) =>
      isShownDone(todo) || isCalendarEventRow(todo) || actions.isTodoClearing(todo) ? [] : rowPillsOf(todo),

    // A running or failed run takes precedence over a result. Any other status, including none,
    // shows `view` if there is a project that has an origin or belongs to a scheduled skill.
    todoRunPill({ runStatus, projectId, projectOrigin, kind }: AgentTodo) {
      const status = runStatus?.toUpperCase()
      if (status === 'RUNNING') return { variant: 'running', label: t('agent.home.runPill.running') } as const
      if (status === 'FAILED') return { variant: 'failed', label: t('agent.home.runPill.failed') } as const
      const hasResult = projectId && (projectOrigin || kind === 'scheduled_skill')
      return hasResult ? ({ variant: 'view', label: t('agent.home.runPill.view') } as const) : null
    },
  }
}

const pillOf = (todo: AgentTodo, action: TodoAgentAction): TodoQuickPill => {
  const { id, label, prompt, kind } = action
  const inPage = resolveTodoQuickAction(todo, action)
  // Gives `move:a` for id `a`, or `move:Move to Bills` if the id is empty.
  const key = `${inPage || 'menu'}:${id || label}`
  if (!inPage) return { key, label, kind: 'menu', icon: kind === 'quick' ? 'reply' : 'sparkles', prompt }
  const scheduleCalendar = buildSchedulePillForAction(todo, action)?.scheduleCalendar
  // May be false, undefined or an empty string. Spreading such a value below adds no property, so
  // a folder of blanks is left out.
  const suggestedFolder = inPage === 'move' && action.suggestedFolder?.trim()
  return {
    key,
    label,
    kind: inPage,
    icon: ICONS_OF_ACTIONS[inPage],
    prompt,
    ...(scheduleCalendar && { scheduleCalendar }),
    ...(suggestedFolder && { suggestedFolder }),
  }
}

/**
 * Nothing is offered without an account. `schedule` needs no mail, but `rsvp`, `move` and
 * `archive` do. A to-do without a kind is treated as mail.
 */
const defaultActionsOf = (todo: AgentTodo): readonly (keyof typeof DEFAULT_LABELS)[] => {
  if (!todo.meta.accountEmail) return []
  const hasMail = Boolean(todoMessageId(todo) || todo.meta.threadId)
  if (todo.kind === 'calendar') return hasMail ? ['rsvp', 'schedule'] : ['schedule']
  return hasMail && (todo.kind === 'mail' || !todo.kind) ? ['move', 'archive'] : []
}
