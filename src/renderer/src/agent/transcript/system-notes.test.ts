/*
 * Checks which notes are cut out of a message, including one that has arrived only in part, and
 * that the scan stays fast.
 */
import { expect, it, test } from 'vitest'
import { removeSystemNotes } from './system-notes.ts'

// In the second row only line breaks directly after a removed note disappear, so the one after
// "b]" stays.
it.each([
  ['one [System: Empty message content sanitised]\n\ntwo', 'one two'],
  ['[System: a sanitized][System: b]\n[System: c\nsanitised d]', '[System: b]\n'],
  ['an [x] [System: sanitized]! [System:\n Empty message content sanitiz', 'an [x] ! '],
  ['[System: Empty message content sanitised to [System: Empty message content saniti', ''],
  ['a [System: Empty message', 'a [System: Empty message'],
  ['a [System: saniti', 'a [System: saniti'],
])('%j reads %j', (text, shown) => {
  expect(removeSystemNotes(text)).toBe(shown)
})

test('a long text of opening marks takes no longer than reading it', () => {
  // With a pattern instead of the scan, this would take minutes.
  const text = '[System: '.repeat(500_000)
  expect(removeSystemNotes(text)).toBe(text)
  // The single bracket closes the first opening mark, so the scan ends after one note.
  expect(removeSystemNotes(`${text}]`)).toBe(`${text}]`)
})
