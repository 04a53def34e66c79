/*
 * Checks the functions behind the status line on histories written by hand, without a store or a
 * component. A fake translator returns message keys along with their values, so the expectations
 * do not depend on the wording of a language. Text that comes from the helper itself appears as it
 * is.
 */
import { expect, test } from 'vitest'
import type { SubagentActivityEntry } from '../../session/subagent-activity-store.ts'
import { fmtElapsed, nowKeyOf, nowTextOf, termLineOf } from './task-phrase.ts'

const entry = (fields: Partial<SubagentActivityEntry>): SubagentActivityEntry => ({
  callId: 'c',
  childSessionId: 's',
  kind: 'tool',
  tool: null,
  title: 'Something',
  state: 'running',
  detail: null,
  ...fields,
})

/**
 * Turns the key `agent.steps.subagent.writingPath` with the name `a.md` into "writingPath a.md".
 */
const translate = (key: string, values: Record<string, unknown>): string =>
  [key.replace('agent.steps.subagent.', ''), ...Object.values(values)].join(' ')

const phraseOf = (history: readonly Partial<SubagentActivityEntry>[], elapsedSec = 0, quietSec = 0): string =>
  nowTextOf(history.map(entry), elapsedSec, quietSec, translate)

const words = (count: number) => 'word '.repeat(count).trim()

// Several cases fix what wins: a phase over the state, a file name over a description, and a
// description over a command. For texts, 16 words are 79 characters and stay whole, while 20 words
// are 99 and lose the last one. The final text has 100 characters, but its only space is at index
// 30, too early to cut there.
test.each<[string, Partial<SubagentActivityEntry>]>([
  ['stepFailed', { kind: 'error', state: 'completed' }],
  ['thinking', { kind: 'status', state: 'completed' }],
  ['preparingNext', { tool: 'write', state: 'completed', detail: { path: 'a.md' } }],
  ['writingPath a.md', { tool: 'write', state: 'completed', detail: { path: 'a.md', phase: 'running' } }],
  ['preparing bash', { tool: 'bash', detail: { phase: 'pending', command: 'ls' } }],
  ['preparing tool', { detail: { phase: 'pending' } }],
  ['writingPath plan.md', { tool: 'edit', detail: { path: 'docs/plan.md/', description: 'Plan' } }],
  ['readingPath a.md', { tool: 'read', detail: { path: 'a.md' } }],
  ['workingOnPath a.md', { tool: 'grep', detail: { path: 'a.md' } }],
  ['Look for files', { tool: 'bash', detail: { path: '/', description: ' Look for files ', command: 'ls' } }],
  ['x'.repeat(40), { tool: 'bash', detail: { command: ` ${'x'.repeat(40)} ` } }],
  [`${'x'.repeat(40)}…`, { tool: 'bash', detail: { command: 'x'.repeat(60) } }],
  ['searchingFiles', { tool: 'glob', detail: { path: 7, description: {} } }],
  ['runningGeneric constructor', { tool: 'constructor' }],
  ['runningGeneric tool', {}],
  [words(16), { kind: 'text', title: ` ${words(16)} ` }],
  [`${words(19)}…`, { kind: 'text', title: words(20) }],
  [`${'x'.repeat(30)} ${'x'.repeat(69)}`, { kind: 'text', title: `${'x'.repeat(30)} ${'x'.repeat(69)}` }],
])('a step reads as “%s”', (phrase, fields) => {
  expect(phraseOf([fields])).toBe(phrase)
})

test('a helper without activity is starting up; later the text says that there are no updates, or that it is quiet', () => {
  // Neither title says anything, so these entries count as no activity, even after 100 quiet
  // seconds.
  const noise = [{ title: ' … ' }, { title: '' }]
  expect([phraseOf([], 19), phraseOf(noise, 19), phraseOf(noise, 20, 100)]).toEqual([
    'startingUp',
    'startingUp',
    'noUpdatesYet',
  ])
  const failed = { kind: 'error' } as const
  // The quiet note starts at exactly 90 seconds, but never replaces a failure.
  expect([phraseOf([{}], 99, 89), phraseOf([{}], 99, 90), phraseOf([failed], 99, 90)]).toEqual([
    'runningGeneric tool',
    'quietNote',
    'stepFailed',
  ])
})

test('output is described by the tool that prints it, together with the last line', () => {
  const print = (tail: unknown, stepId = 'a') => ({ kind: 'term', stepId, detail: { tail } }) as const
  const shell = { tool: 'bash', stepId: 'a', detail: { description: 'Build' } }
  // A carriage return also ends a line here, so "two 90%" is the last line that is not blank.
  const history = [shell, { tool: 'read', stepId: 'b' }, print('one\r\ntwo 10%\rtwo 90%\n \n')]
  expect(phraseOf(history)).toBe('Build')
  expect(termLineOf(history.map(entry))).toBe('two 90%')
  // With no tool entry for the step, the output entry describes itself.
  expect(phraseOf([print('alone')])).toBe('runningGeneric tool')
  // In turn: no history, no output, output that is not text, and output of a step that is no
  // longer the latest.
  for (const others of [[], [shell], [print(null)], [print('one'), { tool: 'read', stepId: 'b' }]])
    expect(termLineOf(others.map(entry))).toBe('')
  expect(nowKeyOf(history.map(entry))).toBe('running:a')
  expect(nowKeyOf([entry({ kind: 'error' })])).toBe('error:')
})

test('counts minutes beyond an hour', () => {
  expect([0, 75, 3599, 6000].map(fmtElapsed)).toEqual(['00:00', '01:15', '59:59', '100:00'])
})
