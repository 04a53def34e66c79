/*
 * Feeds the Markdown reader whole personas and small fragments, and compares the profile it
 * builds. The cases cover front matter, the owner's name, rows, unique ids and the time taken by
 * extreme input.
 */
import { expect, test } from 'vitest'
import { parsePersonaMarkdown } from './persona-markdown.ts'

const parse = (...lines: readonly string[]) => parsePersonaMarkdown(lines.join('\n'))

/** Writes each row as "identity:0 #2 Work=Architect": id, ordinal, label and value. */
const rowsOf = (...lines: readonly string[]) =>
  parse(...lines).sections.flatMap(section =>
    section.kind === 'rows'
      ? section.rows.map(({ id, ordinal, label, value }) =>
          [id, ordinal === undefined ? '' : ` #${ordinal}`, ' ', label ? `${label}=` : '', value].join(''),
        )
      : [],
  )

test('a persona in Markdown is parsed into sections of rows, and everything else is skipped', () => {
  // Joined with Windows line ends, which must not get into any value. The first fence also ends in
  // a tab.
  const persona = parsePersonaMarkdown(
    [
      '---\t',
      'derived_at: 2026-05-01',
      'fields:',
      '  derived_from_thread_count: 42',
      '  updated_at: 1999-01-01',
      'updated_at: 2026-05-03',
      '---',
      '# Doduz Adevu — Vovaz Avez',
      '- before any section',
      '## Identity ',
      'A paragraph',
      '- Time: 10:30',
      '- https://example.org',
      `- ${'x'.repeat(81)}: too long for a label`,
      '# An older title',
      '  012. Call: Bob',
      '### Deeper',
      '* other bullet',
      '## Empty',
      '##None',
      '## identity',
      '- again',
    ].join('\r\n'),
  )
  // The time inside "fields" is ignored, and of the two outside it the later line wins. The facts
  // are the rows kept, 4 + 1. "012." becomes 12, and the label of 81 characters stays part of the
  // value.
  expect(persona).toEqual({
    meta: { ownerName: 'Vovaz Avez', emailsAnalyzed: 42, factsLearned: 5, updatedAt: '2026-05-03' },
    sections: [
      {
        id: 'identity',
        kind: 'rows',
        title: 'Identity',
        rows: [
          { id: 'identity:0', label: 'Time', value: '10:30' },
          { id: 'identity:1', value: 'https://example.org' },
          { id: 'identity:2', value: `${'x'.repeat(81)}: too long for a label` },
          { id: 'identity:3', ordinal: 12, label: 'Call', value: 'Bob' },
        ],
      },
      {
        id: 'identity-2',
        kind: 'rows',
        title: 'identity',
        rows: [{ id: 'identity-2:0', value: 'again' }],
      },
    ],
  })
})

// The name follows the first em dash or hyphen, if any text comes after it. A later title replaces
// the name only if it has such a dash, and the en dash in "Three – B" is none.
test.each([
  ['# Jean-Luc Picard', 'Luc Picard'],
  ['# Notes -', 'Notes -'],
  ['# One\n# Two', 'One'],
  ['# One — A\n# Two\n# Three – B\n# Four - C', 'C'],
])('%j names the owner %j', (text, ownerName) => {
  expect(parsePersonaMarkdown(text).meta.ownerName).toBe(ownerName)
})

test.each([
  ['fields:\n  derived_from_thread_count:', 0],
  ['fields:\n  derived_from_thread_count: 0x10', 16],
  ['fields:\n  derived_from_thread_count: Infinity', 7],
  ['fields:\nderived_from_thread_count: 9', 7],
  ['  fields:\n\n  derived_from_thread_count: 9', 7],
])('front matter with %j counts %i threads', (lines, count) => {
  // The block begins with a count of 7, so a result of 7 means that the added line was not taken.
  // An empty value counts as 0, and an unindented or blank line ends the fields.
  const text = `---\nfields:\n derived_from_thread_count: 7\n${lines}\n---`
  expect(parsePersonaMarkdown(text).meta.emailsAnalyzed).toBe(count)
})

test('only a closed block between two fences is front matter', () => {
  // Without a closing fence the rest is read as front matter, and no body remains.
  expect(parse('---', 'updated_at: now', '## A', '- a')).toEqual({
    meta: { ownerName: '', emailsAnalyzed: 0, factsLearned: 0, updatedAt: 'now' },
    sections: [],
  })
  // Four dashes are no fence, so everything is body.
  expect(rowsOf('----', '## A', '- a')).toEqual(['a:0 a'])
  expect(parsePersonaMarkdown(' \r\n').sections).toEqual([])
})

test('ids are unique, even with an empty section and a title that ends in a number', () => {
  // Its id would have 61 characters; the cut at 60 leaves the hyphen at the end.
  const long = `${'a'.repeat(59)} b`
  const titles = ['日本', 'Empty', 'Русский', 'A 2', 'A', 'A', long]
  const lines = titles.flatMap(title => (title === 'Empty' ? ['## Empty'] : [`## ${title}`, '- x']))
  // Titles without Latin letters or digits share "section". "A 2" has already taken "a-2", so the
  // second "A" goes on to "a-3". The empty section is dropped but keeps its id, hence "empty-2".
  expect(parse(...lines, '## empty', '- x').sections.map(({ id }) => id)).toEqual([
    'section',
    'section-2',
    'a-2',
    'a',
    'a-3',
    `${'a'.repeat(59)}-`,
    'empty-2',
  ])
})

// A regular expression with backtracking would take minutes.
test('very long lines and thousands of equal titles are parsed quickly', () => {
  // Each pattern is repeated to about 100,000 characters on a single line.
  const hostile = ['-', '- ', '1', '# -', '#', ' ', '## a', '—', ': ', 'a:', '---'].map(text =>
    text.repeat(100_000 / text.length),
  )
  // The same lines serve as front matter, as body and as list items. The final x keeps a run of
  // blanks from being trimmed away.
  parse('---', ...hostile, '---', ...hostile, ...hostile.map(text => `- ${text}x`))
  // The count kept for each title makes this quick: every new "a" goes on from the last number.
  expect(parsePersonaMarkdown('## a\n- b\n'.repeat(50_000)).sections.at(-1)?.id).toBe('a-50000')
})
