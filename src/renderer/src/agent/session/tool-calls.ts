/*
 * Flattens a tool call whose name and arguments sit either under `function` or at the top level.
 */
import { isRecord, recordOf } from '#shared/outside-values.ts'
import { filledText } from '#shared/read-fields.ts'
import type { AgentToolCall } from './types.ts'

/** Returns null if the record names no tool. */
export const toolCallFrom = (call: unknown): AgentToolCall | null => {
  if (!isRecord(call)) return null
  const tool = recordOf(call.function)
  const name = filledText(tool.name) ?? filledText(call.name)
  if (!name) return null
  // An empty nested text still wins, because `??` skips only null and undefined.
  const args = tool.arguments ?? call.arguments ?? ''
  return {
    id: filledText(call.id) ?? name,
    name,
    args: typeof args === 'string' ? args : JSON.stringify(args),
  }
}
