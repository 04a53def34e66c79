/*
 * Checks how a message is matched to a group mailbox and which parameters a read or a file
 * download then gets. The functions take plain objects, so nothing is mocked.
 */
import { expect, test } from 'vitest'
import { deriveGroupAttachmentParams, deriveGroupReadParams, isGroupEmailInView } from './group-read.ts'

// An empty `folderId` names no folder, so the third row falls back to the viewed one. The fourth
// has a folder of its own, which rules out the view.
test.each([
  [{ folderId: 'group-own', folders: ['group-listed'] }, 'own'],
  [{ folderId: 'inbox', folders: ['sent', 'group-listed'] }, 'listed'],
  [{ folderId: '', folders: [] }, 'viewed'],
  [{ folderId: 'inbox' }, undefined],
  [{ folderId: 'group-' }, undefined],
])('%j belongs to the group %s', (email, groupId) => {
  expect(deriveGroupReadParams(email, null, 'group-viewed')?.groupId).toBe(groupId)
})

test("a read contains the group of the message's folder, and the download of a file its own group id", () => {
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

// The account id decides: under account 'a', a folder id with this prefix gives a group.
test('an IMAP folder may be named like a group', () => {
  const email = { accountId: 'imap-ada@mail.test', folderId: 'group-travel', conversationId: 'c' }
  expect(deriveGroupReadParams(email)).toBeNull()
})

test('in a group mailbox, a row without a folder counts as a post of that group', () => {
  // The third row counts although its group is not the viewed one.
  const rows = [{}, { folderId: 'INBOX' }, { folderId: 'INBOX', folders: ['group-2'] }, null]
  expect(rows.map(row => isGroupEmailInView(row, 'group-1'))).toEqual([true, false, true, false])
})
