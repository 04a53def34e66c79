/*
 * Checks how typed mail servers are brought into one form or refused with a kind of error. Hosts
 * and ports are tried alone first, then both servers together, where right fields yield a value
 * and wrong ones a list.
 */
import { expect, test } from 'vitest'
import {
  normalizeImapHost,
  normalizeImapPort,
  validateImapSmtpCustomEndpoints,
} from './endpoint-validation.ts'

const SERVERS = {
  imapHost: 'imap.mail.test',
  imapPort: 993,
  imapTls: 'implicit',
  smtpHost: 'smtp.mail.test',
  smtpPort: '587',
  smtpTls: 'starttls',
} as const

// The long hosts sit on both sides of the limit: 25 times 10 characters plus "abc" makes 253, and
// "abcd" makes 254. The row with "ö." is only 87 characters as typed, but each "ö." becomes
// "xn--nda.", which makes 327.
test.each([
  [' IMAP.Example.ORG.. ', 'imap.example.org'],
  ['pöst.example', 'xn--pst-sna.example'],
  [`${'a23456789.'.repeat(25)}abc`, `${'a23456789.'.repeat(25)}abc`],
  [`${'a23456789.'.repeat(25)}abcd`, 'invalid_host'],
  [`${'ö.'.repeat(40)}example`, 'invalid_host'],
  ['', 'invalid_host'],
  ['mail', 'invalid_host'],
  ['a b.example', 'invalid_host'],
  ['imap://x', 'invalid_host'],
  ['mail.example:993', 'invalid_host'],
  ['mail.example/x', 'invalid_host'],
  ['ann@mail.example', 'invalid_host'],
  ['-mail.example', 'invalid_host'],
  ['mail..example', 'invalid_host'],
  ['127.0.0.1', 'ip_literal'],
  ['127.1.', 'ip_literal'],
  ['127.0x1', 'ip_literal'],
  ['[::1]', 'ip_literal'],
  // For the system, full-width digits and letters are the same as the usual ones.
  ['０x7f.1', 'ip_literal'],
  ['１２７.０.０.１', 'ip_literal'],
])('the host "%s" gives "%s"', (typed, expected) => {
  const result = normalizeImapHost(typed)
  expect(result.ok ? result.value : result.kind).toBe(expected)
})

test('a port is a whole number that a server can listen on', () => {
  // An empty text turns into 0 and so falls below the range.
  const accepted = [1, 65_535, ' 993 ', '٩٩٣', '９９３', 0, 65_536, 993.5, '', 'x', true, false].map(
    port => normalizeImapPort(port).ok,
  )
  expect(accepted).toEqual([true, true, true, true, true, false, false, false, false, false, false, false])
})

test('every wrong field of the two servers is named, in the order of the form', () => {
  // The SMTP port goes in as text and comes out as a number.
  expect(validateImapSmtpCustomEndpoints(SERVERS)).toEqual({
    ok: true,
    errors: [],
    value: {
      imap: { host: 'imap.mail.test', port: 993, tls: 'implicit' },
      smtp: { host: 'smtp.mail.test', port: 587, tls: 'starttls' },
    },
  })
  expect(validateImapSmtpCustomEndpoints({ ...SERVERS, smtpPort: 70_000, imapHost: '127.0.0.1' })).toEqual({
    ok: false,
    errors: [
      { field: 'imapHost', kind: 'ip_literal' },
      { field: 'smtpPort', kind: 'invalid_port' },
    ],
  })
})
