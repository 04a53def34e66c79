// Helpers that all step components share.

import { isRecord, parseJson, recordOf, textOf } from '#shared/outside-values.ts'
import type { AgentMessage, WebToolCall } from '../session/types.ts'

/**
 * Replaces the result of a step when only its end is known. Components compare the object itself, because a result that is
 * really empty can be a failure.
 */
export const TOOL_DONE_MARKER: AgentMessage = Object.freeze({
  id: '',
  role: 'tool',
  content: '',
  toolCalls: Object.freeze([]),
})

/** Parses the arguments of a call. Returns an empty record if they are not a JSON object. */
export const parseArgs = (toolCall: WebToolCall): Readonly<Record<string, unknown>> =>
  recordOf(parseJson(textOf(toolCall.function.arguments)))

/**
 * Converts an argument to a text, such as a path. Lists and records become empty, because converting them can throw, and that
 * would break the whole window.
 */
export const argumentText = (value: unknown): string => (typeof value === 'object' ? '' : String(value ?? ''))

/** Whether the result of a tool reports a failure. */
export const isErrorMessage = (result: string): boolean => {
  if (/^(?:\s*\n)?(?:Error|error):/.test(result)) return true
  // Results can be megabytes long, so only one that may contain such a report is parsed.
  if (!/^\s*\{/.test(result) || !result.includes('"error"')) return false
  const report = parseJson(result)
  return isRecord(report) && (report.status === 'error' || isFilled(report.error))
}

/** Converts "web_search" to "Web search". Removes the id at the beginning of a connected service's tool. */
export const friendlyToolName = (name: string): string => {
  const words = name
    .replace(/^mcp_[0-9a-f]{8}_/i, '')
    .replaceAll('_', ' ')
    .trim()
  return words.charAt(0).toUpperCase() + words.slice(1)
}

/** Returns the name of a file or folder without its path. */
export const lastPathSegment = (path: string): string => path.split('/').findLast(Boolean) ?? ''

const isFilled = (value: unknown): boolean =>
  isRecord(value) || Array.isArray(value) ? Object.keys(value).length > 0 : Boolean(value)
