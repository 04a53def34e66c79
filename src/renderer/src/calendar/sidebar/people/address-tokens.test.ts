/*
 * Checks how free text becomes a list of addresses, and when a suggestion's name counts as a real
 * one.
 */
import { expect, test } from 'vitest'
import { addableEmailsIn, queueEmails, splitTokenTail, suggestionRealName } from './address-tokens.ts'

test('typed text yields only valid addresses, each once', () => {
  // Mixes Latin, full-width and Arabic separators. The address inside the quoted name must not be
  // found, and "Sales <team>" and "ben@" are no addresses.
  const { tokens, tail } = splitTokenTail(
    'Ada <Ada@x.test>，Sales <team>; ada@X.test,ben@, "Boss <a@y.test>" <cy@x.test>\nwrite to ode@x.test؛ mi',
  )
  expect(tail).toBe(' mi')
  // The queued address keeps its first place, and both spellings of Ada become one.
  expect(queueEmails(['ode@x.test'], addableEmailsIn(tokens))).toEqual([
    'ode@x.test',
    'ada@x.test',
    'cy@x.test',
  ])
})

test('several people are found even without commas between them', () =>
  expect(addableEmailsIn(['ann@x.test bob@x.test', 'Cy <cy@x.test>，dee@x.test'])).toEqual([
    'ann@x.test',
    'bob@x.test',
    'cy@x.test',
    'dee@x.test',
  ]))

test.each([
  [{ displayName: 'Ada Lovelace' }, 'Ada Lovelace'],
  [{ displayName: 'Ada Lovelace', derivedName: true }, null],
  [{ displayName: 'ada.lovelace' }, null],
  [{ displayName: 'ada.lovelace@x.test' }, null],
])('the suggestion %j has the name %s', (suggestion, name) =>
  expect(suggestionRealName({ email: 'ada.lovelace@x.test', ...suggestion })).toBe(name),
)
