/*
 * Checks the state that `stepState` derives from the result message and, when there is none, from
 * whether the agent is still asking.
 */
import { expect, test } from 'vitest'
import { stepState } from './step-state.ts'
import { TOOL_DONE_MARKER } from './tool-call.ts'

const toolCall = { id: 'call', function: { name: 'read', arguments: '' } }
const result = (content: string, messageType?: string) =>
  ({ id: 'answer', role: 'tool', content, toolCalls: [], messageType }) as const

// The text "No such file" does not match `isErrorMessage`, so only the message type makes that row
// an error. The marker has an empty content and still counts as done.
test.for([
  ['no result after the turn', null, false, 'pending'],
  ['no result yet', null, true, 'running'],
  ['a result', result('# Plan'), true, 'done'],
  ['a result that tells of a failure', result('Error: no such file'), true, 'error'],
  ['a failure in any other words', result('No such file', 'opencode_tool_error'), true, 'error'],
  ['an end without a known result', TOOL_DONE_MARKER, true, 'done'],
] as const)('%s', ([, message, isAsking, state]) => {
  expect(stepState({ toolCall, message, isAsking })).toBe(state)
})
