/*
 * Checks the parser by changing one valid record: unknown fields are dropped, while a bad value in
 * a known field makes the whole record fail.
 */
import { expect, test } from 'vitest'
import { exampleCredentials } from '#tests/support/mail-servers/mail-credentials.ts'
import { parseMailCredentials } from './mail-credentials.ts'

const valid = exampleCredentials({ charset_hints: ['EUC-KR', 'ks_c_5601-1987'] })
/**
 * Replaces whole top-level fields, so a changed endpoint has to spread its other values itself.
 */
const parse = (changes: object) => parseMailCredentials({ ...valid, ...changes }, valid.account_id)

test('keeps only the known fields, and an older backend may leave out the character sets', () => {
  expect(parse({ token: 'x', imap: { ...valid.imap, rejectUnauthorized: false } })).toStrictEqual(valid)
  expect(parse({ charset_hints: undefined }).charset_hints).toEqual([])
})

// 2 ** 53 is the first whole number that is not a safe integer, and 65,536 is one above the
// highest port. Unlike undefined, null gets no default for `charset_hints`.
test.each([
  { account_id: 'imap-other@mail.test' },
  { email: null },
  { username: '' },
  { password: '' },
  { credential_generation: 0 },
  { preset_revision: 2 ** 53 },
  { imap: { ...valid.imap, tls: 'none' } },
  { imap: { ...valid.imap, host: '' } },
  { smtp: { ...valid.smtp, port: 65_536 } },
  { smtp: { ...valid.smtp, port: '587' } },
  { search_scope: 'body' },
  { sync_window: undefined },
  { charset_hints: null },
  { charset_hints: ['utf-8', 8] },
])('refuses %o', changes => {
  expect(() => parse(changes)).toThrow(new Error('Invalid mailbox credential response'))
})
