/*
 * Checks how typed, pasted and suggested text becomes recipients. The tables pair a text with the
 * address, entries or leftover names expected from it, with names that contain commas, quotes,
 * field names or whole addresses. The last table also compares three separate readers of an entry.
 */
import { expect, test } from 'vitest'
import { bareAddressOf } from '#shared/mail/addresses.ts'
import { parseOne } from '../reply-recipients.ts'
import { extractEmail } from '../typed-addresses.ts'
import {
  listNamesWithoutAddress,
  pastedRecipients,
  recipientFromSuggestion,
  recipientFromTyped,
  splitTypedRecipients,
} from './recipient-text.ts'

// An address inside a quoted name does not count, so a text with nothing else gives null, while
// the unfinished "ann@" is given back as it stands.
test.each([
  ['Ann < a@x.test >', 'a@x.test'],
  ['write to a@x.test, please', 'a@x.test'],
  ['Ann <Sales> a@x.test', 'a@x.test'],
  ['ann@', 'ann@'],
  ['Ann', null],
  ['"Boss <a@x.test>" <b@y.test>', 'b@y.test'],
  ['"Boss \\" <a@x.test>" b@y.test', 'b@y.test'],
  ['"Boss <a@x.test>"', null],
  ["o'brien@x.test", "o'brien@x.test"],
  ['\u202aann@x.test\u202c', 'ann@x.test'],
  ['Ann <mailto:ann@x.test?subject=Hi>', 'ann@x.test'],
  ['Ann (ann@x.test).', 'ann@x.test'],
  ['E-mail:ann@x.test', 'ann@x.test'],
])('the address in %s is %s', (text, address) => expect(extractEmail(text)).toBe(address))

// In the first text the backslash skips the quote behind it, so the comma is still inside the
// name. In the second only the semicolon cuts, and the tail keeps its space.
test('typing cuts neither inside a name that is still open nor inside brackets', () => {
  expect(splitTypedRecipients('"Ode \\", Be')).toBeNull()
  expect(splitTypedRecipients('"Ode, Ben" <b,@x.test>; c')).toEqual({
    parts: ['"Ode, Ben" <b,@x.test>'],
    tail: ' c',
  })
})

test.each([
  ['a@x.test b@x.test;c@x.test\r\nd@x.test', ['a@x.test', 'b@x.test', 'c@x.test', 'd@x.test']],
  ['Ode, Ben <b@x.test>; Cy <c@x.test>', ['"Ode, Ben" <b@x.test>', 'Cy <c@x.test>']],
  ['Heading\tBen <b@x.test>', ['Ben <b@x.test>']],
  ['"Boss <a@x.test>" <b@y.test>, "c@x.test" <c@x.test>', ['b@y.test', 'c@x.test']],
  ["'a@x.test' <a@x.test>; b@x.test <B@x.test>", ['a@x.test', 'B@x.test']],
  ['ann@old.test <ann@new.test>, b@x.test, <c@x.test>', ['ann@new.test', 'b@x.test', 'c@x.test']],
  ['\'a@x.test\'；"b@x.test"，mailto:c@x.test', ['a@x.test', 'b@x.test', 'c@x.test']],
  ['a@x.test، b@x.test؛ c@x.test،', ['a@x.test', 'b@x.test', 'c@x.test']],
  ['Sales; Ode, Ben <b@x.test>', ['"Ode, Ben" <b@x.test>']],
  [
    'To: Ode, Ben <b@x.test>; Cy <c@x.test>\nCc: "Lee; Di" <d@x.test>',
    ['"Ode, Ben" <b@x.test>', 'Cy <c@x.test>', '"Lee; Di" <d@x.test>'],
  ],
  [
    'Cc: <c@x.test>, "Cc: Ada" <a@x.test>, Lab: Di <d@x.test>',
    ['c@x.test', '"Cc: Ada" <a@x.test>', '"Lab: Di" <d@x.test>'],
  ],
])('pasting %j gives %j', (text, entries) => expect(pastedRecipients(text)).toEqual(entries))

test('a single copied recipient loses the name of its field', () => {
  expect(recipientFromTyped('收件人：王伟 <w@x.test>', 'w@x.test')).toBe('王伟 <w@x.test>')
  expect(recipientFromTyped('À\u00a0: Ann <a@x.test>', 'a@x.test')).toBe('Ann <a@x.test>')
  expect(recipientFromTyped('RE/MAX: Tom <t@x.test>', 't@x.test')).toBe('"RE/MAX: Tom" <t@x.test>')
})

// "Lovelace, Ada" stays one person because a semicolon follows; "Cy, Di" has none and gives two.
test.each([
  ['Lovelace, Ada; Ode, Ben <b@x.test>, Cy, Di', ['Lovelace, Ada', 'Cy', 'Di']],
  ['王伟，b@x.test、李娜', ['王伟', '李娜']],
  ['منى؛ b@x.test، آدم', ['منى', 'آدم']],
  ['Ada Lovelace\ta@x.test', []],
])('%j leaves %j without an address', (text, names) => expect(listNamesWithoutAddress(text)).toEqual(names))

// The line break in the fourth name becomes one space, so it cannot start a header.
test.each([
  [{ displayName: 'Ben', derivedName: true }, 'ben@x.test'],
  [{ displayName: 'ben' }, 'ben@x.test'],
  [{ displayName: 'ben', derivedName: false, source: 'remote' }, 'ben@x.test'],
  [{ displayName: 'Ben\r\nBcc: spy' }, '"Ben Bcc: spy" <ben@x.test>'],
  [{ displayName: 'Boss" <a@y.test>' }, '"Boss\\" <a@y.test>" <ben@x.test>'],
])('the suggestion %j becomes %s, which everybody reads as the same person', (name, entry) => {
  expect(recipientFromSuggestion({ email: 'ben@x.test', ...name })).toBe(entry)
  // The set shrinks to one address only if all three readers agree.
  expect(new Set([extractEmail(entry), bareAddressOf(entry), parseOne(entry)?.email])).toEqual(
    new Set(['ben@x.test']),
  )
})
