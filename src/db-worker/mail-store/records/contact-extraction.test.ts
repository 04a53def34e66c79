/*
 * Checks how people are read from mail headers. The first table tests the parser alone; the later
 * tests let the code append mentions to an array. One message is read both as a record and as a
 * stored row, and the same expected list serves for both.
 */
import { expect, test } from 'vitest'
import {
  addContactsFromEmail,
  addContactsFromRecord,
  type ContactMention,
  parseHeaderAddress,
} from './contact-extraction.ts'

test.each([
  [' "Lee, Ann" < Ann@Example.org > ', { name: 'Lee, Ann', email: 'Ann@Example.org' }],
  [' ann@example.org ', { name: '', email: 'ann@example.org' }],
  ['<ann@example.org>', { name: '', email: 'ann@example.org' }],
  ['"Ann <home>" <ann@example.org>', { name: 'Ann <home>', email: 'ann@example.org' }],
  ['Ann <ann@example.org> (office)', { name: 'Ann', email: 'ann@example.org' }],
  ['Ann <ann>', null],
  ['Ann', null],
  ['', null],
])('reads the address %j', (header, person) => expect(parseHeaderAddress(header)).toEqual(person))

test('finds all people in a message, once for each header', () => {
  // Only Bob comes out of "to": 7 is no text, "nobody" has no @, and Rob's address is Bob's in
  // capitals. A bcc that is a text instead of a list yields nobody.
  const lists = {
    to: ['Bob <bob@example.org>', 7, 'nobody', 'Rob <BOB@example.org>'],
    cc: ['bob@example.org'],
    bcc: 'eve@example.org',
  }
  const expected = [
    { email: 'ann@example.org', displayName: 'Ann', dateMs: 5, sourceMask: 1 },
    { email: 'bob@example.org', displayName: 'Bob', dateMs: 5, sourceMask: 2 },
    { email: 'bob@example.org', displayName: 'bob@example.org', dateMs: 5, sourceMask: 4 },
  ]
  const ofRecord: ContactMention[] = []
  addContactsFromRecord(ofRecord, { from: 'Ann <ann@example.org>', ...lists }, 5)
  expect(ofRecord).toEqual(expected)

  const ofRow: ContactMention[] = []
  // The sender argument replaces the "from" inside the JSON, so Eve must not appear.
  addContactsFromEmail(
    ofRow,
    'Ann <ann@example.org>',
    JSON.stringify({ ...lists, from: 'eve@example.org' }),
    5,
  )
  // Without a sender and with broken JSON, a row adds nobody and does not throw.
  addContactsFromEmail(ofRow, null, '{', 5)
  expect(ofRow).toEqual(expected)
})

// "via" counts only in lower case with text on both sides, so "Maria Via" and "Ann via" stay
// whole.
test.each([
  [`"'Ann Lee' via Dev Team" <dev@example.org>`, 'Dev Team'],
  ['"Ann (via Shared Files)" <files@example.org>', 'Shared Files'],
  ['Maria Via <maria@example.org>', 'Maria Via'],
  ['Ann via <ann@example.org>', 'Ann via'],
  ['"Ann Lee (alee)" <alee@example.org>', 'Ann Lee (alee)'],
  ['"Ann @ Lee.Shop" <ann@example.org>', 'Ann @ Lee.Shop'],
  [`"'Ann Lee'" <ann@example.org>`, 'Ann Lee'],
  [`"'ann@example.org'" <ann@example.org>`, 'ann@example.org'],
  ['"ann@old.example.org" <ann@example.org>', 'ann@example.org'],
  ['ann\u202e@example.org', 'ann@example.org'],
])('%s gets the name %s', (from, displayName) => {
  const found: ContactMention[] = []
  addContactsFromRecord(found, { from }, 5)
  expect(found).toMatchObject([{ displayName }])
})
