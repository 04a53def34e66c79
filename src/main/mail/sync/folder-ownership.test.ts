/*
 * Puts account and folder id pairs through both lookups, each row giving whether the account owns
 * the id and which other account does. A second Gmail account, spelled 'Gmail', shows that
 * accounts of one provider never name each other, while 'loading', whose tree is empty, gets no
 * owner named.
 */
import { expect, test } from 'vitest'
import type { Folder } from '#shared/types/account.ts'
import { accountOwnsFolderId, findFolderOwnerAccountId } from './folder-ownership.ts'

const folder = (id: string, more: Partial<Folder> = {}): Folder => ({
  id,
  name: id,
  wellKnownName: null,
  unreadCount: 0,
  totalCount: 0,
  parentId: null,
  type: 'user',
  ...more,
})

/**
 * AQ2 lies one level down, so the rows 'aq2' and 'Clutter' pass only if children are searched and
 * case is ignored.
 */
const nested = folder('AQ1', { children: [folder('AQ2', { wellKnownName: 'clutter' })] })
const accounts = [
  { id: 'gmail', platform: 'gmail', folders: { primary: [folder('Label_1'), folder('Both')] } },
  { id: 'second gmail', platform: 'Gmail', folders: { primary: [folder('Label_2')] } },
  { id: 'outlook', platform: 'outlook', folders: { more: [nested, folder('Both')] } },
  { id: 'loading', platform: 'imap', folders: {} },
]

test.each([
  ['gmail', 'label_1', true, null],
  ['gmail', 'Both', true, null],
  ['outlook', 'Clutter', true, null],
  ['gmail', 'aq2', false, 'outlook'],
  ['outlook', 'Label_2', false, 'second gmail'],
  ['gmail', 'Label_2', false, null],
  ['gmail', 'nowhere', false, null],
  ['loading', 'Label_1', false, null],
  ['unknown', 'Label_1', false, null],
  ['unknown', 'INBOX', true, null],
])('account %s and folder %s', (accountId, folderId, isOwned, otherOwner) => {
  // Stays undefined for 'unknown', which still owns INBOX.
  const account = accounts.find(({ id }) => id === accountId)
  expect(accountOwnsFolderId(account, folderId)).toBe(isOwned)
  expect(findFolderOwnerAccountId(accounts, accountId, folderId)).toBe(otherOwner)
})
