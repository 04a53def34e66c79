/*
 * Tests which attachments count as files and which are the same file. The two builders differ only
 * in what the rules look at: `file` makes a plain attached document, and `logo` a picture that is
 * inline and has a Content-ID.
 */
import { expect, test } from 'vitest'
import type { EmailAttachment } from '#shared/types/email.ts'
import {
  isListablePart,
  messageCarriesFiles,
  selectOtherThreadAttachments,
  threadEntryDedupeKey,
} from './thread-files.ts'

const file = (filename: string, fields: Partial<EmailAttachment> = {}): EmailAttachment => ({
  id: '',
  filename,
  mimeType: 'application/pdf',
  size: 10,
  contentId: null,
  isInlineFromApi: false,
  ...fields,
})
/**
 * The type is in mixed case, so the picture check may not depend on case.
 */
const logo = (filename: string, size = 10) =>
  file(filename, { mimeType: 'IMAGE/png', isInlineFromApi: true, contentId: 'logo', size })

// In the first case the known attachments overrule the provider's flag, and in the last an empty
// list leaves the decision to it. The phone's photo is inline but has no Content-ID, so it stays a
// file.
test.each([
  ['a logo alone', { hasAttachments: true, attachments: [logo('logo.png')] }, false],
  [
    'a logo without a type',
    { attachments: [{ ...logo('logo.png'), mimeType: 'application/octet-stream' }] },
    false,
  ],
  ['an attached photo', { attachments: [file('lake.png', { mimeType: 'image/png' })] }, true],
  [
    "a phone's photo",
    { attachments: [file('lake.jpg', { mimeType: 'image/jpeg', isInlineFromApi: true })] },
    true,
  ],
  ['a document that is marked inline', { attachments: [file('a.pdf', { isInlineFromApi: true })] }, true],
  ['only the flag', { hasAttachments: true, attachments: [] }, true],
])('whether %s counts as a file', (_name, email, carriesFiles) => {
  expect(messageCarriesFiles(email)).toBe(carriesFiles)
})

test('a picture is identified by its size, and by its name only without a size', () => {
  const countKeys = (...parts: EmailAttachment[]) => new Set(parts.map(threadEntryDedupeKey)).size
  // Equal sizes merge two logos into one key, size 0 falls back to the names and gives two, and
  // documents always differ by name.
  expect([
    countKeys(logo('a'), logo('b')),
    countKeys(logo('a', 0), logo('b', 0)),
    countKeys(file('a'), file('b')),
  ]).toEqual([1, 2, 2])
  expect([logo(''), file('')].map(isListablePart)).toEqual([true, false])
})

test('the other files of a conversation leave out pictures and what the open message has', () => {
  const newVersion = { messageId: 'other', attachment: file('plan.pdf', { size: 11 }) }
  // Each of the first three entries fails one condition: the open message carries it, its name and
  // size match `plan.pdf` there, or it is a picture. The new version passes because its size is
  // 11, not 10.
  const entries = [
    { messageId: 'open', attachment: file('own.pdf') },
    { messageId: 'other', attachment: file('plan.pdf') },
    { messageId: 'other', attachment: logo('logo.png') },
    newVersion,
  ]
  expect(selectOtherThreadAttachments(entries, { id: 'open', attachments: [file('plan.pdf')] })).toEqual([
    newVersion,
  ])
})
