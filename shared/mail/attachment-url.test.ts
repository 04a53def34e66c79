import { expect, test } from 'vitest'
import {
  buildAttachmentChipUrl,
  buildInlineAttachmentUrl,
  buildPreviewAttachmentUrl,
  extractReferencedCids,
  parseAttachmentChipUrl,
  parseInlineAttachmentUrl,
  parseMailtoFill,
  parseMailtoTo,
  parsePreviewAttachmentUrl,
} from './attachment-url.ts'

const IDS = ['zoë@例.example', 'a/b+c==', '???>>>'] as const
const PART = { accountId: IDS[0], messageId: IDS[1], attachmentId: IDS[2] }

test('an inline address keeps any id, and a group only when it is complete', () => {
  const group = { groupId: 'g/1', conversationId: 'ç+', postId: 'p=' }
  const url = buildInlineAttachmentUrl(...IDS, group)
  expect(url).toMatch(/^vedovud-attachment:\/\/inline(\/[\w-]+){3}\?g=[\w-]+&c=[\w-]+&p=[\w-]+$/)
  expect(parseInlineAttachmentUrl(url)).toEqual({ ...PART, group })
  expect(parseInlineAttachmentUrl(url.replace(/&p=.*/, ''))).toEqual({ ...PART, group: null })
})

test.each([
  'no address',
  'https://inline/YQ/YQ/YQ',
  'vedovud-attachment://preview/YQ/YQ/YQ',
  'vedovud-attachment://inline/YQ/YQ',
  'vedovud-attachment://inline/YQ/YQ/YQ/name',
  'vedovud-attachment://inline/YQ/_w/YQ',
])('%s names no part of a message', address => {
  expect([parseInlineAttachmentUrl(address), parsePreviewAttachmentUrl(address)]).toEqual([null, null])
})

test.each([
  ['a/b\\Plän #1?.pdf', 'Plän #1?.pdf'],
  ['folder/', 'attachment'],
  ['..', 'attachment'],
  ['cut\ud83d', 'cut\ufffd'],
])('the preview of %j is named %j', (given, filename) => {
  expect(parsePreviewAttachmentUrl(buildPreviewAttachmentUrl(...IDS, given))).toEqual({ ...PART, filename })
})

test('only the link of a download chip gives an attachment id', () => {
  const hrefs = [buildAttachmentChipUrl('//ü'), buildInlineAttachmentUrl(...IDS), 'vedovud-attachment:%zz']
  expect(hrefs.map(parseAttachmentChipUrl)).toEqual(['//ü', null, null])
})

test('finds the Content-IDs of pictures in any quoting', () => {
  const html = `<img src="CID:<A@x>"><IMG alt=">" src='cid:b'><img src=cid:c><img data-src="cid:d"><a src="cid:e"><img src="cid:">`
  expect([...extractReferencedCids(html)]).toEqual(['a@x', 'b', 'c'])
})

test.each([
  ['{Logo}%40x.example', '{logo}@x.example'],
  ['my%20logo.png', 'my%20logo.png'],
  ['%E5%9B%BE@x', '%e5%9b%be@x'],
  ['100%@x', '100%@x'],
])('normalises the Content-ID %j to %j', (written, cid) => {
  expect([...extractReferencedCids(`<img src="cid:${written}">`)]).toEqual([cid])
})

test.each([
  ['MAILTO: a%2Bb@x.example ,c@x.example?subject=d', 'a+b@x.example'],
  ['mailto:a@x.example;b@x.example', 'a@x.example'],
  ['mailto:100%@x.example', '100%@x.example'],
  ['mailto://a@x.example', 'a@x.example'],
  ['mailto:%20a@x.example', 'a@x.example'],
  ['mailto:?to=a@x.example', null],
  ['https://x.example', null],
])('the first recipient of %s is %s', (href, recipient) => expect(parseMailtoTo(href)).toBe(recipient))

test.each([
  ['mailto:a@x.example?SUBJECT=1+1=2%3F&body=One%0D%0ATwo', { subject: '1+1=2?', body: 'One\r\nTwo' }],
  ['mailto:a@x.example?subject=Hi%0D%0ABcc:%20c@x.example', { subject: 'Hi Bcc: c@x.example' }],
  ['mailto:a@x.example?subject=100%', { subject: '100%' }],
  ['mailto:?subject=50%%20f%FCr%20Gr%C3%BC%C3%9Fe', { subject: '50% für Grüße' }],
  [
    'mailto:a@x.example,b%2Bc@x.example; d@x.example?cc=e@x.example%2Cf@x.example%0D%0AX:1&to=g@x.example&bcc=h@x.example',
    { alsoTo: ['b+c@x.example', 'd@x.example', 'g@x.example'], cc: ['e@x.example'] },
  ],
])('%s fills a new message with %j', (href, fill) => expect(parseMailtoFill(href)).toEqual(fill))
