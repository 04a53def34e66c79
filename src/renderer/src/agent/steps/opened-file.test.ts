/*
 * Checks which text the viewer gets for a step that read, wrote or changed a file, and when it
 * gets only the name so that the stored file is loaded. The helper builds a tool call, with an
 * answer only if a text is given.
 */
import { expect, test } from 'vitest'
import { openedFileOf } from './opened-file.ts'
import { TOOL_DONE_MARKER } from './tool-call.ts'

const open = (name: string, args: object, content?: string) =>
  openedFileOf(
    { id: 'call', function: { name, arguments: JSON.stringify(args) } },
    content === undefined ? null : { id: 'answer', role: 'tool', content, toolCalls: [] },
  )

const file = { name: 'notes/plan.md', kind: 'file' }
/**
 * The first spelling is empty, so the path has to come from the second one.
 */
const path = { filePath: '', file_path: 'notes/plan.md' }

test.for([
  ['<file>\n   1: # Plan\n   2:\n   3:   12: beans\n</file>\n(End)', '# Plan\n\n  12: beans'],
  ['<file>\n1: <files>\n2: </files>\n3: </file>\n</file>\n(End)', '<files>\n</files>\n</file>'],
  ['1: # Plan', '1: # Plan'],
  ['<file> without an end', '<file> without an end'],
  ['', ''],
] as const)('what was read as %j opens without numbers', ([result, content]) => {
  // In the first row only the leading number and one space go, so "12: beans" keeps its own
  // number. In the second row the last closing tag ends the text, not the one inside the file.
  expect(open('read', path, result)).toEqual({ ...file, content })
})

test('the stored file opens if the step does not contain its text', () => {
  expect(open('read', path)).toEqual(file)
  expect(
    openedFileOf({ id: '', function: { name: 'read', arguments: JSON.stringify(path) } }, TOOL_DONE_MARKER),
  ).toEqual(file)
  expect(open('write', { ...path, content: 7 })).toEqual(file)
  expect(open('edit', { ...path, oldString: '', newString: '' })).toEqual(file)
  expect(open('edit', { filePath: 'Answer.vedovud', newString: 'beans' })).not.toHaveProperty('content')
  expect(open('write', { content: 'text of no file' })).toBeNull()
})

test('a written file opens with its text, and a change with both versions', () => {
  expect(open('write', { ...path, content: '# Plan' })?.content).toBe('# Plan')
  // The missing old text counts as empty and leaves a blank line under its heading.
  expect(open('edit', { ...path, newString: 'beans' })?.content).toBe('--- (old)\n\n\n+++ (new)\nbeans')
})
