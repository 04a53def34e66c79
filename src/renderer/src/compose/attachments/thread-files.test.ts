/*
 * Checks which files of a conversation a forward offers, which of them a draft still lacks, and
 * how the preview describes a draft's files. Both builders use the same default size and type, so
 * a case names just the fields that decide it.
 */
import { expect, test } from 'vitest'
import type { ThreadAttachmentEntry } from '#renderer/mail/store/email/state.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { EmailAttachment } from '#shared/types/email.ts'
import { buildComposerPreviewEntries } from './preview-entries.ts'
import { missingThreadFiles, partitionThreadFilesForForward } from './thread-files.ts'

const file = (
  messageId: string,
  id: string,
  filename: string,
  fields: Partial<EmailAttachment> = {},
): ThreadAttachmentEntry => ({
  messageId,
  accountId: 'account',
  from: null,
  date: null,
  attachment: {
    id,
    filename,
    size: 10,
    mimeType: 'application/pdf',
    contentId: null,
    isInlineFromApi: false,
    ...fields,
  },
})

const draftFile = (filename: string, fields: Partial<ComposeAttachmentRef> = {}): ComposeAttachmentRef => ({
  filename,
  size: 10,
  mimeType: 'application/pdf',
  ...fields,
})

/**
 * The candidates for a draft share the attachment id 2, so only the message id tells them apart.
 */
const idsOf = (entries: readonly ThreadAttachmentEntry[]) =>
  entries.map(({ messageId, attachment }) => `${messageId}/${attachment.id}`)

test('a forward is offered each file of the other messages once, and no picture of their text', () => {
  const { addable, unaddable } = partitionThreadFilesForForward(
    [
      file('m4', '', 'offer.pdf'),
      file('m4', '1', 'offer.pdf', { size: 11 }),
      file('m3', '2', 'offer.pdf'),
      file('m2', '3', 'offer.pdf'),
      file('m2', '4', 'logo.png', { mimeType: 'image/png', isInlineFromApi: true, contentId: 'logo' }),
      file('m2', '5', 'shown.pdf', { contentId: '<Shown@x>' }),
      file('m2', '', 'not ready.pdf'),
      file('forwarded', '6', 'own.pdf'),
      file('', '7', 'nowhere.pdf'),
      file('m1', '8', ''),
      file('m1', '9', ''),
    ],
    'forwarded',
    new Set(['shown@x']),
  )
  // Of the three offer.pdf with 10 bytes, the one in m4 has no id, so m3/2 takes its place ahead
  // of m4/1, and m2/3 is dropped as a repeat. With 11 bytes, m4/1 is another file. Files without a
  // name are not taken for repeats, even at equal size.
  expect(idsOf(addable)).toEqual(['m3/2', 'm4/1', 'm1/8', 'm1/9'])
  expect(unaddable.map(({ attachment }) => attachment.filename)).toEqual(['not ready.pdf'])
  expect(partitionThreadFilesForForward(undefined, null, new Set())).toEqual({ addable: [], unaddable: [] })
})

// A reference is matched by its ids despite its new name. A copy is matched by name: size 20 picks
// m2, an unknown size takes the first namesake, and two copies cover both namesakes, though size 5
// equals neither.
test.each<[name: string, held: readonly ComposeAttachmentRef[], missing: readonly string[]]>([
  ['nothing', [], ['m1/2', 'm2/2', 'm3/2']],
  [
    'a reference',
    [draftFile('new name', { originMessageId: 'm2', originAttachmentId: '2' })],
    ['m1/2', 'm3/2'],
  ],
  ['a copy', [draftFile('plan.pdf', { size: 20 })], ['m1/2', 'm3/2']],
  ['a copy of unknown size', [draftFile('plan.pdf', { size: 0 })], ['m2/2', 'm3/2']],
  ['a picture of that name', [draftFile('plan.pdf', { isInline: true })], ['m1/2', 'm2/2', 'm3/2']],
  ['a copy after a namesake', [draftFile('plan.pdf', { size: 5 }), draftFile('plan.pdf')], ['m3/2']],
])('a draft that holds %s lacks the rest', (_name, held, missing) => {
  const candidates = [
    file('m1', '2', 'plan.pdf'),
    file('m2', '2', 'plan.pdf', { size: 20 }),
    file('m3', '2', 'other.pdf'),
  ]
  expect(idsOf(missingThreadFiles(candidates, held))).toEqual(missing)
})

test('the preview reads a file where its id lives', () => {
  const reference = { originMessageId: 'origin', originAttachmentId: 'a' }
  const entries = buildComposerPreviewEntries(
    [
      draftFile('reference', reference),
      draftFile('saved reference', { ...reference, id: '1' }),
      draftFile('inherited', { originAttachmentId: 'b' }),
      draftFile('stored', { pageUrl: '/stored' }),
    ],
    'quoted',
  )
  // A saved reference goes by its own id, and its message is null although it still names the
  // origin. Without an origin message, b falls back to the quoted one.
  expect(entries.map(({ id, messageId, storageUrl }) => [id, messageId, storageUrl])).toEqual([
    ['a', 'origin', null],
    ['1', null, null],
    ['b', 'quoted', null],
    ['', null, '/stored'],
  ])
})
