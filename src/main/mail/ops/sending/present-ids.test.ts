/*
 * Checks that the file ids a server answers with after a save are carried over to a message whose
 * two attachments share name, type and size.
 */
import { expect, test } from 'vitest'
import { composeData } from '#tests/support/compose-data.ts'
import { EmailIdAliases } from './email-id-aliases.ts'
import { noteFileIds, updateFileIds } from './present-ids.ts'

test.each([
  ['Gmail, which names them anew', ['c', 'd'], ['c', 'd']],
  ['Outlook, which keeps their ids in another order', ['b', 'a'], ['a', 'b']],
] as const)('two files of one name stay two files at %s', (_, answered, present) => {
  const fileIds = new EmailIdAliases({ now: () => 0 })
  const file = { filename: 'image.png', mimeType: 'image/png', size: 9 }
  const data = composeData({ attachments: ['a', 'b'].map(id => ({ ...file, id })) })
  const stored = { ...file, contentId: null, storageUrl: null, isInline: false, size: 12 }
  noteFileIds(
    fileIds,
    data,
    answered.map(id => ({ ...stored, id })),
  )
  // A known id stays with its file: the answer `b, a` leaves `a, b`. The new ids `c, d` are given
  // out in order, each once.
  expect(updateFileIds(fileIds, fileIds, data).attachments?.map(({ id }) => id)).toEqual(present)
})
