// Rules that all rows of the agent's steps share.

import { isRecord, parseJson, recordOf, textOf } from '#shared/outside-values.ts'
import type { AgentMessage, WebToolCall } from '../session/types.ts'

/**
 * Stands in for the result of a step that has ended, where only that is known. Rows tell it by identity, since a result
 * that is really empty can be a failure.
 */
export const TOOL_DONE_MARKER: AgentMessage = Object.freeze({
  id: '',
  role: 'tool',
  content: '',
  toolCalls: Object.freeze([]),
})

/** The call's arguments. What is no JSON object counts as none. */
export const parseArgs = (toolCall: WebToolCall): Readonly<Record<string, unknown>> =>
  recordOf(parseJson(textOf(toolCall.function.arguments)))

/**
 * An argument that shows as a text, such as a path. Lists and records count as none: making a text of one can throw, and
 * that would stop the whole window.
 */
export const argumentText = (value: unknown): string => (typeof value === 'object' ? '' : String(value ?? ''))

/** Whether a tool's result reports that it failed. */
export const isErrorMessage = (result: string): boolean => {
  if (/^(?:\s*\n)?(?:Error|error):/.test(result)) return true
  // Results can be megabytes long: only one that may be such a report is parsed.
  if (!/^\s*\{/.test(result) || !result.includes('"error"')) return false
  const report = parseJson(result)
  return isRecord(report) && (report.status === 'error' || isFilled(report.error))
}

/** "web_search" as "Web search". Tools of connected services begin with an id, which tells the user nothing. */
export const friendlyToolName = (name: string): string => {
  const words = name
    .replace(/^mcp_[0-9a-f]{8}_/i, '')
    .replaceAll('_', ' ')
    .trim()
  return words.charAt(0).toUpperCase() + words.slice(1)
}

/** The name of a file or folder. */
export const lastPathSegment = (path: string): string => path.split('/').findLast(Boolean) ?? ''

const isFilled = (value: unknown): boolean =>
  isRecord(value) || Array.isArray(value) ? Object.keys(value).length > 0 : Boolean(value)
