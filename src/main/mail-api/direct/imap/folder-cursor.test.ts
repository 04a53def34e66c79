/*
 * Checks that a folder cursor survives encoding and decoding, and that a damaged or foreign one
 * throws. Both tests start from one owner and one valid cursor. The first rewrites single fields
 * of its token, while the second replaces the known messages and looks at which come back.
 */
import { expect, test } from 'vitest'
import { decodeCursor, encodeCursor, flagsToRemember, type KnownMessage } from './folder-cursor.ts'

const owner = { account_id: 'imap-ada@mail.test', credential_generation: 2 }
const cursor = { validity: 7, lastUid: 9, known: [[9, ['\\Seen']]], before: 9 } as const
const token = encodeCursor(owner, 'INBOX', cursor)

/**
 * The payload is base64url, which has no colon, so it starts after the last one in the token.
 */
const edited = (changes: object): string => {
  const start = token.lastIndexOf(':') + 1
  const fields = { ...JSON.parse(Buffer.from(token.slice(start), 'base64url').toString()), ...changes }
  return token.slice(0, start) + Buffer.from(JSON.stringify(fields)).toString('base64url')
}

const readBack = (known: readonly KnownMessage[]) =>
  decodeCursor(owner, 'INBOX', encodeCursor(owner, 'INBOX', { ...cursor, known }))?.known ?? []

test('a cursor is read as it was written, and refused if anything is wrong with it', () => {
  expect(decodeCursor(owner, 'INBOX', edited({}))).toEqual(cursor)
  for (const foreign of ['of-the-backend', token.padEnd(100_001, 'A')])
    expect(() => decodeCursor(owner, 'INBOX', foreign)).toThrow('requires a folder bootstrap')
  // Each entry spoils one field: 2 ** 53 is the first integer past the safe range, and 501
  // messages are one more than a cursor keeps.
  const faults = [
    { account: 'imap-ben@mail.test' },
    { folder: 'Sent' },
    { generation: 1 },
    { validity: -1 },
    { lastUid: 2 ** 53 },
    { before: 0 },
    { known: [[0, []]] },
    { known: [[1, [7]]] },
    { known: Array.from({ length: 501 }, (_, n) => [n + 1, []]) },
  ]
  for (const broken of [token.slice(0, -9), ...faults.map(edited)])
    expect(() => decodeCursor(owner, 'INBOX', broken)).toThrow('Invalid native IMAP cursor')
})

test('the 500 highest UIDs are remembered, or fewer if their keywords would make the cursor unreadable', () => {
  const messages = (flags: readonly string[]) =>
    Array.from({ length: 600 }, (_, n) => [600 - n, flags] as const)
  // The input runs from UID 600 down to 1, and 101 to 600 come back in ascending order.
  expect(readBack(messages([]))).toEqual(messages([]).slice(0, 500).reverse())
  const keywords = Array.from({ length: 120 }, (_, n) => `$Label${n}`)
  const crowded = readBack(messages(flagsToRemember([...keywords, 'x'.repeat(256), '\\Seen'])))
  expect(crowded.at(-1)).toEqual([600, expect.arrayContaining(['\\Seen'])])
})
