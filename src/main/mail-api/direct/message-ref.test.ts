/*
 * Checks that ids yield their numbers again only for the account and folder they were built from.
 * Two errors are told apart: text that fails the pattern is no identity, while well-formed text
 * with a foreign scope or unacceptable numbers belongs elsewhere.
 */
import { expect, test } from 'vitest'
import { imapScopeDigest, messageIdentity, messageRef } from './message-ref.ts'

const ACCOUNT = 'imap-Ada@mail.test'
const ref = messageRef(ACCOUNT, 'Work', 7, 42)

test('an id contains its numbers, in the present format and in the older one', () => {
  // Ids are stored, so their format must never change.
  expect(ref).toBe('imap:v2:nxcPtbvJefgnd8kuynYfP-:7:42')
  const older = 'imap:v2:51d22a25a91411f981c844a7694f2a28:7:42'
  expect(older).toContain(imapScopeDigest(`${ACCOUNT}\0Work`))
  for (const id of [ref, older])
    expect(messageIdentity(ACCOUNT, 'Work', id)).toEqual({ validity: 7, uid: 42 })
})

// All of these match the pattern. `:042` parses to 42, but the id rebuilt from that ends in `:42`
// and so differs from the text.
test.each([
  ['another folder', messageRef(ACCOUNT, 'work', 7, 42)],
  ['another account', messageRef('imap-bob@mail.test', 'Work', 7, 42)],
  ['UID 0', messageRef(ACCOUNT, 'Work', 7, 0)],
  ['a UID beyond the exact integers', messageRef(ACCOUNT, 'Work', 7, 2 ** 53)],
  ['leading zeros', ref.replace(':42', ':042')],
])('an id of %s is refused', (_, id) => {
  expect(() => messageIdentity(ACCOUNT, 'Work', id)).toThrow(
    'IMAP message belongs to another mailbox or folder',
  )
})

test.each([ref.replace('v2', 'v1'), `${ref}:*`, `${ref}\n`, ''])('%j is no id', id => {
  expect(() => messageIdentity(ACCOUNT, 'Work', id)).toThrow('Invalid IMAP message identity')
})
