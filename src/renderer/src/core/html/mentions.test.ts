/*
 * Runs the mention helpers on one shared piece of HTML, then the display name on single addresses.
 */
import { expect, test } from 'vitest'
import {
  addressDisplayName,
  extractMentionedAddresses,
  htmlMentionsAny,
  markOwnMentions,
} from './mentions.ts'

/**
 * Only the first two links are mentions: Ada's sign is an entity inside the link, Bob's stands
 * before it. Cy's comes after an empty link.
 */
const BODY = `<a href="mailto:Ada@x.example?subject=a"><b>&nbsp;&#064;Ada</b></a> @<a href='mailto:bob@x.example'>Bob</a>
  <a href="mailto:cy@x.example"></a>@ <a href="https://x.example">@web</a> <a href="mailto:ada@x.example">ada@x.example</a>`

test('a mention has its at sign in front of the link or of its text', () => {
  expect(extractMentionedAddresses(BODY + BODY)).toEqual(['ada@x.example', 'bob@x.example'])
  expect(htmlMentionsAny(BODY, ['Bob <BOB@x.example> '])).toBe(true)
  expect(htmlMentionsAny(BODY, ['cy@x.example', ''])).toBe(false)
})

test('own mentions are marked once', () => {
  // The empty own address must be dropped, or it would equal the empty text returned for tags that
  // mention nobody.
  const marked = markOwnMentions(BODY, ['ADA@x.example', ''])
  expect(marked).toBe(BODY.replace('subject=a"', '$& data-vdv-mention-me="ada@x.example"'))
  expect(markOwnMentions(marked, ['ada@x.example'])).toBe(marked)
})

test.each([
  ['mailto:ADA.love_lace.42+news@x.example', 'Ada Love Lace'],
  ['4711@X.example', '4711@x.example'],
  [null, ''],
])('%s is called %j', (address, name) => expect(addressDisplayName(address)).toBe(name))
