/*
 * Checks how the parts of a message are divided between pictures shown in its body, downloads
 * offered in their place, and ordinary attachments, which appear in neither map. Both tests pass a
 * whole message and compare the maps by Content-ID.
 */
import { expect, test } from 'vitest'
import { buildInlineAttachmentUrl } from '#shared/mail/attachment-url.ts'
import { buildInlineAttachmentMaps } from './useEmailBodyInteractions.ts'

const PART = { filename: '', mimeType: 'image/png', size: 5, isInlineFromApi: true }

test('the maps contain the parts that the text refers to: of two with one Content-ID the later one, also in a group post', () => {
  // "<A>" and "a" are the same Content-ID once normalised, so "later" replaces "earlier". The
  // third part comes last but has no id and is skipped, and nothing in the text refers to "c".
  const maps = buildInlineAttachmentMaps({
    id: 'mail',
    accountId: 'account',
    folderId: 'group-team',
    conversationId: 'talk',
    htmlBody: '<img src="cid:a"><img src=cid:b>',
    attachments: [
      { ...PART, id: 'earlier', contentId: 'a' },
      { ...PART, id: 'later', contentId: '<A>', postId: 'post' },
      { ...PART, id: '', contentId: 'a' },
      { ...PART, id: 'file', contentId: 'b', mimeType: 'application/pdf' },
      { ...PART, id: 'ordinary', contentId: 'c' },
    ],
  })
  // The group's id is the folder id without "group-", and the post is that of the part.
  const group = { groupId: 'team', conversationId: 'talk', postId: 'post' }
  expect(maps).toEqual({
    images: new Map([['a', buildInlineAttachmentUrl('account', 'mail', 'later', group)]]),
    downloads: new Map([['b', { attachmentId: 'file', filename: 'attachment', size: 5 }]]),
  })
})

test('a picture without a type shows in the text; one that no browser can show can still be downloaded', () => {
  const part = { ...PART, mimeType: 'application/octet-stream' }
  // "logo" is accepted by its file name despite the general type. "paste" and "plan" are pictures
  // by type, but of kinds that are not drawn.
  const { images, downloads } = buildInlineAttachmentMaps({
    id: 'mail',
    accountId: 'account',
    htmlBody: '<img src="cid:logo"><img src="cid:scan"><img src="cid:paste"><img src="cid:plan">',
    attachments: [
      { ...part, id: '1', contentId: 'logo', filename: 'image001.PNG' },
      { ...part, id: '2', contentId: 'scan', filename: 'scan.tiff' },
      { ...part, id: '3', contentId: 'paste', mimeType: 'image/tiff' },
      { ...part, id: '4', contentId: 'plan', mimeType: 'image/svg+xml' },
    ],
  })
  expect([[...images.keys()], [...downloads.keys()]]).toEqual([['logo'], ['scan', 'paste', 'plan']])
})
