/*
 * Checks the helpers for tool calls against input that a model or a tool may deliver in any shape:
 * broken JSON, failures in several forms and names without content.
 */
import { expect, test } from 'vitest'
import { friendlyToolName, isErrorMessage, lastPathSegment, parseArgs } from './tool-call.ts'

test('arguments that are not a JSON object count as none', () => {
  const argsOf = (json: unknown) =>
    parseArgs({ id: 'call', function: { name: 'bash', arguments: json as string } })
  expect(argsOf('{"command":"ls"}')).toEqual({ command: 'ls' })
  for (const broken of ['', '{"command":', '["ls"]', 'null', '7', undefined, { command: 'ls' }])
    expect(argsOf(broken)).toEqual({})
})

// The word "error" has to stand at the very start or directly after leading blank lines. In "\n \n
// error:" a space follows the last line break, so the pattern fails; without that space it
// matches.
test.for([
  ['Error: no such file', true],
  ['\n \n error: refused', false],
  ['\n \nerror: refused', true],
  ['{"status":"error"}', true],
  [' {"error":"out of credits"}', true],
  ['{"error":{"code":4}}', true],
  ['', false],
  ['{"error":""}', false],
  ['{"error":null,"emails":[]}', false],
  ['{"error":{}}', false],
  ['["error"]', false],
  ['{"error": cut off', false],
  ['All fine\nError: in the text of a file', false],
  ['Errors: none', false],
] as const)('%j reports a failure: %s', ([result, isFailure]) => {
  expect(isErrorMessage(result)).toBe(isFailure)
})

test('names of tools and files are readable', () => {
  // Only "mcp_" with eight hexadecimal digits and an underscore is removed, so "mcp_list" keeps
  // its beginning.
  const tools = ['web_search', 'mcp_0a1b2c3d_list_issues', 'mcp_list', ''].map(friendlyToolName)
  expect(tools).toEqual(['Web search', 'List issues', 'Mcp list', ''])
  // Splitting "a/folder//" leaves two empty parts at the end, which are skipped.
  expect(['a/b.txt', 'b.txt', 'a/folder//', '/', ''].map(lastPathSegment)).toEqual([
    'b.txt',
    'b.txt',
    'folder',
    '',
    '',
  ])
})
