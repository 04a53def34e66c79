/*
 * Checks how a message is reduced to what the review is told: its own text apart from quote and
 * signature, facts on links and pictures, news in the conversation, and the texts that tell one
 * state of the message from another. Bodies are HTML strings, some made by the composer's own
 * quote builders, so the reading code meets markup that it has to take apart. The helpers email
 * and emptyReply supply complete records, in which a test sets only what it is about.
 */
import { expect, test } from 'vitest'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { buildForwardHtml, buildReplyHtml } from '../quote-block.ts'
import { sendCheckBodyFacts } from './body-facts.ts'
import { describeMessage, sendCheckBody } from './body-text.ts'
import {
  buildSendCheckInput,
  type SendCheckSource,
  sendCheckFingerprint,
  sendCheckThreadUpdate,
} from './input.ts'
import { sendCheckLocalVersion } from './version.ts'

const email = (fields: Partial<EmailRow> = {}): EmailRow => ({
  id: 'asked',
  accountId: 'gmail-ada',
  folderId: 'INBOX',
  threadId: 'panel',
  subject: 'Panel',
  snippet: 'Snippet',
  from: 'Ben <ben@example.com>',
  date: '2026-03-01T10:00:00Z',
  unread: false,
  isStarred: false,
  isDraft: false,
  ...fields,
})

const emptyReply: SendCheckSource = {
  locale: 'en-US',
  mode: 'reply',
  from: '',
  selfAddresses: [],
  to: [],
  cc: [],
  bcc: [],
  subject: '',
  bodyHtml: '',
  attachments: [],
  original: null,
  threadUpdate: null,
}

// How mail programs write an answer "Mine" to a mail "Theirs".
const answers: Readonly<Record<string, string>> = {
  'our own': `<p>Mine</p>${buildReplyHtml(email({ htmlBody: '<p>Theirs</p>' }))}`,
  Gmail: `<div dir="ltr">Mine</div><br><div class="gmail_quote gmail_quote_container">
    <div class="gmail_attr">On Sunday Ben wrote:</div><blockquote class="gmail_quote">Theirs</blockquote></div>`,
  Outlook: `<div><div>Mine</div><div id="appendonsend"></div></div><hr>
    <div id="divRplyFwdMsg"><b>From:</b> Ben</div><div>Theirs</div>`,
  'Apple Mail':
    '<div>Mine<br><blockquote type="cite"><div>On 1 Mar Ben wrote:</div><div>Theirs</div></blockquote></div>',
  'Yahoo Mail': '<div>Mine</div><div class="yahoo_quoted"><div>On Sunday, Ben wrote:</div>Theirs</div>',
  'Proton Mail':
    '<div>Mine</div><div class="protonmail_quote">On Sunday Ben wrote:<blockquote>Theirs</blockquote></div>',
}

// Each answer is read twice: first as a received mail, where only Mine is its text, then as the
// quote in a reply, where both lines have become history.
test.each(Object.entries(answers))('own and quoted lines are kept apart: %s', (_, htmlBody) => {
  const original = email({ htmlBody })
  expect(describeMessage(original).body).toBe('Mine')

  const { body, quotedBody } = sendCheckBody(`<p>Fine</p>${buildReplyHtml(original)}`)
  expect(body).toBe('Fine')
  expect(quotedBody.split('\n')).toEqual(expect.arrayContaining(['Mine', 'Theirs']))
  expect(quotedBody).not.toContain('Fine')
})

test('text below an indented quote is still the sender’s, and so are links and signatures', () => {
  const html = `<p>See <a href="https://a.example/x">this</a></p>
    <blockquote>Indented<hr class="gmail_quote_separator">Theirs</blockquote><p>Below</p>
    <div id="vedovud-signature">Ada</div><div data-vdv-sig="1">Sent with Vedovud</div>
    <div class="quoted-content-header">Ben wrote</div><div class="quoted-content">Old</div>`
  // A plain blockquote does not make a quote: Indented stays in the body, and only what follows
  // the marked rule inside it is history. A link keeps its address behind its text.
  expect(sendCheckBody(html)).toEqual({
    body: 'See this <https://a.example/x>\nIndented\nBelow',
    quotedBody: 'Theirs\nBen wrote\nOld',
    signature: 'Ada\nSent with Vedovud',
  })
})

test('who writes below the promotional line, into an element with its mark, has written a text', () => {
  const line = '<div data-vdv-sig="1">Sent with Vedovud</div>'
  // Both elements carry the mark, but only the one that holds just the promotional line goes to
  // the signature. The other has the sender's words and a picture, and both must count.
  const html = `${line}<div data-vdv-sig="1">Maps are attached<img src="cid:map"></div>`
  expect(sendCheckBody(html)).toMatchObject({ body: 'Maps are attached', signature: 'Sent with Vedovud' })
  expect(sendCheckBodyFacts(html, [], null).inlineImageCount).toBe(1)
})

test('text and pictures below our own quote are the sender’s', () => {
  const html = `${buildReplyHtml(email({ htmlBody: '<p>Theirs</p>' }))}<p>Below</p><img src="cid:own">`
  const { body, quotedBody } = sendCheckBody(html)
  expect([body, quotedBody.split('\n').at(-1)]).toEqual(['Below', 'Theirs'])
  expect(sendCheckBodyFacts(html, [], null).inlineImageCount).toBe(1)
})

test.each(['reply', 'forward'] as const)(
  '%s: who writes only between the quoted lines has written a text',
  mode => {
    const original = email({ htmlBody: '<p>When?</p><p>Where?</p>' })
    const readText = (bodyHtml: string) =>
      buildSendCheckInput({ ...emptyReply, mode, bodyHtml, original }).body
    const quote = mode === 'reply' ? buildReplyHtml(original) : buildForwardHtml(original)
    expect(readText(quote)).toBe('')
    // Deleting a quoted line edits the quote but adds no words. Each line that is left is also in
    // the untouched quote, so nothing remains after the comparison.
    expect(readText(quote.replace('<p>Where?</p>', ''))).toBe('')
    // The text outside the quote is empty, so buildSendCheckInput falls back to the quoted lines
    // that the untouched quote lacks. Here that is At noon alone.
    expect(readText(quote.replace('When?</p>', 'When?</p><p>At noon</p>'))).toBe('At noon')
  },
)

test('a message without HTML is described by its plain text, and one without a body by its snippet', () => {
  const bodies = [{ htmlBody: '<p>a</p>', textBody: 'b' }, { textBody: 'b' }, {}]
  expect(bodies.map(fields => describeMessage(email(fields)).body)).toEqual(['a', 'b', 'Snippet'])
})

test('links that cannot work for the recipient are counted, and those into a private network are named', () => {
  // Some fine addresses lie close to the bad ones: #here and #chapter have a target in the html
  // below, and 172.32 begins right behind the private range that ends with 172.31.
  const hrefs = {
    broken: [
      '',
      '#',
      '#gone',
      'offer.html',
      'file:///a',
      'javascript:a()',
      'http://LOCALHOST:1',
      'http://[::1]/',
    ],
    private: ['https://wiki.corp/a', 'https://wiki.corp/b', 'http://172.31.0.1', 'http://192.168.1.1'],
    fine: [
      '#here',
      '#chapter',
      'mailto:a@b.example',
      'https://a.example',
      'http://172.32.0.1',
      'https://local.example',
    ],
  }
  const links = Object.values(hrefs)
    .flat()
    .map(href => `<a href="${href}">x</a>`)
  const html = `<p id="here">${links.join('')}<a>x</a><a name="chapter"></a></p><blockquote type="cite"><a href="#">x</a></blockquote>`
  const { invalidLinkCount, internalLinkHosts } = sendCheckBodyFacts(html, [], null)
  // Eight broken addresses and one more make 9, so just one of the three further anchors may
  // count: one without an address, an empty one with only a name, and one in a quote.
  expect(invalidLinkCount).toBe(hrefs.broken.length + 1)
  expect(internalLinkHosts).toEqual(['wiki.corp', '172.31.0.1', '192.168.1.1'])
})

test('a picture is missing when neither message has its file, also in the quote', () => {
  const images = ['cid:Own%40a', 'CID:<theirs@b>', 'cid:gone', 'cid:', ' ', 'https://a.example/a.png']
  const html = images.map(source => `<img src="${source}">`).join('')
  const original = { attachments: [{ contentId: 'theirs@b' }] } as unknown as EmailRow
  const body = `${html}<div id="vedovud-signature"><img></div><div class="gmail_quote"><img src="cid:x"></div>`
  // Of the eight pictures, those in the signature and the quote are not counted as inline, which
  // leaves 6. Missing are all but three: Own%40a, which matches once it is decoded and its case
  // ignored, the one from the original, and the web picture, so 8 - 3 = 5.
  expect(sendCheckBodyFacts(body, [{ contentId: '<own@a>' }, { contentId: null }], original)).toMatchObject({
    inlineImageCount: 6,
    missingInlineImageCount: 5,
  })
})

test('the newest message that somebody else has sent into the conversation meanwhile counts', () => {
  const startedAt = Date.parse('2026-03-01T12:00:00Z')
  const at = (time: string, fields: Partial<EmailRow> = {}) =>
    email({ id: time, date: `2026-03-01T${time}:00Z`, htmlBody: `<p>${time}</p>`, ...fields })
  // The first message is exactly as old as the start and does not count. 12:05 stands between two
  // older candidates, so the order of the list must not matter. Each of the others fails on one
  // rule: own sender in other case, draft, other conversation, other account, the answered message
  // itself, no valid date.
  const messages = [
    at('12:00'),
    at('12:01'),
    at('12:05'),
    at('12:02'),
    at('12:06', { from: 'Ada <ADA@example.com>' }),
    at('12:07', { isDraft: true }),
    at('12:08', { threadId: 'other' }),
    at('12:09', { accountId: 'gmail-ben' }),
    at('12:10', { id: 'asked' }),
    email({ id: 'undated', date: '' }),
  ]
  const find = (original: EmailRow | null, from = startedAt) =>
    sendCheckThreadUpdate(original, from, messages, ['ada@example.com'])
  expect(find(email())).toMatchObject({ date: '2026-03-01T12:05:00Z', body: '12:05' })
  expect([null, email({ threadId: null })].map(original => find(original))).toEqual([null, null])
  // A start at 12:05 rules out even the newest candidate, since its date has to be strictly later.
  expect(find(email(), Date.parse('2026-03-01T12:05:00Z'))).toBeNull()
})

test('a message is recognised as the same until it changes, and a save is no change', () => {
  const file: ComposeAttachmentRef = {
    clientId: 'a',
    filename: 'a.pdf',
    mimeType: 'application/pdf',
    size: 3,
  }
  const source = {
    locale: 'en-US',
    mode: 'reply' as const,
    from: 'ada@example.com',
    selfAddresses: [],
    to: ['ben@example.com'],
    cc: [],
    bcc: [],
    subject: 'Panel',
    bodyHtml: '<p>Fine</p><img src="blob:1">',
    attachments: [file],
    original: email(),
    threadUpdate: null,
  }
  // Joins both texts that tell states apart. The input's file list leaves out storageUrl and
  // orvistoFileId, so changes to them have to show in the local version. The time differs from
  // call to call, but the fingerprint drops it.
  const identify = (change: Partial<typeof source> = {}) => {
    const { bodyHtml, attachments, ...rest } = { ...source, ...change }
    const input = buildSendCheckInput({ ...rest, bodyHtml, attachments })
    return sendCheckFingerprint(input) + sendCheckLocalVersion('gmail-ada', bodyHtml, attachments)
  }
  const first = identify()
  // A null storageUrl has to count like a missing one, while a real one is a change in the list
  // below.
  const saved = { ...file, id: 'new at each save', storageUrl: null, originMessageId: null }
  expect(identify({ attachments: [saved] })).toBe(first)

  const changes: readonly Partial<typeof source>[] = [
    { to: [] },
    { subject: 'Panel 2' },
    { bodyHtml: '<p>Fine!</p><img src="blob:1">' },
    { bodyHtml: '<p>Fine</p><img src="blob:2">' },
    { attachments: [] },
    { attachments: [{ ...file, storageUrl: 'https://files.example/b' }] },
    { attachments: [{ ...file, orvistoFileId: 'b' }] },
  ]
  for (const change of changes) expect(identify(change), JSON.stringify(change)).not.toBe(first)
})

test('reading a stranger’s mail loads nothing and runs nothing', async () => {
  // Named inputs become properties of their form, so textContent read from such a form gives an
  // input and not the text. The second form must still yield Ada as the signature.
  const html = `<form><input name="classList"><input name="append"><input name="textContent">
    <img src="https://tracker.example/a.png" onerror="window.hasRun = true"></form>
    <form class="email-signature"><input name="textContent"><img src="x:" onerror="window.hasRun = true">Ada</form>`
  performance.clearResourceTimings()
  const { signature } = buildSendCheckInput({
    ...emptyReply,
    bodyHtml: html,
    original: email({ htmlBody: html }),
  })
  sendCheckLocalVersion('gmail-ada', html, [])
  // Loads and error handlers would run later than the calls above, so the page gets a frame in
  // which they could show.
  await new Promise(resolve => requestAnimationFrame(resolve))
  expect(signature).toBe('Ada')
  expect(Reflect.get(window, 'hasRun')).toBeUndefined()
  expect(performance.getEntriesByType('resource').filter(({ name }) => name.includes('tracker'))).toEqual([])
})
