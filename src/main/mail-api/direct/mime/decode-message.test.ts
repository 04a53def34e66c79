/*
 * Builds raw MIME bytes in memory, decodes them and compares the resulting email records, so no
 * mail server takes part. The tests feed a row with a whole message, with headers alone, or with
 * no more than an envelope or a body structure, since the decoder has to cope with each of these.
 * Most go through one small helper that fills in account, folder and uid; those that need another
 * limit, another profile or a list of rows call the decoder directly. The expected values record
 * the order of preference between declared charsets, detection and account hints, and what
 * replaces a field that is missing or unusable.
 */
import japanese from 'encoding-japanese'
import iconv from 'iconv-lite'
import type { MessageStructureObject } from 'imapflow'
import { expect, onTestFinished, test } from 'vitest'
import { imapRfcThreadId } from '#shared/mail/imap-thread-ids.ts'
import { multipart, nestedParts, rawMail } from '#tests/support/mail-servers/raw-mail.ts'
import { messageRef } from '../message-ref.ts'
import { PROVIDER_QUIRKS } from '../provider-quirks.ts'
import { decodeMessage, decodeMessages } from './decode-message.ts'
import type { DecodedEmail, FetchedRow } from './decoded-email.ts'

/**
 * The hint list is empty, so a test that passes no hints of its own shows what labels and
 * detection achieve alone.
 */
const ACCOUNT = {
  account_id: 'imap-ada@mail.test',
  email: 'ada@mail.test',
  profile: 'custom',
  charset_hints: [],
}
/**
 * Serves as the arrival time of the rows built by `decode`. A test that expects this value as
 * `date` shows that the Date header was absent or refused.
 */
const RECEIVED_AT = '2024-03-05T10:00:00.000Z'

/**
 * The row is spread last, so a test can replace the uid or the arrival time. The uid 3, the folder
 * and the validity 7 all enter the message id, which the header test rebuilds with the same
 * numbers.
 */
const decode = (row: Partial<FetchedRow>, hints: string[] = []) =>
  decodeMessage({ uid: 3, internalDate: new Date(RECEIVED_AT), ...row }, 'INBOX', 7, {
    ...ACCOUNT,
    charset_hints: hints,
  })

/**
 * iconv-lite has no ISO-2022-JP, which switches character sets by escape sequences, so the other
 * library writes that one. The name is compared exactly: another spelling would reach iconv-lite
 * and throw.
 */
const encode = (text: string, codec: string): Buffer =>
  codec === 'ISO-2022-JP'
    ? Buffer.from(japanese.convert(japanese.stringToCode(text), { from: 'UNICODE', to: 'JIS' }))
    : iconv.encode(text, codec)

/**
 * Accepts a Buffer so that bytes which are not UTF-8 survive. The result begins with a header
 * line, so wrapping it in another `rawMail` call puts more header lines in front of the same part.
 */
const part = (type: string, body: string | Buffer) => rawMail(`Content-Type: ${type}`, '', body)

/**
 * Whole sentences give detection enough characters to work with. Tests with only a word or two
 * rely on a label, a hint or another part instead.
 */
const CHINESE = '我们明天上午十点在会议室开会，请大家准时参加，不要迟到。'
const RUSSIAN = 'Здравствуйте! Напоминаем, что встреча состоится завтра в десять часов утра.'
const JAPANESE = '明日の会議は午前十時から始まりますので、よろしくお願いします。'

test.each([
  ['GB18030', CHINESE],
  ['Big5', '我們明天上午十點在會議室開會，請大家準時參加，不要遲到。'],
  ['Shift_JIS', JAPANESE],
  ['EUC-JP', JAPANESE],
  ['ISO-2022-JP', JAPANESE],
  ['EUC-KR', '내일 오전 열 시에 회의실에서 회의가 있습니다. 늦지 않게 참석해 주세요.'],
  ['KOI8-R', RUSSIAN],
  ['Windows-1251', RUSSIAN],
  ['Windows-1252', 'Viele Grüße aus München, wir sehen uns nächste Woche.'],
])('%s is read without a charset, in the body and in a raw subject', async (codec, text) => {
  const subject = encode(`Subject: ${text}`, codec)
  const body = part('text/plain', encode(text, codec))
  // Begins with the blank line that ends a header, so this part has no Content-Type at all and
  // counts as plain text by the MIME default.
  const untyped = rawMail('', encode(text, codec))
  const contents = [body, multipart('mixed', body), untyped, multipart('mixed', untyped)]
  for (const content of contents) {
    // The content follows the subject line directly, so its own header lines become header lines
    // of the message.
    const email = await decode({ source: rawMail(subject, content) })
    expect([email.subject, email.textBody?.trim()]).toEqual([text, text])
  }
  // With only the header there is no body text to support the guess, so the subject must be
  // recognised from its own bytes.
  expect((await decode({ headers: rawMail(subject, '') })).subject).toBe(text)
})

/**
 * Used where the declared charset is absent, unknown or useless: the Russian text can then come
 * back only if the bytes themselves are recognised.
 */
const koi8 = encode(RUSSIAN, 'koi8-r')

// The columns are name, source, expected text and account hints. The cases fix an order: a meta
// charset beats the charset of another part, which beats the hints, and a sure detection beats the
// hints too. Hints decide for the lone Korean word, where the list must be passed over until a
// name fits. In the quoted-printable case each byte gets a line of its own: the first letter, byte
// FA, is written as `=fa=` and a line break, and the final `=` makes that break vanish in
// decoding.
test.each<[string, Buffer, string, string[]?]>([
  ['a label that says nothing', part('text/plain; charset="us-ascii"', koi8), RUSSIAN],
  ['an unknown label', part('text/plain;\r\n charset=x-homemade', koi8), RUSSIAN],
  [
    'base64',
    rawMail('Content-Transfer-Encoding: BASE64', part('text/plain', koi8.toString('base64'))),
    RUSSIAN,
  ],
  [
    'quoted-printable',
    rawMail(
      'Content-Transfer-Encoding: quoted-printable',
      part('text/plain', koi8.toString('hex').replace(/../g, '=$&=\r\n')),
    ),
    RUSSIAN,
  ],
  [
    'a meta charset, before the charset of another part',
    multipart(
      'alternative',
      part('text/plain; charset=gb2312', ''),
      part(
        'text/html',
        encode('<meta http-equiv="Content-Type" content="text/html; charset=big5"><p>會議', 'big5'),
      ),
    ),
    '會議',
  ],
  [
    'the charset of another part, before the hints of the account',
    multipart(
      'alternative',
      part('text/plain', encode('你好', 'gbk')),
      part('text/html; charset=gb2312', 'Hi'),
    ),
    '你好',
    ['euc-kr'],
  ],
  [
    'a sure detection, before the hints of the account',
    part('text/plain', encode(CHINESE, 'gbk')),
    CHINESE,
    ['euc-kr'],
  ],
  [
    'the hints of the account, for one word in English text',
    part(
      'text/plain',
      encode('민수 will join the meeting in the morning and then send the notes to the team', 'euc-kr'),
    ),
    '민수 will join the meeting in the morning and then send the notes to the team',
    ['nonsense', 'iso-2022-jp', 'ks_c_5601-1987'],
  ],
  [
    'base64, before the footer of a mailing list',
    rawMail(
      'Content-Transfer-Encoding: base64',
      part(
        'text/plain; charset=utf-8',
        `${Buffer.from('Grüße').toString('base64')}\r\n\r\n___\r\nteam@x.test`,
      ),
    ),
    'Grüße\n\n___\nteam@x.test',
  ],
  [
    'HTML alone in multipart/mixed',
    multipart('mixed', part('text/html', '<p>Grüße &amp; more</p>')),
    'Grüße & more',
  ],
  [
    'a multipart without its end',
    rawMail('Content-Type: multipart/mixed; boundary=b', '', '--b', part('text/plain', koi8)),
    RUSSIAN,
  ],
  ['a multipart without a boundary', part('multipart/mixed', koi8), RUSSIAN],
  ['a multipart whose boundary never occurs', part('multipart/mixed; boundary=b', 'Hello'), 'Hello'],
])('text is found through %s', async (_, source, text, hints) => {
  expect((await decode({ source }, hints)).textBody?.trim()).toBe(text)
})

// These texts are too short to be guessed, so the label must lead to the right table. Two labels
// need a larger table than their name says: the emoji does not exist in GB2312 but does in
// GB18030, and the syllable 뷁 is missing from plain EUC-KR but present in cp949.
test.each([
  ['x-mac-roman', 'macintosh', 'Viele Grüße aus Köln'],
  ['x-mac-ce', 'maccenteuro', 'Příliš žluťoučký kůň'],
  ['x-mac-cyrillic', 'maccyrillic', 'Привет, как дела?'],
  ['x-cp1250', 'windows-1250', 'Příliš žluťoučký kůň'],
  ['x-euc-jp', 'euc-jp', '明日の会議'],
  ['csISO2022JP', 'ISO-2022-JP', '明日の会議'],
  ['gb2312', 'gb18030', '你好 😀'],
  ['uhc', 'cp949', '안녕 뷁'],
])('a short text in %s is recognised', async (label, codec, text) => {
  const source = part(`text/plain; charset=${label}`, encode(text, codec))
  expect((await decode({ source })).textBody?.trim()).toBe(text)
})

// Shows when the bytes overrule the label. `ü` in Windows-1252 is the single byte FC, which is
// invalid in UTF-8, so that label loses. `ĚŽ` in ISO-8859-2 is CC AE, which also happens to be a
// valid UTF-8 pair, so there the label must win. The Turkish apostrophe is byte 92, a control
// character in ISO-8859-9 but a quotation mark in Windows-1254.
test.each([
  ['names no charset', 'unknown-8bit', 'windows-1252', 'Grüße'],
  ['is said to be ASCII', 'us-ascii', 'utf-8', 'Grüße'],
  ['is said to be UTF-8', 'utf-8', 'windows-1252', 'Grüße'],
  ['names a smaller charset', 'gb2312', 'gb18030', '㐀你好'],
  ['has a name of Korean Windows', 'uhc', 'cp949', '안녕 뷁'],
  ['could be UTF-8 by its bytes', 'iso-8859-2', 'iso-8859-2', 'SOUTĚŽ'],
  ['is UTF-8 that is said to be Latin', 'iso-8859-1', 'utf-8', 'Grüße'],
  ['has an apostrophe of Turkish Windows', 'iso-8859-9', 'windows-1254', 'Ankara’da'],
])('an encoded subject or sender that %s is read correctly', async (_, label, codec, text) => {
  // The same encoded word serves as subject and as sender name, so both fields must follow the
  // same charset rules.
  const word = `=?${label}?B?${encode(text, codec).toString('base64')}?=`
  const { subject, from } = await decode({
    headers: rawMail(`Subject: ${word}\r\nFrom: ${word} <a@x.test>`, ''),
  })
  expect([subject, from]).toEqual([text, `${text} <a@x.test>`])
})

test.each(['utf-8', 'gb18030'])(
  'an encoded subject in %s that was cut within a letter keeps the others',
  async codec => {
    // Removing one byte leaves 11 of 12 bytes in UTF-8 and 7 of 8 in GB18030. The three whole
    // letters must survive, and the remainder of the fourth becomes a single replacement
    // character.
    const word = encode('会议通知', codec).subarray(0, -1).toString('base64')
    const { subject } = await decode({ headers: rawMail(`Subject: =?${codec}?B?${word}?=`, '') })
    expect(subject).toBe('会议通\ufffd')
  },
)

test.each(['会议通知', 'Grüße aus Köln é'])(
  '%s keeps its letters if no charset is declared and the last letter is cut',
  async text => {
    // Leaves `知` with two of its three bytes and `é` with one of its two. The text is then no
    // longer valid UTF-8 as a whole, yet must still be taken for UTF-8.
    const cut = Buffer.from(text).subarray(0, -1)
    // The subject is joined as bytes, because putting the cut letter into a string would already
    // replace it before the decoder sees it.
    const source = rawMail(Buffer.concat([Buffer.from('Subject: '), cut]), part('text/plain', cut))
    const { subject, textBody } = await decode({ source })
    // Both last letters are a single UTF-16 unit, so `slice(0, -1)` removes exactly the letter
    // that was cut.
    const readable = `${text.slice(0, -1)}\ufffd`
    expect([subject, textBody?.trim()]).toEqual([readable, readable])
  },
)

test('a raw subject too short for detection uses the charset of a part, even if only the header was fetched', async () => {
  const subject = encode('Subject: 会议通知', 'gbk')
  const source = rawMail(subject, multipart('mixed', part('text/plain; charset=gb2312', 'Hi')))
  // Without a source, the body structure is the only place where the charset of the part can be
  // found.
  const childNodes = [{ type: 'text/plain', parameters: { charset: 'gb2312' } }]
  const headerRow = { headers: rawMail(subject, ''), bodyStructure: { type: 'multipart/mixed', childNodes } }
  for (const row of [{ source }, headerRow]) expect((await decode(row)).subject).toBe('会议通知')
})

const bouncedMail = part('text/html', '<p>The bounced mail</p>')

// When a message mixes plain text and HTML parts, the HTML body must contain both. Otherwise a
// reader of the HTML view would miss the text of the bounce.
test.each([
  [
    'the message that a bounce shows inline',
    rawMail('Content-Type: message/rfc822', 'Content-Disposition: inline', '', 'Subject: Lunch', bouncedMail),
  ],
  ['a part of its own', bouncedMail],
])('plain text stays readable beside the HTML of %s', async (_, html) => {
  const source = multipart('mixed', part('text/plain', 'Not delivered to <bob@mail.test>'), html)
  const { htmlBody } = await decode({ source })
  // The angle brackets must arrive escaped, or the address would be taken for a tag. The `s` flag
  // lets `.*` run across line breaks between the two parts.
  expect(htmlBody).toMatch(/Not delivered to &lt;bob@mail.test&gt;.*<p>The bounced mail/s)
  // Plain text on its own is not turned into HTML: the field is null, which differs from being
  // absent after a fetch of headers.
  expect((await decode({ source: part('text/plain', 'Alone') })).htmlBody).toBeNull()
})

test('a digest of a mailing list shows its messages', async () => {
  // Each item is a complete message inside the digest, so the decoder has to descend two levels to
  // reach its text.
  const messages = ['Tea', 'Cake'].map(word => part('message/rfc822', part('text/plain', `${word} is ready`)))
  const source = multipart('mixed', part('text/plain', 'Topics'), multipart('digest', ...messages))
  expect((await decode({ source })).textBody).toMatch(/Topics\s+Tea is ready\s+Cake is ready/)
})

// The HTML part consists of line breaks only. Were it preferred as the richer alternative, the
// reader would see an empty message.
test('an HTML part without content does not hide the text beside it', async () => {
  const source = multipart('alternative', part('text/plain', 'Hello'), part('text/html', '\r\n\r\n'))
  const email = await decode({ source })
  expect([email.textBody?.trim(), email.htmlBody]).toEqual(['Hello', null])
})

test('HTML beyond the limit is kept, but gives no text', async () => {
  const html = part('text/html', '<p>More than ten characters</p>')
  for (const source of [html, multipart('mixed', html)]) {
    // Calls the decoder directly, since `decode` does not pass on a limit. The HTML is longer than
    // 10 characters, so the conversion to text is skipped and the snippet, which is made from that
    // text, stays empty.
    const email = await decodeMessage({ uid: 1, source }, 'INBOX', 7, ACCOUNT, 10)
    expect(email).toMatchObject({ textBody: null, snippet: '', htmlBody: expect.stringContaining('<p>More') })
  }
})

// A trailing comment in the header is tolerated, and 09:00 at +0100 becomes 08:00 UTC. A malformed
// offset, an implausible year and an empty header all fall back to the arrival time.
test.each([
  ['Tue, 5 Mar 2024 09:00:00 +0100 (CET)', '2024-03-05T08:00:00.000Z'],
  ['Tue, 5 Mar 2024 09:00:00 +-0500', RECEIVED_AT],
  ['Tue, 5 Mar 0102 09:00:00 +0100', RECEIVED_AT],
  ['', RECEIVED_AT],
])('the date %j is %s', async (header, date) => {
  const bytes = rawMail(`Date: ${header}`, '')
  expect((await decode({ source: bytes })).date).toBe(date)
  expect((await decode({ headers: bytes })).date).toBe(date)
})

test('a header alone gives the same record as the whole message, except for the body', async () => {
  const headers = rawMail(
    'From: =?UTF-8?Q?Lovelace=2C_Ada?= <ada@mail.test>',
    'TO: Team: bob@mail.test, "Zoë" <zoe@mail.test>;',
    'To: =?UTF-8?Q?Eve=0D=0ABcc?= <eve@mail.test>',
    'Cc: undisclosed-recipients:;',
    'Reply-To: list@mail.test',
    'Subject: =?ISO-8859-1?Q?Gr=FC=DFe?=',
    '\tagain',
    'Subject: A second one',
    'Message-ID: c@mail.test',
    'In-Reply-To: <b@mail.test>',
    'References: <a@mail.test>',
    ' <b@mail.test>',
    '',
  )
  const flags = new Set(['\\Seen', '\\Flagged', '$Label'])
  // Both To headers are merged and the group name is dropped, while an empty group gives no
  // recipient. The line break encoded in Eve's name becomes a blank, so it cannot start a header
  // line. The first Subject counts, including its folded line. The oldest reference determines the
  // thread, and the keyword `$Label` does not become a label.
  const expected: DecodedEmail = {
    id: messageRef(ACCOUNT.account_id, 'INBOX', 7, 3),
    threadId: `${imapRfcThreadId(ACCOUNT.account_id, [], null, '<a@mail.test>')}`,
    accountId: ACCOUNT.account_id,
    accountEmail: ACCOUNT.email,
    platform: 'imap',
    subject: 'Grüße again',
    snippet: '',
    from: '"Lovelace, Ada" <ada@mail.test>',
    to: ['bob@mail.test', 'Zoë <zoe@mail.test>', 'Eve Bcc <eve@mail.test>'],
    cc: [],
    bcc: [],
    replyTo: 'list@mail.test',
    date: RECEIVED_AT,
    receivedAt: RECEIVED_AT,
    unread: false,
    isStarred: true,
    isDraft: false,
    folderId: 'INBOX',
    labels: ['INBOX'],
    hasAttachments: false,
    attachments: [],
    messageId: '<c@mail.test>',
    inReplyTo: '<b@mail.test>',
    references: ['<a@mail.test>', '<b@mail.test>'],
  }
  // The strict comparison also rejects keys whose value is undefined, so the body fields must be
  // truly absent here.
  expect(await decode({ headers, flags })).toStrictEqual(expected)
  const long = 'x'.repeat(300)
  // The header already ends with its blank line, so ` One` starts the body instead of continuing a
  // header. In the snippet the line breaks shrink to one blank, which gives 5 characters of ` One
  // ` and 235 of the long word.
  expect(await decode({ source: Buffer.concat([headers, rawMail(' One', '', long)]), flags })).toStrictEqual({
    ...expected,
    snippet: ` One ${long}`.slice(0, 240),
    textBody: ` One\n\n${long}\n`,
    htmlBody: null,
  })
})

test('the preview of an HTML message shows its words, not the addresses of its pictures and links', async () => {
  const html = [
    '<a href="https://shop.test/1"><img src="https://shop.test/a.png"><img src="cid:logo"></a>',
    '<p>Your <a href="https://shop.test/2">order</a> [1] is on its way.</p>',
    '<a href="mailto:desk@shop.test">desk@shop.test</a>, <a href="tel:+4930">030</a>',
    '<p><a href="mailto:desk@shop.test?subject=Order">Ask us</a> anything</p>',
  ]
  const { snippet } = await decode({ source: part('text/html', html.join('')) })
  expect(snippet.trim()).toBe('Your order [1] is on its way. desk@shop.test, 030 Ask us anything')

  const alert = 'Backup of [root@db1] has failed'
  expect((await decode({ source: part('text/plain', alert) })).snippet.trim()).toBe(alert)
})

// Headings must not be put in capitals: upper case would turn `Straße` into `STRASSE` and so
// change its spelling.
test('the text of an HTML message keeps its headings as they are written, and contains no lines of dashes', async () => {
  const html = '<h1>Ihre Straße</h1><hr><p>Hallo</p>'
  const { snippet, htmlBody } = await decode({ source: part('text/html', html) })
  expect([snippet.trim(), htmlBody?.trim()]).toEqual(['Ihre Straße Hallo', html])
})

// Without a separator between cells, `Invoice` and `4711` would run together. The blank belongs in
// the text only, hence the exact comparison of the HTML.
test('words of two table cells stay two words in the text, and the HTML is not changed', async () => {
  const html = '<table><tr><th>Invoice</th><td>4711</td></tr><tr><td>Total</td></tr></table>'
  const content = part('text/html', html)
  for (const source of [content, multipart('mixed', content)]) {
    const { textBody, htmlBody } = await decode({ source })
    expect([textBody?.trim(), htmlBody?.trim()]).toEqual(['Invoice 4711 Total', html])
  }
})

// Ids are taken by their angle brackets: words before or after them are ignored, and two ids
// without a blank between them are still two.
test('comments of mailers and missing blanks do not damage the ids of messages', async () => {
  const headers = rawMail(
    'Message-ID: <c@mail.test> (added by postmaster@relay.test)',
    'In-Reply-To: Your message of "Monday" <b@mail.test>',
    'References: <a@mail.test><b@mail.test>',
    '',
  )
  const { messageId, inReplyTo, references } = await decode({ headers })
  expect([messageId, inReplyTo, references]).toEqual([
    '<c@mail.test>',
    '<b@mail.test>',
    ['<a@mail.test>', '<b@mail.test>'],
  ])
})

test('a late message of a long conversation keeps the first and the last references, not all between', async () => {
  const ids = Array.from({ length: 400 }, (_, index) => `<${index}@mail.test>`)
  const decoded = await decode({ headers: rawMail(`References: ${ids.join('\r\n ')}`, '', '') })
  const first = await decode({ headers: rawMail(`Message-ID: ${ids[0]}`, '', '') })
  expect([decoded.threadId, decoded.references?.length]).toEqual([first.threadId, 30])
  expect(decoded.references?.slice(-20)).toEqual(ids.slice(-20))
})

test('an empty row is an unread conversation of its own, marked if the relay replaces ids', async () => {
  PROVIDER_QUIRKS.set('rewriting', { rewritesMessageId: true })
  // The quirks are a map shared by the whole module, so the entry is removed even if the test
  // fails.
  onTestFinished(() => void PROVIDER_QUIRKS.delete('rewriting'))
  // Has no flags, no ids and no arrival time. Hence the message counts as unread, its own id
  // serves as thread id, and the date falls back to the epoch. `decode` would have supplied an
  // arrival time.
  const row = { uid: 1, envelope: { subject: 'Hello' } }
  const email = await decodeMessage(row, 'INBOX', 7, { ...ACCOUNT, profile: 'rewriting' })
  expect(email).toMatchObject({
    threadId: email.id,
    subject: 'Hello',
    unread: true,
    imapRelayRewritesId: true,
  })
  expect(email.date).toBe('1970-01-01T00:00:00.000Z')
})

const logo = { type: 'image/png', id: '<logo>' }
const named = { parameters: { name: 'logo.png' } }

// The columns are name, multipart subtype, second node, expected descriptor or null for no
// attachment, and whether the message counts as having attachments. An embedded picture is listed
// without setting that flag. The invitation shows how a size is derived: 780 encoded bytes are 10
// lines of 76 characters plus a line break, and 760 base64 characters stand for 570 bytes.
test.each<[string, string, MessageStructureObject, object | null, boolean]>([
  [
    'an inline picture',
    'mixed',
    { ...logo, disposition: 'inline' },
    { isInlineFromApi: true, contentId: 'logo' },
    false,
  ],
  [
    'a related picture',
    'related',
    { ...logo, ...named },
    { isInlineFromApi: true, filename: 'logo.png' },
    false,
  ],
  [
    'a related picture without a type',
    'related',
    { ...logo, ...named, type: 'application/octet-stream' },
    { isInlineFromApi: true, filename: 'logo.png' },
    false,
  ],
  ['a related picture without a name', 'related', logo, { isInlineFromApi: true, contentId: 'logo' }, false],
  ['a scan without a name', 'mixed', { type: 'application/pdf' }, { filename: 'attachment-2.pdf' }, true],
  ['a card without a name', 'mixed', { type: 'text/vcard' }, { filename: 'attachment-2.vcf' }, true],
  ['a forwarded message without a name', 'mixed', { type: 'message/rfc822' }, { id: '2' }, true],
  ['a further text', 'mixed', { type: 'text/html' }, null, false],
  ['a text in another form', 'alternative', { type: 'text/x-amp-html' }, null, false],
  ['a signature without a name', 'signed', { type: 'application/pgp-signature' }, null, false],
  ['the letter that a bounce gives back', 'report', { type: 'message/rfc822' }, { id: '2' }, true],
  ['a part of a delivery report', 'report', { type: 'message/delivery-status' }, null, false],
  ['an unrelated picture', 'mixed', { ...logo, ...named }, { isInlineFromApi: false }, true],
  [
    'an attached picture',
    'related',
    { ...logo, disposition: 'attachment' },
    { isInlineFromApi: false },
    true,
  ],
  [
    'a picture that no HTML can show',
    'mixed',
    { type: 'image/png', disposition: 'inline', ...named },
    {},
    true,
  ],
  ['an inline document', 'mixed', { ...logo, type: 'application/pdf', disposition: 'inline' }, {}, true],
  [
    'an invitation',
    'mixed',
    { type: 'text/calendar', encoding: 'base64', size: 780 },
    { filename: 'attachment-2.ics', size: 570 },
    true,
  ],
  [
    'an attached message',
    'mixed',
    { type: 'message/rfc822', ...named, childNodes: [{ ...logo, ...named }] },
    { id: '2' },
    true,
  ],
  [
    'a file that Apple Mail sends in two parts',
    'mixed',
    {
      type: 'multipart/appledouble',
      disposition: 'attachment',
      childNodes: [
        { part: '2.1', type: 'application/applefile', disposition: 'attachment', ...named },
        { part: '2.2', type: 'image/png', ...named },
      ],
    },
    { id: '2.2', filename: 'logo.png' },
    true,
  ],
  [
    'a body with a Content-ID',
    'related',
    { type: 'text/html', id: '<body>', disposition: 'inline' },
    null,
    false,
  ],
])('attachments: %s', async (_, subtype, node, descriptor, hasAttachments) => {
  // The spread comes after the part number, and nested nodes bring their own, such as 2.2 for the
  // picture in the double file.
  const childNodes = [
    { part: '1', type: 'text/plain' },
    { part: '2', ...node },
  ]
  const email = await decode({ bodyStructure: { type: `multipart/${subtype}`, childNodes } })
  // `toMatchObject` compares the length of arrays, so one attachment too many fails as well,
  // though a descriptor may have more fields than listed.
  expect(email).toMatchObject({ attachments: descriptor ? [descriptor] : [], hasAttachments })
})

// The two sizes lie on either side of the limit of 256 KiB: 262,144 bytes are still kept as text,
// one more is not.
test.each([
  [262_144, true],
  [262_145, false],
])('a calendar of %i bytes has its exact size; its text is kept: %s', async (size, isKept) => {
  const calendar = 'B'.repeat(size)
  const source = rawMail(
    'Content-Transfer-Encoding: base64',
    part('application/ics; name=Invite.ICS', Buffer.from(calendar).toString('base64')),
  )
  // The structure claims a size of 1, so the expected number can come only from the decoded
  // content.
  const email = await decode({ source, bodyStructure: { type: 'application/ics', ...named, size: 1 } })
  expect(email.attachments).toMatchObject([{ id: '1', size }])
  expect(email.calendarData).toBe(isKept ? calendar : undefined)
})

// A declared charset is followed. Without one, the same words must be recognised both as Latin and
// as UTF-8.
test.each([
  ['text/calendar; charset=iso-8859-1', 'latin1'],
  ['text/calendar', 'latin1'],
  ['text/calendar', 'utf8'],
] as const)('an invitation in %s, written as %s, keeps its letters', async (type, encoding) => {
  const calendar = 'SUMMARY:Jahresgespräch im Büro'
  const source = multipart(
    'alternative',
    part('text/plain', 'Hi'),
    part(type, Buffer.from(calendar, encoding)),
  )
  expect((await decode({ source })).calendarData?.trim()).toBe(calendar)
})

test.each([
  ['', 'METHOD:REQUEST\n'],
  ['METHOD:CANCEL\n', 'METHOD:CANCEL\n'],
])(
  'an invitation that says "%s" about its method gets it from the header of its part: %s',
  async (own, kept) => {
    // Lets the expected text differ from the input only in its METHOD line. The method of the part
    // header is inserted after the first line, but never replaces one that the calendar already
    // has.
    const write = (method: string) => `BEGIN:VCALENDAR\n${method}BEGIN:VEVENT\nEND:VEVENT\nEND:VCALENDAR`
    const email = await decode({ source: part('text/calendar; method=request', Buffer.from(write(own))) })
    expect(email.calendarData?.replaceAll('\r', '').trim()).toBe(write(kept))
  },
)

test('an invitation whose lines are folded within a letter keeps all its letters', async () => {
  const calendar = Buffer.from(`SUMMARY:${RUSSIAN}`)
  // The first Russian letter starts at byte 8 and takes two bytes, so a cut at 9 falls in its
  // middle. The fold must therefore be removed from the bytes before they are decoded, or neither
  // half would yield the letter.
  const firstByte = 'SUMMARY:'.length + 1
  const folded = Buffer.concat([
    calendar.subarray(0, firstByte),
    Buffer.from('\r\n '),
    calendar.subarray(firstByte),
  ])
  const email = await decode({ source: part('text/calendar; charset=utf-8', folded) })
  expect(email.calendarData?.trim()).toBe(calendar.toString())
})

// The last two types declare no charset, so there the umlauts depend on detection as well.
test.each(['text/markdown; charset=iso-8859-1', 'text/enriched', 'text'])(
  'a message that consists only of text of type %s is shown as plain text',
  async type => {
    const source = part(type, encode('Viele Grüße aus München', 'latin1'))
    expect((await decode({ source })).textBody?.trim()).toBe('Viele Grüße aus München')
  },
)

test.each([
  'Content-Disposition: attachment; filename="会议记录.pdf"',
  'Content-Type: application/pdf; name="会议记录.pdf"',
])('a file name in raw bytes is read with the charset of the text beside it: %s', async header => {
  // Only the file name changes in this encoding, because the ASCII characters of the header keep
  // their bytes.
  const file = rawMail(encode(header, 'gbk'), 'Content-Transfer-Encoding: base64', '', 'x')
  const source = multipart('mixed', part('text/plain; charset=gb2312', encode(CHINESE, 'gbk')), file)
  // The name in the structure has already lost its letters to replacement characters, so the right
  // one must be read again from the source.
  const childNodes = [
    { part: '1', type: 'text/plain' },
    { part: '2', type: 'application/pdf', dispositionParameters: { filename: '\ufffd\ufffd.pdf' } },
  ]
  const email = await decode({ source, bodyStructure: { type: 'multipart/mixed', childNodes } })
  expect(email.attachments).toMatchObject([{ filename: '会议记录.pdf' }])
})

test('a file name with blanks but without quotes keeps its ending', async () => {
  const file = rawMail('Content-Disposition: attachment; filename=Invoice 2024.pdf', '', 'x')
  // The structure holds the name cut at its first blank. The source takes precedence, which
  // restores the ending that tells the file type.
  const node = { type: 'application/pdf', dispositionParameters: { filename: 'Invoice' } }
  const email = await decode({ source: file, bodyStructure: node })
  expect(email.attachments).toMatchObject([{ filename: 'Invoice 2024.pdf' }])
})

test('HTML whose type lacks the semicolon before its charset is shown as HTML', async () => {
  const { htmlBody, textBody } = await decode({ source: part('text/html charset=utf-8', '<p>Grüße</p>') })
  expect([htmlBody?.trim(), textBody?.trim()]).toEqual(['<p>Grüße</p>', 'Grüße'])
})

test('a word in so many pieces that its conversion would take minutes is shown as HTML', async () => {
  // Without a blank anywhere, the text is one word of 650,000 characters in 100,000 pieces. The
  // HTML of a million characters is kept whole, while the text is given up and becomes null.
  const html = 'interminable<b>a</b>'.repeat(50_000)
  const { htmlBody, textBody } = await decode({ source: part('text/html', html) })
  expect([htmlBody?.trim().length, textBody]).toEqual([html.length, null])
})

test('10,000 nested parts make a single read fail, and in a list the message appears from its envelope', async () => {
  // The envelope has no references, so the expected thread can come only from the header in the
  // source, which must stay readable although the nested body is refused.
  const crafted = {
    uid: 2,
    source: rawMail('References: <root@mail.test>', nestedParts(10_000)),
    flags: new Set(['\\Flagged']),
    envelope: {
      subject: 'Deep',
      messageId: '<deep@mail.test>',
      from: [{ name: 'Eve', address: 'eve@mail.test' }],
      replyTo: [{ address: 'eve@mail.test' }, { address: 'list@mail.test' }],
    },
  }
  await expect(decode(crafted)).rejects.toThrow()
  const plain = (uid: number) => ({ uid, source: part('text/plain', 'Hi') })
  const emails = await decodeMessages([plain(1), crafted, plain(3)], 'INBOX', 7, ACCOUNT)
  // The refused message keeps its place between its neighbours. Its text is undefined, not null,
  // because a record made from the envelope has no body at all.
  expect(emails.map(email => email.textBody?.trim())).toEqual(['Hi', undefined, 'Hi'])
  expect(emails[1]).toMatchObject({
    subject: 'Deep',
    from: 'Eve <eve@mail.test>',
    replyTo: 'eve@mail.test, list@mail.test',
    isStarred: true,
    threadId: imapRfcThreadId(ACCOUNT.account_id, [], null, '<root@mail.test>'),
  })
})
