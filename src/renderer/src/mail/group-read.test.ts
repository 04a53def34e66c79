import { expect, test } from 'vitest'
import { deriveGroupAttachmentParams, deriveGroupReadParams } from './group-read.ts'

test.each([
  [{ folderId: 'group-own', folders: ['group-listed'] }, 'own'],
  [{ folderId: 'inbox', folders: ['sent', 'group-listed'] }, 'listed'],
  [{ folderId: '', folders: [] }, 'viewed'],
  [{ folderId: 'inbox' }, undefined],
  [{ folderId: 'group-' }, undefined],
])('%j belongs to the group %s', (email, groupId) => {
  expect(deriveGroupReadParams(email, null, 'group-viewed')?.groupId).toBe(groupId)
})

test("a read names its group, and a file prefers the message's own group id", () => {
  const email = { accountId: 'a', folderId: 'group-g', conversationId: 'c', groupId: 'own' }
  expect(deriveGroupReadParams(email, (...ids) => ids.join())).toEqual({
    groupId: 'g',
    conversationId: 'c',
    groupDisplayName: 'a,g',
  })
  expect(deriveGroupAttachmentParams(email, { postId: 'p' })).toEqual({
    groupId: 'own',
    conversationId: 'c',
    postId: 'p',
  })
  expect(deriveGroupAttachmentParams(email, {})).toBeNull()
})
