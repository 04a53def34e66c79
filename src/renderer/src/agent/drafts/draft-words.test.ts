/*
 * Checks that digestSaved and digestStored agree on one draft, given once as the card's entries
 * and once as the server's files.
 */
import { expect, test } from 'vitest'
import { entryOfStoredFile } from '#renderer/compose/attachments/attachment-list.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { AgentDraftParams } from './card-context.ts'
import { digestSaved, digestStored } from './draft-words.ts'

test('the card recognises the text of a draft with a photo and a picture from a phone', () => {
  const file = { id: '1', mimeType: 'image/jpeg', size: 9, isInlineFromApi: true }
  const files = [
    { ...file, filename: 'Lake.jpg', contentId: 'lake@phone.test' },
    { ...file, filename: 'Logo.jpg', contentId: 'logo@phone.test' },
  ]
  const text = { to: ['ada@mail.test'], cc: [], bcc: [], subject: 'Lake' }
  const body = '<p>See the lake</p><img src="cid:logo@phone.test">'
  const attachments = files.map(stored => entryOfStoredFile(stored, body))
  const shown = digestSaved({ ...text, body, attachments } as unknown as AgentDraftParams)
  expect(digestStored({ ...text, htmlBody: body, attachments: files } as unknown as EmailRow)).toBe(shown)
})
