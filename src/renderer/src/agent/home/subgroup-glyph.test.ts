/*
 * Checks the choice of a sign from the label and the first three to-dos, including the precedence
 * of the patterns, the word boundaries and the fallback 'folder'.
 */
import { expect, test } from 'vitest'
import { subgroupGlyph } from './subgroup-glyph.ts'

test.for([
  ['newsletter', 'Weekly Digest', []],
  ['receipt', 'Weekly digest', ['Your INVOICE 7']],
  ['github', 'Builds', ['', '', 'CI failed']],
  ['folder', 'Builds', ['', '', '', 'CI failed']],
  ['folder', 'A specialist', ['Chatter']],
  ['tag', 'Summer sale', []],
  ['folder', 'Sales figures', []],
  ['bell', '通知', []],
] as const)('the sign of a group is %s for "%s" with %j', ([glyph, label, texts]) => {
  const todos = texts.map(text => ({ text }))
  expect(subgroupGlyph({ label, summary: '', todos })).toBe(glyph)
})
