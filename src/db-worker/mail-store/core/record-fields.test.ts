/*
 * Pins down the rules for folders, own mail and draft content that apply when a record is written,
 * and the recognition of folder ids that belong to one account.
 */
import { expect, test } from 'vitest'
import { isMailboxScopedFolderId } from './outlook-folder-names.ts'
import {
  _patchTouchesContent,
  isEmailItem,
  isOwnImapMessage,
  resolveFoldersForWrite,
} from './record-fields.ts'

test('a record without a list of folders is stored in its own folder', () => {
  const email = { folderId: 'INBOX' }
  // Only undefined falls back to the folder of the email. Null and an empty list come back as they
  // are, so the three cases must stay distinct.
  const cases = [undefined, null, [], ['Work']].map(folders => resolveFoldersForWrite(email, folders))
  expect([...cases, resolveFoldersForWrite({}, undefined)]).toEqual([['INBOX'], null, [], ['Work'], null])
  expect([{ email, folders: [] }, { email }, email, null].map(isEmailItem)).toEqual([
    true,
    false,
    false,
    false,
  ])
})

test('recognises mail sent by the owner of an account, and the content fields of a draft', () => {
  const isOwn = (accountId: string, from: string | null) => isOwnImapMessage({ accountId, from })
  expect(isOwn('imap-Ada@post.example', 'Ada <ADA@post.example>')).toBe(true)
  // The address in angle brackets decides. A display name that spells out the owner's address does
  // not make the mail their own.
  expect(isOwn('imap-ada@post.example', '"ada@post.example" <eve@post.example>')).toBe(false)
  expect(isOwn('gmail-ada@post.example', 'ada@post.example')).toBe(false)
  expect(isOwn('imap-', null)).toBe(false)
  expect([{ unread: true }, { unread: true, toRecipients: [] }].map(_patchTouchesContent)).toEqual([
    false,
    true,
  ])
})

test.each([
  ['AAMkAGI2', true],
  ['Inbox', false],
  ['SYNCISSUES', false],
  ['group-1', false],
])('the folder id %s belongs to a single account: %s', (folderId, expected) => {
  expect(isMailboxScopedFolderId(folderId)).toBe(expected)
})
