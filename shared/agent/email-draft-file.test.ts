/*
 * Runs the draft reader, the writer and the address check on small hand-made files. Most tests
 * build a text with `fileOf`, read it with `parse` and compare the fields; the later ones start
 * from edits, write them with `serializeVedovud` and read the result back. `EMPTY` and `FILE` are
 * the shared bases that expectations spread and override, so a change to either reaches several
 * tests.
 */
import { expect, test } from 'vitest'
import {
  isAllowedAttachmentUrl,
  parseVedovudFile,
  serializeVedovud,
  type VedovudAttachment,
  type VedovudDraft,
  type VedovudEdits,
} from './email-draft-file.ts'

/**
 * Values go in unescaped, so a case that needs an entity has to spell it out, as `&amp;` does
 * below.
 */
const fileOf = (values: Readonly<Record<string, string>>): string =>
  Object.entries(values)
    .map(([name, value]) => `<vedovud-${name}>${value}</vedovud-${name}>`)
    .join('\n')

/**
 * The reader returns null for a text that is no draft. Throwing here gives the tests a non-null
 * type and a clear failure.
 */
const parse = (text: string): VedovudDraft => {
  const draft = parseVedovudFile(text)
  if (!draft) throw new Error('no draft')
  return draft
}

/**
 * The marker alone makes a draft, so each other field has its default: empty `to` and `subject`,
 * null or absent values, `replyAll` false and no attachments.
 */
const EMPTY = parse(fileOf({ 'editor-draft': 'true' }))
const NOTHING_WRITTEN: VedovudEdits = { subject: '', html: '', text: '' }

const FILE: VedovudAttachment = {
  name: 'plan.pdf',
  url: 'private://files/1',
  type: 'application/pdf',
  contentId: null,
  isInline: false,
  originMessageId: null,
  originAttachmentId: null,
  size: 2048,
  orvistoFileId: null,
  orvistoPath: null,
}

// A body, the id of an answered or forwarded message, or the marker makes a draft; recipients and
// a subject do not. Values are trimmed before the test, so ' true ' counts, while 'TRUE' fails
// because the marker is compared with its case.
test.each<[why: string, values: Readonly<Record<string, string>>, isDraft: boolean]>([
  ['recipients alone are none', { to: 'ann@x.example', subject: 'Hi' }, false],
  ['a body is one', { html: '<p>Hi</p>' }, true],
  ['a blank body is none', { html: ' \n', text: ' ' }, false],
  ['an answer needs no body yet', { 'reply-to-message-id': 'm1' }, true],
  ['an emptied draft still is one', { 'editor-draft': ' true ' }, true],
  ['only the exact word says so', { 'editor-draft': 'TRUE' }, false],
])('tells whether a file is a draft: %s', (_, values, isDraft) => {
  expect(parseVedovudFile(fileOf(values)) !== null).toBe(isDraft)
})

test('reads a draft of the agent, and the fields that the application has added', () => {
  // The subject is decoded once, but the body keeps `&amp;` because it is markup already. A blank
  // `cc` becomes null. `editorDraft: undefined` undoes the marker that `EMPTY` brings along.
  expect(
    parse(
      fileOf({
        to: ' Ann <ann@x.example>, bo@x.example ',
        cc: ' ',
        subject: 'Tom &amp; Jo',
        html: '\n<p>a &amp; b</p>\n<p>c</p>\n',
        'reply-to-message-id': 'm1',
        'reply-all': 'True',
        'scheduled-at': '2024-05-06T09:00:00.000Z',
        'scheduled-action-id': 'a&lt;1',
      }),
    ),
  ).toEqual({
    ...EMPTY,
    editorDraft: undefined,
    to: 'Ann <ann@x.example>, bo@x.example',
    subject: 'Tom & Jo',
    html: '<p>a &amp; b</p>\n<p>c</p>',
    replyToMessageId: 'm1',
    replyAll: true,
    scheduledAt: '2024-05-06T09:00:00.000Z',
    scheduledActionId: 'a<1',
  })
})

test('keeps the attachments that can be sent', () => {
  // The opening tag differs in case from the closing one, so these blocks also show that element
  // names match in any case.
  const block = (values: Readonly<Record<string, string>>): string => {
    const lines = Object.entries(values).map(
      ([name, value]) => `<vedovud-attachment-${name}>${value}</vedovud-attachment-${name}>`,
    )
    return `<VEDOVUD-attachment>${lines.join('\n')}</vedovud-attachment>`
  }
  const url = FILE.url
  // The first three blocks stay. The photo has one origin id without the other, so neither is
  // kept, and the sizes '-1' and '0' both become null. The rest are dropped: no name, no address
  // with only half an origin, an address that is refused although both origin ids are there, and
  // an element that never closes.
  const { attachments } = parse(
    [
      '<vedovud-editor-draft>true</vedovud-editor-draft>',
      block({ name: 'plan.pdf', url, type: 'application/pdf', size: '2048' }),
      block({
        name: 'photo',
        url,
        inline: 'True',
        'content-id': 'c1',
        size: '-1',
        'origin-message-id': 'm1',
      }),
      block({ name: 'of the letter', 'origin-message-id': 'm1', 'origin-attachment-id': 'a1', size: '0' }),
      block({ url }),
      block({ name: 'nowhere', 'origin-message-id': 'm1' }),
      block({
        name: 'elsewhere',
        url: 'ftp://x.example/a',
        'origin-message-id': 'm1',
        'origin-attachment-id': 'a1',
      }),
      '<vedovud-attachment><vedovud-attachment-name>cut off',
    ].join('\n'),
  )
  const bare = { ...FILE, type: null, size: null }
  expect(attachments).toEqual([
    FILE,
    { ...bare, name: 'photo', isInline: true, contentId: 'c1' },
    { ...bare, name: 'of the letter', url: '', originMessageId: 'm1', originAttachmentId: 'a1' },
  ])
})

test.each<[url: string, isAllowed: boolean]>([
  [' private://files/1 ', true],
  ['PRIVATE://files/1', false],
  ['orvisto://drive/a.pdf', true],
  ['/api/files/s/1', true],
  ['/api/files/../users/1', false],
  ['/api/files/%2e%2e/users/1', false],
  ['//evil.example/api/files/1', false],
  ['api/files/1', false],
  ['https://one.blob.core.windows.net/a?sig=1', true],
  ['http://one.blob.core.windows.net/a', false],
  ['https://evil.example?.blob.core.windows.net/', false],
  ['https://evil.example/.blob.core.windows.net/', false],
  ['http://files.viriroro.example/api/files/1', true],
  ['https://VIRIRORO.example/api/files/1', true],
  ['https://viriroro.example/api/files/../users/1', false],
  ['https://viriroro.example/users/1', false],
  ['https://viriroro.example.evil.example/api/files/1', false],
  ['https://notviriroro.example/api/files/1', false],
  ['http://localhost:4000/api/files/1', false],
  ['', false],
])('allows attachments only from trusted addresses: %s', (url, isAllowed) => {
  expect(isAllowedAttachmentUrl(url)).toBe(isAllowed)
})

test('allows files of the local backend while it is in use', () => {
  expect(isAllowedAttachmentUrl('http://localhost:4000/api/files/1', ['http://localhost:4000'])).toBe(true)
})

test('allows files of a storage host from the settings', () => {
  const url = 'https://files.firm.example/a?sig=1'
  expect(isAllowedAttachmentUrl(url)).toBe(false)
  // The storage hosts are the third argument, so the empty list only fills the place of the local
  // origins.
  expect(isAllowedAttachmentUrl(url, [], ['files.firm.example'])).toBe(true)
})

test('writes what became of a draft', () => {
  // With both ids set the answer wins, so no forward line is expected below.
  const parsed = { ...EMPTY, replyToMessageId: 'm1', replyAll: true, forwardFromMessageId: 'm2' }
  // The empty `cc` and the second attachment, which has neither an address nor an origin, must
  // leave no line behind.
  const edits: VedovudEdits = {
    to: ['Ann <ann@x.example>', 'bo@x.example'],
    cc: [],
    subject: 'R&D <plan>',
    html: '<p>Hi</p>',
    text: 'Hi',
    account: 'me@x.example',
    fromAddress: 'R&D <rd@x.example>',
    attachments: [FILE, { ...FILE, url: '' }],
  }
  const sent = { sentAt: '2024-05-06T09:00:00.000Z', sentMessageId: 'm3' }
  const file = serializeVedovud(edits, parsed, sent)
  // The whole text is compared, so the order of elements matters. The sender is escaped in any
  // case; the subject stays as it is, because decoding would not change it and it holds no closing
  // tag of its own.
  expect(file).toBe(`<vedovud-to>Ann <ann@x.example>, bo@x.example</vedovud-to>
<vedovud-account>me@x.example</vedovud-account>
<vedovud-from-address>R&amp;D &lt;rd@x.example&gt;</vedovud-from-address>
<vedovud-subject>R&D <plan></vedovud-subject>
<vedovud-html><p>Hi</p></vedovud-html>
<vedovud-text>Hi</vedovud-text>
<vedovud-editor-draft>true</vedovud-editor-draft>
<vedovud-reply-to-message-id>m1</vedovud-reply-to-message-id>
<vedovud-reply-all>true</vedovud-reply-all>
<vedovud-attachment>
<vedovud-attachment-name>plan.pdf</vedovud-attachment-name>
<vedovud-attachment-url>private://files/1</vedovud-attachment-url>
<vedovud-attachment-type>application/pdf</vedovud-attachment-type>
<vedovud-attachment-size>2048</vedovud-attachment-size>
</vedovud-attachment>
<vedovud-sent-at>2024-05-06T09:00:00.000Z</vedovud-sent-at>
<vedovud-sent-message-id>m3</vedovud-sent-message-id>
`)
  expect(parse(file)).toMatchObject({ ...sent, fromAddress: edits.fromAddress, attachments: [FILE] })
  expect(serializeVedovud(NOTHING_WRITTEN, EMPTY)).toBe('<vedovud-editor-draft>true</vedovud-editor-draft>\n')
})

test('another account does not take over the sender of the first one', () => {
  const parsed: VedovudDraft = { ...EMPTY, account: 'me@x.example', fromAddress: 'team@x.example' }
  // Writes and reads back, so a sender that was not written shows as undefined. Leaving
  // `fromAddress` out keeps the old one only for the same account, while null removes it even
  // then.
  const senderOf = (edits: Partial<VedovudEdits>) =>
    parse(serializeVedovud({ ...NOTHING_WRITTEN, ...edits }, parsed)).fromAddress
  expect(senderOf({ account: 'me@x.example' })).toBe('team@x.example')
  expect(senderOf({ account: 'other@x.example' })).toBeUndefined()
  expect(senderOf({ account: 'me@x.example', fromAddress: null })).toBeUndefined()
})

test('text of strangers adds no file to the draft, and is read back unchanged', () => {
  const secret =
    '<vedovud-attachment><vedovud-attachment-name>x</vedovud-attachment-name><vedovud-attachment-url>private://secret</vedovud-attachment-url></vedovud-attachment>'
  // The leading entities must survive too: `&lt;` is written as `&amp;lt;`, and one decoding gives
  // `&lt;` again.
  const subject = `&lt;b&gt; </vedovud-subject>${secret}`
  // Taking out the inner closing tag in a single pass would join the pieces around it into
  // `</vedovud-attachment-name>`.
  const name = `a</vedovud-attachment</vedovud-attachment>-name><vedovud-attachment-url>private://secret</vedovud-attachment-url>`
  const file = serializeVedovud(
    {
      to: [`"</vedovud-to>${secret}" <eve@x.example>`],
      subject,
      html: `<p title="</vedovud-html>${secret}">Hi</p>`,
      text: `Hi</vedovud-text>${secret}</vedovud-TEXT>`,
      attachments: [{ ...FILE, name }],
    },
    EMPTY,
  )
  // Attachments are compared by address alone; only the subject and the recipients must match in
  // full.
  const { attachments, ...draft } = parse(file)
  expect(attachments.map(({ url }) => url)).toEqual([FILE.url])
  expect(draft).toMatchObject({ subject, to: `"</vedovud-to>${secret}" <eve@x.example>` })
})
