/*
 * Checks how `timelineRowsOf` turns a history into rows: which entries merge, where the merged row
 * stands, which type it gets and what its component receives. The histories are written by hand,
 * and a row is recognised by the title of the entry that it carries.
 */
import { expect, test } from 'vitest'
import type { SubagentActivityEntry } from '../../session/subagent-activity-store.ts'
import { TOOL_DONE_MARKER } from '../../steps/tool-call.ts'
import { diffLineClass, hasRichRows, timelineRowsOf } from './task-rows.ts'

/**
 * There is no step id by default, so entries merge by step only where a test sets one.
 */
const entry = (title: string, fields: Partial<SubagentActivityEntry> = {}): SubagentActivityEntry => ({
  callId: 'c',
  childSessionId: 's',
  kind: 'tool',
  tool: 'read',
  title,
  state: 'running',
  detail: null,
  ...fields,
})

type Entries = readonly SubagentActivityEntry[]
const titlesOf = (history: Entries) => timelineRowsOf(history).map(row => row.entry.title)

const text = (title: string) => entry(title, { kind: 'text' })
const error = (title: string) => entry(title, { kind: 'error', stepId: 'a' })
/**
 * All patches share the step id `a`, so only the path can keep them apart.
 */
const patch = (title: string, path: string) =>
  entry(title, { kind: 'diff', stepId: 'a', detail: { path, patch: '+a' } })

// The expected titles show both which entry survived and where. In "a step keeps its place", `c`
// replaces `a` in the first position, ahead of `b`. An entry titled "…" does not interrupt a run
// of texts, but a tool does. After a failure, later running entries of the same step change
// nothing, and only `d`, the next failure, replaces `b`.
test.each<[string, Entries, readonly string[]]>([
  [
    'of texts in a row the last stays',
    [text('a'), text('…'), text('b'), entry('c'), text('d')],
    ['b', 'c', 'd'],
  ],
  ['steps without an id never merge', [entry('a'), entry('a')], ['a', 'a']],
  [
    'a step keeps its place',
    [entry('a', { stepId: 'a' }), entry('b', { stepId: 'b' }), entry('c', { stepId: 'a' })],
    ['c', 'b'],
  ],
  [
    'a failure stays until another one',
    [
      entry('a', { stepId: 'a' }),
      error('b'),
      entry('c', { stepId: 'a' }),
      error('d'),
      entry('e', { stepId: 'a' }),
    ],
    ['d'],
  ],
  ['a file has one change', [patch('a', 'x'), patch('b', 'y'), patch('c', 'x')], ['c', 'b']],
])('%s', (_, history, titles) => {
  expect(titlesOf(history)).toEqual(titles)
})

test('a step gets its component if it has something to show, and the same inputs each time', () => {
  // The path reaches the component under the name `filePath`, while `tail` is not passed on.
  const done = entry('a', { stepId: 'a', state: 'completed', detail: { path: 'a.md', tail: 'x' } })
  const running = entry('b', {
    tool: 'bash',
    detail: { command: 'ls', description: 'List', phase: 'running' },
  })
  // The last two entries get only a title: one has a path that is not text, the other a tool name
  // with a capital letter.
  const history = [
    done,
    running,
    entry('c', { detail: { path: 7 } }),
    entry('d', { tool: 'Bash', detail: { path: 'x' } }),
  ]
  const rows = timelineRowsOf(history)
  expect(rows.map(({ type }) => type)).toEqual(['step', 'step', 'title', 'title'])
  const inputs = rows.flatMap(row => (row.type === 'step' ? [row.inputs] : []))
  expect(inputs).toEqual([
    {
      toolCall: { id: 'a', function: { name: 'read', arguments: '{"filePath":"a.md"}' } },
      message: TOOL_DONE_MARKER,
      isAsking: false,
    },
    {
      toolCall: { id: '', function: { name: 'bash', arguments: '{"command":"ls","description":"List"}' } },
      message: null,
      isAsking: true,
    },
  ])
  // Components compare the object itself.
  expect(inputs[0]?.message).toBe(TOOL_DONE_MARKER)
  // The entry objects are the same as before, and one more follows. Their inputs have to be the
  // very same objects, which a comparison by content would not prove.
  const again = timelineRowsOf([...history, entry('e')]).flatMap(row =>
    row.type === 'step' ? [row.inputs] : [],
  )
  expect(again.every((other, index) => other === inputs[index])).toBe(true)
})

test('output and patches show completely, and other entries only with their title', () => {
  const rows = timelineRowsOf([
    entry('a', { kind: 'term', detail: { tail: 'x\ny' } }),
    entry('b', { kind: 'diff', detail: { patch: '+++ a\n@@ -1 +1 @@\n-a\n+b\n c' } }),
    entry('c', { kind: 'term', detail: { tail: '' } }),
    entry('d', { kind: 'diff', detail: { patch: [] } }),
  ])
  // An empty output and a patch that is not text fall back to the title.
  expect(rows.map(({ type }) => type)).toEqual(['terminal', 'diff', 'title', 'title'])
  const lines = rows.flatMap(row => (row.type === 'diff' ? row.patchLines.map(diffLineClass) : []))
  // "+++ a" counts as a file header although it starts with a plus, and the unchanged line " c"
  // gets no class.
  expect(lines).toEqual(['is-meta', 'is-hunk', 'is-del', 'is-add', ''])
  expect([hasRichRows(rows), hasRichRows(rows.slice(2))]).toEqual([true, false])
})

test('all slides share one row at the place of the first one', () => {
  const write = (path: string) => entry(path, { tool: 'write', stepId: path, detail: { path } })
  const history = [entry('a'), write('deck/1'), write('notes.md'), write('deck/2'), write('deck/3')]
  const rows = timelineRowsOf(history, path => path.startsWith('deck/'))
  // The shared row stands where `deck/1` was but carries the latest entry, `deck/3`. The note
  // between the slides keeps a row of its own.
  expect(rows.map(({ type, entry: { title } }) => [type, title])).toEqual([
    ['title', 'a'],
    ['canvas', 'deck/3'],
    ['step', 'notes.md'],
  ])
})
