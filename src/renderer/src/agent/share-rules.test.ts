/*
 * Checks the rules for typed addresses, for the two permission lists and for initials. The cases
 * build on each other: `withoutAnn` is both the expected result of a removal and the start of a
 * later change.
 */
import { expect, test } from 'vitest'
import {
  initialsOf,
  inviteContactCompletion,
  parseEmails,
  peopleWithAccess,
  permissionsAfterRemove,
  permissionsAfterRoleChange,
} from './share-rules.ts'

// A space ends an entry only after a complete address, so `Jo Lind` stays one query. The prefix
// keeps its separators exactly as typed.
test.each([
  ['ann@x.com bob@x.com jo', 'ann@x.com bob@x.com ', 'jo'],
  ['Jo Lind', '', 'Jo Lind'],
  ['ann@x.com, Jo Lind ', 'ann@x.com, ', 'Jo Lind'],
  ['no-address; \n ann@x.com', 'no-address; \n ', 'ann@x.com'],
  ['ann@x.com,', 'ann@x.com,', ''],
  ['ann@x.com，Jo Lind', 'ann@x.com，', 'Jo Lind'],
])('only the end of "%s" is searched', (text, prefix, query) => {
  expect(inviteContactCompletion(text)).toEqual({ prefix, query })
})

test('an address counts once, however it is written', () => {
  expect(parseEmails(' Ann@x.com;\tbob@x.com,, ann@X.com\n')).toEqual(['Ann@x.com', 'bob@x.com'])
  expect(parseEmails('<ann@x.com>, mailto:bob@x.com "ANN@x.com" cy@x.com.')).toEqual([
    'ann@x.com',
    'bob@x.com',
    'cy@x.com.',
  ])
  expect(parseEmails('ann@x.com，bob@x.com؛ cy@x.com')).toEqual(['ann@x.com', 'bob@x.com', 'cy@x.com'])

  // Ann is in both lists with different case. She counts once, as an editor, and removing her has
  // to clear both lists.
  const before = { readPermissions: ['tom@x.com', 'Ann@x.com'], writePermissions: ['ann@x.com', 'bob@x.com'] }
  expect(peopleWithAccess(before)).toEqual([
    { email: 'ann@x.com', role: 'editor' },
    { email: 'bob@x.com', role: 'editor' },
    { email: 'tom@x.com', role: 'viewer' },
  ])
  const withoutAnn = { readPermissions: ['tom@x.com'], writePermissions: ['bob@x.com'] }
  expect(permissionsAfterRemove(before, 'ANN@x.com')).toEqual(withoutAnn)
  expect(permissionsAfterRoleChange(before, 'ann@x.com', 'viewer')).toEqual({
    ...withoutAnn,
    readPermissions: ['tom@x.com', 'ann@x.com'],
  })
  // Changing the role of someone without access must not grant any.
  expect(permissionsAfterRoleChange(withoutAnn, 'ann@x.com', 'viewer')).toEqual(withoutAnn)
})

// The part after `+` is ignored, and a single word gives its first two letters.
test.each([
  ['grace.lindholm+work@x.com', 'GL'],
  ['tom@x.com', 'TO'],
  ['_é@x.com', 'É'],
  ['Grace Lindholm', 'GL'],
])('%s has the initials %s', (person, letters) => {
  expect(initialsOf(person)).toBe(letters)
})
