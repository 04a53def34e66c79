// One line for each time that an automation has run, whether the server has told of the run or only its to-do is known.

import { textOrNull, wordOf } from '#shared/read-fields.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { RuleRun } from '#shared/types/email-rules.ts'

const RUN_STATUSES = ['RUNNING', 'SUCCESS', 'FAILED'] as const
type RunStatus = (typeof RUN_STATUSES)[number]

export type AutomationActivityRow = Readonly<{
  id: string
  title: string
  runStatus: RunStatus | null
  trigger: 'scheduled' | 'automatic' | null
  /** The conversation with the result. */
  projectId: string | null
  startedAt: string | null
}>

const SERVER_STATUSES: Readonly<Record<string, RunStatus>> = {
  QUEUED: 'RUNNING',
  RUNNING: 'RUNNING',
  SUCCESS: 'SUCCESS',
  FAILED: 'FAILED',
  TIMEOUT: 'FAILED',
  CANCELLED: 'FAILED',
}

const TRIGGERS = { schedule: 'scheduled', email_agent: 'automatic', quick_action: 'automatic' } as const

/** In which order they are listed. */
export const activityCounts = (rows: readonly AutomationActivityRow[]) => {
  const count = (status: RunStatus | null) => rows.filter(({ runStatus }) => runStatus === status).length
  return {
    recorded: rows.length,
    running: count('RUNNING'),
    success: count('SUCCESS'),
    failed: count('FAILED'),
    unknown: count(null),
  }
}

export const activityRowsFromRuns = (
  runs: readonly RuleRun[],
  ruleNames: ReadonlyMap<string, string>,
): readonly AutomationActivityRow[] =>
  runs.map(({ runId, status, ruleSlug, triggerType, projectId, startedAt, createdAt }) => ({
    id: runId,
    title: (ruleSlug && ruleNames.get(ruleSlug)) || (ruleSlug ?? ''),
    runStatus: runStatusFromServer(status),
    trigger: triggerType && TRIGGERS[triggerType],
    projectId,
    startedAt: startedAt ?? createdAt,
  }))

/** Nothing for a run whose status is new to this version. */
const runStatusFromServer = (status: string): RunStatus | null =>
  Object.hasOwn(SERVER_STATUSES, status) ? (SERVER_STATUSES[status] ?? null) : null

export const activityRowsFromTodos = (todos: readonly AgentTodo[]): readonly AutomationActivityRow[] =>
  automationActivity(todos).map(({ id, text, runStatus, projectOrigin, projectId }) => ({
    id,
    title: text,
    runStatus: wordOf(RUN_STATUSES, runStatus) ?? null,
    trigger: projectOrigin === 'scheduled_run' ? 'scheduled' : 'automatic',
    projectId: textOrNull(projectId) || null,
    startedAt: null,
  }))

/** The newest first, also those that the user has dealt with. */
const automationActivity = (todos: readonly AgentTodo[]): readonly AgentTodo[] => {
  const timeOf = ({ updatedAt, firstSeenAt }: AgentTodo) => Date.parse(updatedAt ?? firstSeenAt ?? '') || 0
  return todos
    .filter(({ kind, projectOrigin }) => kind === 'scheduled_skill' || projectOrigin)
    .sort((one, other) => timeOf(other) - timeOf(one))
}
