// Builds one row for each run of an automation, either from the server's records or from the to-dos.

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
  /** The conversation that contains the result. */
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

/** The properties are in the order on screen. */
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

/** Returns null for a status that this version does not know. */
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

/** Returns the newest first. Includes to-dos that the user has already completed. */
const automationActivity = (todos: readonly AgentTodo[]): readonly AgentTodo[] => {
  const timeOf = ({ updatedAt, firstSeenAt }: AgentTodo) => Date.parse(updatedAt ?? firstSeenAt ?? '') || 0
  return todos
    .filter(({ kind, projectOrigin }) => kind === 'scheduled_skill' || projectOrigin)
    .sort((one, other) => timeOf(other) - timeOf(one))
}
