/*
 * Checks how a stored mail becomes what the embedded page receives: separate names and addresses,
 * cleaned HTML, or text where the HTML cannot be used. Most tests share one scrubber with a real
 * thread. Those that exhaust its memory or time create their own, with limits to suit.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import type { EmailRow } from '#shared/types/email.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { createHtmlScrubber } from './html-scrubber.ts'
import { toStrovaneEmailFull, toStrovaneEmailPreview } from './page-email.ts'

const row = (fields: Partial<EmailRow> = {}): EmailRow => ({
  id: 'm1',
  accountId: 'gmail-a',
  folderId: 'INBOX',
  threadId: 't1',
  subject: 'Tea',
  snippet: 'At four?',
  from: '"Lovelace, Ada" <ada@post.example>',
  date: '2026-05-04T10:00:00Z',
  unread: true,
  isStarred: false,
  isDraft: false,
  ...fields,
})

const scrubber = createHtmlScrubber()
beforeAll(() => afterUse(scrubber.close))

const read = async (fields: Partial<EmailRow>): Promise<string> =>
  (await toStrovaneEmailFull(row(fields), scrubber)).content

test('a page gets names separately from addresses, and a text even if the mail has only HTML', async () => {
  const email = row({
    to: ['bo@post.example, "Day, Cy" <cy@post.example>'],
    cc: ['Di <di@post.example>'],
    htmlBody: '<p>At <b>four</b>?</p>',
  })
  const ada = { name: 'Lovelace, Ada', email: 'ada@post.example' }
  expect(await toStrovaneEmailPreview(email)).toMatchObject({ from: ada, bodyText: 'At four?' })
  // Even a mail with a text body is previewed by its snippet.
  const note = { ...email, textBody: 'See https://post.example' }
  expect(await toStrovaneEmailPreview(note)).toMatchObject({ bodyText: 'At four?' })
  const full = await toStrovaneEmailFull(email, { scrub: async html => html })
  expect(full).toMatchObject({ from: email.from, sender: ada, content: email.htmlBody })
  // One entry of the field can hold several addresses, and the comma within the quoted name does
  // not separate them.
  expect(full.recipients).toEqual([
    { name: '', email: 'bo@post.example', kind: 'to' },
    { name: 'Day, Cy', email: 'cy@post.example', kind: 'to' },
    { name: 'Di', email: 'di@post.example', kind: 'cc' },
  ])
})

// In the second case the parser sees one tag named scr<script. Removing it leaves the rest as
// text, so the pieces never join into a script tag.
test.each([
  ['<script>run()', ''],
  ['<p>a<scr<script>x</script>ipt>run()</script></p>', '<p>axipt&gt;run()</p>'],
  ['<a href=javascript:run()>a</a>', '<a href="blocked:run()">a</a>'],
  ['<a href=" VBScript&#58;run()">a</a>', '<a href="blocked:run()">a</a>'],
  ['<p title="x"onerror=run()>set one = 2</p>', '<p title="x">set one = 2</p>'],
  ['<svg><a><animate attributeName="href" values="javascript:run()"/></a></svg>', '<svg><a></a></svg>'],
  [
    '<style>p { color: red }</style><p><img src="cid:a"><a href="app:b">b</a></p>',
    '<style>p { color: red }</style><p><img src="cid:a"><a href="app:b">b</a></p>',
  ],
])('of %s only what runs is taken out', async (htmlBody, content) => {
  expect(await read({ htmlBody })).toBe(content)
})

test('HTML that becomes too long is not cut within a tag', async () => {
  // Each ampersand is written as five characters, so 60,000 of them grow to 300,000, above the
  // limit of 200,000. The whole paragraph is left out.
  expect(await read({ htmlBody: `<b>a</b><p title="${'&'.repeat(60_000)}">b` })).toBe('<b>a</b>')
})

test('a mail that would fill the memory is shown as text, and the next one is cleaned normally', async () => {
  // Each paragraph reopens all 4000 unclosed tags, which makes 80 million elements from 20,000
  // paragraphs. The ids differ because the parser reopens at most three identical tags.
  const unclosed = Array.from({ length: 4000 }, (_, number) => `<b id=${number}>`).join('')
  const htmlBody = `<p>${unclosed}${'<p>x'.repeat(20_000)}`
  const small = createHtmlScrubber({ timeMs: 60_000, memoryMb: 64 })
  afterUse(small.close)
  // Both mails are requested at once, so the second already waits while the first one's thread
  // ends.
  const contents = [{ htmlBody, textBody: 'a' }, { htmlBody: '<b>b' }].map(fields =>
    toStrovaneEmailFull(row(fields), small),
  )
  expect(await Promise.all(contents)).toMatchObject([{ content: 'a' }, { content: '<b>b</b>' }])
})

test('an answer at the very end of the time limit does not affect the next mail', async () => {
  const slow = createHtmlScrubber({ timeMs: 20_000, memoryMb: 512 })
  afterUse(slow.close)
  // Starts the thread while the timers are still real.
  await slow.scrub('<b>started', 100)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  afterUse(() => vi.useRealTimers())
  const late = slow.scrub('<b>a', 100)
  await Promise.resolve()
  // The thread answers meanwhile, but the answer is not read before the time is over.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200)
  // Fires the time limit before the event loop can read the waiting answer.
  vi.advanceTimersByTime(20_000)
  await late
  expect(await slow.scrub('<b>b', 100)).toBe('<b>b</b>')
})

// Without a text body the snippet is used, as for the 20,000 nested tags. The last text loses its
// one character above 200,000.
test.each([
  ['plain text that arrived as HTML', { htmlBody: '1 < 2\n& so on' }, '1 &lt; 2<br>&amp; so on'],
  ['a mail without HTML', { textBody: 'a\nb' }, 'a<br>b'],
  ['a mail without a body', {}, 'At four?'],
  ['HTML of nothing but opening tags', { htmlBody: `${'<div>'.repeat(20_000)}deep` }, 'At four?'],
  ['a mail that is too long', { textBody: 'a'.repeat(200_001) }, 'a'.repeat(200_000)],
])('%s is shown as text', async (_, fields, content) => {
  expect(await read(fields)).toBe(content)
})
