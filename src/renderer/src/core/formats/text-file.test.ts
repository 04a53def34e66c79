/*
 * Encodes known texts with iconv-lite and expects `decodeTextFile` to return them unchanged,
 * whichever code page the reader's languages lead to.
 */
import iconv from 'iconv-lite'
import { expect, test } from 'vitest'
import { decodeTextFile } from './text-file.ts'

test.each([
  ['UTF-8', '이름,금액\r\n김민준,3', 'utf-8', ['ko-KR']],
  ['the code page of the reader', '이름,금액\r\n김민준,3', 'cp949', ['en-US', 'ko']],
  ['another one of the same language', '姓名,金額', 'big5', ['zh-TW']],
  ['Latin letters', 'Straße;Größe\r\n', 'windows-1252', ['en-US']],
  ['Latin letters, read by a Japanese', 'café, 3 €\r\n', 'windows-1252', ['ja-JP']],
  ['UTF-16 with its mark', 'Größe', 'utf-16', ['de-DE']],
])('a text file in %s is readable', (_, text, codec, languages) => {
  expect(decodeTextFile(iconv.encode(text, codec), languages)).toBe(text)
})

test('a text that was cut within a character stays as it is', () => {
  // Leaves two of the three bytes of `€`. They decode to one broken character against two intact
  // ones, `ö` and `ß`, so UTF-8 is kept.
  const cut = new TextEncoder().encode('Größe: 3 €').subarray(0, -1)
  expect(decodeTextFile(cut, ['de-DE'])).toBe('Größe: 3 \ufffd')
})
