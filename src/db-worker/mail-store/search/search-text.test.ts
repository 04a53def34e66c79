/*
 * Checks that texts and queries, which are prepared by different functions, still meet in a real
 * FTS5 table built from the store's own schema. Further tests call the extraction of bodies and
 * recipients directly, and compare the word splitting in TypeScript with that of SQLite. A change
 * to one side alone shows up here as a missing or an extra match.
 */
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { indexedWords, segmentFtsText } from '#shared/mail/index-words.ts'
import { EMAIL_FTS_DDL } from '../file/schema.ts'
import { escapeFtsQuery, extractFtsBody, ftsRecipients } from './search-text.ts'

const isFound = (text: string, query: string): boolean => {
  const connection = new DatabaseSync(':memory:')
  connection.exec(EMAIL_FTS_DDL)
  connection.prepare('INSERT INTO email_fts (body) VALUES (?)').run(segmentFtsText(text))
  const found = connection
    .prepare('SELECT 1 FROM email_fts WHERE email_fts MATCH ?')
    .get(escapeFtsQuery(query))
  connection.close()
  return found !== undefined
}

// The last word may be incomplete, so `open` finds "opens", but `ope the` fails because `ope`
// comes first. A single Latin letter has to be a whole word: `b` finds "plan B", while `o` finds
// nothing. For Chinese the characters must be adjacent, so `北开` fails although both occur.
// Operators and column names typed by the user count as plain words.
test.each([
  ['The café opens', 'opens CAFE', true],
  ['The café opens', 'open', true],
  ['The café opens', 'ope the', false],
  ['The café opens', 'o', false],
  ['plan B', 'b', true],
  ['明天在北京开会', '北京', true],
  ['明天在北京开会', '京北', false],
  ['明天在北京开会', '北开', false],
  ['𠀀𠀁', '𠀁', true],
  ['회의 자료', '자료', true],
  ['นัดประชุมพรุ่งนี้เช้า', 'ประชุม', true],
  ['นัดประชุมพรุ่งนี้เช้า', 'พรุ่ง', true],
  ['นัดประชุมพรุ่งนี้เช้า', 'นี่', false],
  ['कल दिल्ली चलें', 'दिल्ली', true],
  ['दाल ले आना', 'दिल्ली', false],
  ['Ваш счёт за май', 'счет май', true],
  ['Ваш счет за май', 'счёт', true],
  ['Ваш счёт за май', 'сче', true],
  ['Ваш счёт за май', 'счет июнь', false],
  ['Łukasz, Hauptstraße 9', 'lukasz hauptstrasse', true],
  ['Lukasz, Hauptstrasse 9', 'Łukasz Straße', false],
  ['Lukasz, Hauptstrasse 9', 'Łukasz Hauptstraße', true],
  ['HAUPTSTRAẞE 9', 'hauptstraße', true],
  ['أرسل أحمد الفاتورة غدًا', 'احمد الفاتوره غدا', true],
  ['お支払いは７月１５日、ＡＢＣ銀行', '7月15日 abc', true],
  ['７月＂１５日', '＂15日', true],
  ['Donau\u00addampf', 'Donaudampf', true],
  ['Donaudampf', 'Donau\u00addampf', true],
  ['The café opens', '"" "', false],
  ['The café opens', '"caf', true],
  ['NOT a AND b* (c)', 'NOT (c) AND b*', true],
  ['The café opens', 'body:opens', false],
  ['The café opens', 'café - opens', true],
])('searches the text %j for %j, with a result: %s', (text, query, found) => {
  expect(isFound(text, query)).toBe(found)
})

test.each(['Grüße', 'café', "don't", 'smørrebrød', 'Zoë', 'Donaudampf', 'x < y'])(
  'finds %j in a body that writes its letters as entities',
  query => {
    // Mixes named, decimal and hexadecimal entities. `&uuml;` becomes a bare "u", which still
    // matches because the index ignores accents, and `&shy;` vanishes so that "Donaudampf" stays
    // one word.
    const html = `Gr&uuml;&szlig;e caf&#xE9; don&rsquo;t sm&oslash;rrebr&#248;d Zo&Euml; Donau&shy;dampf x&nbsp;&lt; y`
    expect(isFound(extractFtsBody(html, null), query)).toBe(true)
  },
)

test('splits words as the index does', () => {
  const connection = new DatabaseSync(':memory:')
  // An `instance` vocabulary table has one row for each occurrence of a word, so ordering by
  // offset gives the words of a text in sequence.
  connection.exec(`${EMAIL_FTS_DDL}; CREATE VIRTUAL TABLE words USING fts5vocab(email_fts, instance)`)
  const insert = connection.prepare('INSERT INTO email_fts (rowid, body) VALUES (?, ?)')
  const texts = [
    'The CAFÉ’s e-mail, "re: plan_B" <ada.lovelace+list@mail.test>',
    'cafe\u0301 Ångström Straße İzmir №5 ½ 1,250.00 €',
    '明天在北京开会 room 3, 회의 자료, カフェ',
    'naïve—résumé…done\u00a0now 👍ok',
    'Привет, мир',
    'นัดประชุม 9 โมง',
    'شكرًا أحمد، ７月ＡＢ',
    'हिंदी, दिल्ली',
  ]
  for (const [index, text] of texts.entries()) {
    insert.run(index, segmentFtsText(text))
    const words = connection.prepare('SELECT term FROM words WHERE doc = ? ORDER BY offset').all(index)
    expect(indexedWords(text)).toEqual(words.map(({ term }) => term))
  }
  connection.close()
})

// Plain text made of blanks counts as missing. Entities are decoded after the tags are removed, so
// the `<` from `&lt;` is not taken for the start of a tag.
test.each([
  ['<p>from html</p>', '  plain text ', '  plain text '],
  ['<p>from html</p>', ' \n', 'from html'],
  ['<p>https://post.test/a</p>', '', 'https://post.test/a'],
  ['<p>Your invoice is due</p>', 'See https://post.test', 'See https://post.test Your invoice is due'],
  [null, undefined, ''],
  ['<STYLE>p { color: red }</Style ><p>a</p><script>b("</p>")</script\n>c', '', 'a c'],
  ['a<br>b&nbsp;&amp;&LT;&#39;\n\n c', '', "a b &<' c"],
  ['1 &lt; 2<p>3 < 4', '', '1 < 2 3 < 4'],
  ['kept<style>never closed', '', 'kept'],
  ['two<style>b {}</style>words', '', 'two words'],
])('takes from the html %j and the text %j: %j', (html, text, indexed) => {
  expect(extractFtsBody(html, text)).toBe(indexed)
})

test('cuts long bodies, but never inside a character', () => {
  expect(extractFtsBody(null, 'a'.repeat(60_000))).toHaveLength(50_000)
  // The emoji takes two UTF-16 units, at positions 50,000 and 50,001. A cut at exactly 50,000
  // would leave half of it, so it is dropped whole.
  expect(extractFtsBody(`<p>${'a'.repeat(49_999)}😀`, null)).toBe('a'.repeat(49_999))
})

test('a body made to block the thread takes no longer than any other', () => {
  const start = process.threadCpuUsage()
  // Repeats openings that have no proper end up to about two million characters. A pattern that
  // reads the whole rest again from each of them would take quadratic time.
  for (const trap of ['<', '<style', '</style', '<script>', ' ', '&nbsp;', '<style></style ']) {
    extractFtsBody(trap.repeat(2_000_000 / trap.length), null)
  }
  // `threadCpuUsage` counts microseconds, so the limit is five seconds of this thread's own work
  // for the seven bodies together, whatever else the machine is doing.
  expect(process.threadCpuUsage(start).user / 1000).toBeLessThan(5_000)
})

test('indexes recipients without Bcc', () => {
  const extras = { to: ['Ann <ann@example.org>', 7], cc: ['bob@example.org'], bcc: ['eve@example.org'] }
  expect(ftsRecipients(JSON.stringify(extras))).toBe('Ann <ann@example.org> bob@example.org')
  // Missing, broken or unexpected JSON gives an empty text instead of an error, as does a string
  // where a list belongs.
  for (const odd of [null, '{', '{"to":"ann@example.org"}', 'null']) expect(ftsRecipients(odd)).toBe('')
})
