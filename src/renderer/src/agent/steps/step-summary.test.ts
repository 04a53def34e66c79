/*
 * Checks the two texts for the line of a group: the summary of all steps and the label of a
 * running one. The real translations are used, so the expected texts also cover plurals and the
 * joining of phrases.
 */
import { expect, test } from 'vitest'
import { i18n } from '#renderer/core/i18n/messages.ts'
import { runningLabel, summarizeSteps } from './step-summary.ts'

const call = (name: string, args: unknown = {}) => ({
  id: 'call',
  function: { name, arguments: JSON.stringify(args) },
})

const summary = (...names: readonly string[]) =>
  summarizeSteps(
    names.map((name, index) => ({ id: `${index}`, toolCall: call(name), resultMessage: null })),
    i18n.global.t,
  )

test('a summary counts the steps of each kind, in a fixed order', () => {
  // "Write" and "edit" fall into one kind, which comes first although bash was called first.
  expect(summary('bash', 'read', 'Write', 'edit')).toBe('Wrote 2 files, read 1 source, ran 1 command')
  expect(summary('list_example_skills', 'glob', 'skill', '')).toBe(
    'Searched once, looked through example skills, ran 2 commands',
  )
  // An empty list returns before the first letter is made a capital.
  expect(summary()).toBe('ran 0 commands')
})

// In the long address, "example.com/" has 12 characters and 19 follow. Of these 31, the first 27
// remain, and so 15 times "a" before the ellipsis.
test.for([
  ['bash', { description: ' List files ', command: 'ls' }, 'List files'],
  ['bash', { command: 'a'.repeat(61) }, `${'a'.repeat(60)}…`],
  ['bash', { command: 7 }, 'command'],
  ['edit', { filePath: '', file_path: 'a/b.txt' }, 'b.txt'],
  ['write', [], 'Write'],
  ['glob', { pattern: '' }, 'search'],
  ['webfetch', { url: 'https://www.example.com/a?b' }, 'example.com'],
  ['webfetch', { url: 'file:///a/b' }, 'file:///a/b'],
  ['webfetch', { url: `example.com/${'a'.repeat(19)}` }, `example.com/${'a'.repeat(15)}…`],
  ['webfetch', { url: ' ' }, 'fetch'],
  ['init_skill', { skill_name: '', name: 'minutes' }, 'minutes'],
  ['mcp_0a1b2c3d_list_issues', {}, 'List issues'],
] as const)('while %s runs with %j it reads %s', ([name, args, label]) => {
  expect(runningLabel(call(name, args))).toBe(label)
})
