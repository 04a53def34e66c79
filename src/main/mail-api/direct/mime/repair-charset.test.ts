/*
 * Checks that the repair of a raw message touches only what a parser would misread. One table
 * holds messages that must come back untouched, another those in which a single text part gains a
 * charset, and the last test covers 8-bit header lines. Results are compared as Latin-1 text, one
 * character per byte, so any stray change shows.
 */
import iconv from 'iconv-lite'
import libmime from 'libmime'
import { expect, test } from 'vitest'
import { multipart, nestedParts, rawMail } from '#tests/support/mail-servers/raw-mail.ts'
import { prepareMessageSource } from './repair-charset.ts'

const latin1 = (text: string) => Buffer.from(text, 'latin1')
const repair = (raw: Buffer) => prepareMessageSource(raw, []).toString('latin1')
const UNLABELLED = rawMail('Content-Type: text/plain', '', latin1('Grüße'))

// The Subject of the multipart stays raw because only fields of parts without children are
// rewritten. "--mixed up" separates nothing, so the unlabelled text after it still belongs to the
// part that declares utf-8.
test.each([
  ['ASCII', rawMail('Content-Type: text/plain', '', 'Hello')],
  ['UTF-8', rawMail('Content-Type: text/plain', '', 'Grüße')],
  ['a header alone', rawMail('Content-Type: text/plain')],
  [
    'a declared charset, even a wrong one',
    rawMail('Content-Type: text/plain; charset=utf-8', '', latin1('ü')),
  ],
  ['a part that is no text', rawMail('Content-Type: image/png', '', latin1('\x89PNG'))],
  ['a file without a type', rawMail('Content-Disposition: inline; filename=logo.png', '', latin1('\x89PNG'))],
  ['the colours of a terminal', rawMail('Content-Type: text/plain', '', '\x1b[31mfailed\x1b[0m')],
  ['the header of a multipart', rawMail(latin1('Subject: Grüße'), multipart('mixed', rawMail('', 'Hi')))],
  [
    'what follows the closing delimiter',
    rawMail(multipart('mixed', rawMail('', 'Hi')), '--mixed', UNLABELLED),
  ],
  [
    'what follows a false delimiter',
    multipart('mixed', rawMail('Content-Type: text/plain; charset=utf-8', '', '--mixed up', UNLABELLED)),
  ],
  ['parts below 100 levels', Buffer.concat([nestedParts(101), UNLABELLED])],
])('%s is not changed', (_, raw) => {
  // Compares identity: an equal copy would fail.
  expect(prepareMessageSource(raw, [])).toBe(raw)
})

// The walk drops a multipart at depth 100 but still collects a leaf there, hence 100 levels here
// and 101 above.
test.each([
  ['at 100 levels', Buffer.concat([nestedParts(100), UNLABELLED])],
  [
    'after a delimiter with blanks',
    rawMail('Content-Type: multipart/mixed;', ' boundary=b', '', '--b \t', UNLABELLED),
  ],
  ['in lines that end in LF', latin1(multipart('mixed', UNLABELLED).toString('latin1').replaceAll('\r', ''))],
])('a part is found %s, and nothing else changes', (_, raw) => {
  expect(repair(raw)).toBe(raw.toString('latin1').replace('text/plain', '$&; charset=windows-1252'))
})

test('8-bit header lines become encoded words that keep their blanks and split no character', () => {
  const subject = `Re: 你好  世界 ${'😀é'.repeat(30)} end`
  const [first = '', second] = repair(rawMail(`Subject: ${subject}`, '\tGrüße', '', 'Hi')).split('\r\n')
  expect(first).toMatch(/^Subject: Re: =\?UTF-8\?B\?[ -~]+$/)
  expect(libmime.decodeWords(first)).toBe(`Subject: ${subject}`)
  // Six bytes per "😀é" make 180, split into words of 42, 42, 42, 42 and 12 bytes, because a
  // further emoji would exceed 45.
  for (const [word, base64 = ''] of first.matchAll(/=\?UTF-8\?B\?(.*?)\?=/g)) {
    expect(word.length).toBeLessThanOrEqual(75)
    expect(iconv.decode(Buffer.from(base64, 'base64'), 'utf-8')).not.toContain('\ufffd')
  }
  expect(second).toBe('\tGr=?UTF-8?B?w7zDnw==?=e')
})
