/*
 * Runs the lookups between folder names, ids and keys on one small account tree, then the key
 * guess from a raw id and its delta link.
 */
import { expect, test } from 'vitest'
import type { AccountSnapshot } from '../sync-types.ts'
import {
  _normalizeOutlookFolderId,
  resolveOutlookFolderGuid,
  resolveOutlookWellKnownKey,
} from './folder-keys.ts'

/**
 * "Archive" is an ordinary folder listed before the real one, so only the precedence of
 * `well_known_name` yields RealArchive. "Travel" occurs twice, and the nested Child wins because
 * descendants are listed before later folders.
 */
const ACCOUNTS: readonly AccountSnapshot[] = [
  {
    id: 'account',
    email: 'ann@example.com',
    platform: 'outlook',
    folders: {
      primary: [{ id: 'OwnArchive', name: 'Archive', children: [{ id: 'Child', name: 'Travel' }] }],
      more: [
        { id: 'RealArchive', name: 'Archiv', well_known_name: 'Archive' },
        { id: 'Later', name: 'Travel' },
      ],
    },
  },
]

// An id matches in any case when a folder id is sought, but only exactly when a key is sought,
// hence null for "realarchive".
test.each([
  ['ARCHIVE', 'RealArchive', 'archive'],
  ['RealArchive', 'RealArchive', 'archive'],
  ['realarchive', 'RealArchive', null],
  ['travel', 'Child', null],
  ['', null, null],
])('"%s" is the folder %s with the key %s', (name, folderId, key) => {
  expect(resolveOutlookFolderGuid(ACCOUNTS, 'account', name)).toBe(folderId)
  expect(resolveOutlookWellKnownKey(ACCOUNTS, 'account', name)).toBe(key)
  expect(resolveOutlookFolderGuid(ACCOUNTS, 'another', name)).toBeNull()
})

// A raw id that is itself a key beats the link, so SentItems stays `sentitems` although its link
// names drafts.
test.each([
  ['SentItems', "https://example.com/mailFolders('drafts')/delta", 'sentitems'],
  ['AAMk', "https://example.com/mailFolders('Drafts')/delta", 'drafts'],
  ['AAMk', 'https://example.com/mailFolders/archive/delta', 'archive'],
  ['AAMk', undefined, 'inbox'],
])('the id %s with the link %s has the key %s', (folderId, link, key) => {
  expect(_normalizeOutlookFolderId(folderId, link)).toBe(key)
})
