/*
 * Checks both sides of `maskPrivateWords`: what has to disappear from a log line, and what has to
 * survive so that the line stays useful. The inputs are parser errors, addresses with queries,
 * folder names and JSON requests repeated in errors. Several lines must come back unchanged, which
 * guards against patterns that match too much.
 */
import { expect, test } from 'vitest'
import { maskPrivateWords } from './private-words.ts'
import { shortHash } from './values.ts'

/**
 * Uses the real message of `JSON.parse`, so the test fails if the runtime words it in a way that
 * the mask doesn't know.
 */
const parseFailureOf = (text: string): string => {
  try {
    return JSON.stringify(JSON.parse(text))
  } catch (error) {
    return String(error)
  }
}

test('a log line tells what went wrong, but nothing from the mail or a signed address', () => {
  // The second text has quotation marks inside and the third a line break, so the mask must not
  // stop at either.
  for (const text of ['Dear Ann, see you', '{"subject": Dear "Ann", see you', 'Dear\n"Ann'])
    expect(maskPrivateWords(`${parseFailureOf(text)} at read`)).toBe(
      "SyntaxError: Unexpected token 'D', … is not valid JSON at read",
    )
  expect(maskPrivateWords('GET https://host/a?sig=b%2Fc&se=1#top, "http://host/b?q=Ann" 404')).toBe(
    'GET https://host/a?sig=…&se=…#top, "http://host/b?q=…" 404',
  )
  const line = 'at https://host/app.js:12:5 {"is":"JSON"} path:/api/a?b=c'
  expect(maskPrivateWords(line)).toBe(line)
})

test('a log line distinguishes folders without the names that the user has given them', () => {
  const lineOf = (folder: string) =>
    `list folder:${folder} wait_ms:2 parent_folder_id:- to_folder_id:${folder}\nfolder_id:${folder}`
  for (const folder of ['INBOX', 'sentitems', '-'])
    expect(maskPrivateWords(lineOf(folder))).toBe(lineOf(folder))
  // Neither ": " nor the two-letter "re:" may end a name, or the rest of it would stay readable.
  for (const folder of ['My divorce: costs', 'Re:port re:Ann'])
    expect(maskPrivateWords(lineOf(folder))).toBe(lineOf(shortHash(folder) ?? ''))
})

test.each([
  'history_expired folder_id:INBOX → resetting cursors',
  'Outlook deltaLink expired folder_id:inbox recovering_in_tick',
  'hasMore rearm failed folder_id:INBOX TypeError: cursor is not a function',
])('a log line keeps the text after a folder: %s', line => {
  expect(maskPrivateWords(line)).toBe(line)
})

test('an error that repeats the request keeps its reason, but nothing that the user has written', () => {
  const request = {
    subject: 'Ann "A" Lee',
    count: 2,
    to: ['Ann "A" [Sales] <ann@host>', 'Bob <bob@host>'],
    answer: [['Yes'], ['Ann']],
    password: 'Ann',
    mode: 'reply',
  }
  const told = '{"subject":"…","count":2,"to":[…],"answer":[…],"password":"…","mode":"reply"}'
  expect(maskPrivateWords(`reason:No: /api/send ${JSON.stringify(request)}`)).toBe(
    `reason:No: /api/send ${told}`,
  )
  let [quoted, safe] = [JSON.stringify(request), told]
  // Each round quotes the JSON once more, so the marks around a member have 1, 3 and then 7
  // backslashes before them.
  for (let depth = 0; depth < 3; depth++) {
    quoted = JSON.stringify({ code: 400, message: quoted })
    safe = JSON.stringify({ code: 400, message: safe })
    expect(maskPrivateWords(quoted)).toBe(safe)
  }
  // A value that was cut off has no closing mark, so everything up to the end is masked.
  expect(maskPrivateWords('body:{"user_prompt":"Dear Ann, se')).toBe('body:{"user_prompt":"…')
  expect(maskPrivateWords('body:{"to":["Ann [Sales]","Bo')).toBe('body:{"to":[…')
  const withPictures = JSON.stringify({ html: 'A'.repeat(2 ** 23), code: 1 })
  expect(maskPrivateWords(withPictures)).toBe('{"html":"…","code":1}')
})
