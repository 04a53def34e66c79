/*
 * Pairs answers of the rules for folder ids, folder keys and folder trees with the answers
 * expected of them. Small helpers build folders, collect the keys that accept a set of names, and
 * turn trees into one line of ids, so that whole trees can be compared as text. The cases for
 * trees share one constant tree and rely on insertion returning a new one.
 */
import {
  GMAIL_SYNTHETIC_ARCHIVE_ID,
  GROUP_FOLDER_PREFIX,
  isAccountAgnosticFolderId,
  isGmailArchivedFolderSet,
  isGroupEmail,
  isGroupFolderId,
  SIDEBAR_ROOT_SCOPE,
} from '#shared/mail/folder-ids.ts'
import {
  findFolderById,
  findFolderByKey,
  flattenAccountFolders,
  hasLoadedFolderTree,
  insertFolderIntoTree,
} from '#shared/mail/folder-tree.ts'
import {
  AGGREGATE_KEYS,
  AGGREGATE_MARK_READ_KEYS,
  FOLDER_KEY_WELL_KNOWN,
  FOLDER_KEYS,
  FOLDER_MATCHERS,
  type FolderKey,
  folderKeyOf,
  folderKeyOfName,
  isPinnedFolder,
  isTrashWellKnownName,
} from '#shared/mail/folders.ts'
import type { Folder } from '#shared/types/account.ts'
import type { Cases } from './cases.ts'

/**
 * The name repeats the id, and `parentId` stays null even for nested folders, so only the nesting
 * tells where a folder stands. Without children the property is absent, not undefined, because
 * spreading undefined adds nothing.
 */
const folder = (id: string, children?: readonly Folder[], wellKnownName: string | null = null): Folder => ({
  id,
  name: id,
  wellKnownName,
  unreadCount: 0,
  totalCount: 0,
  parentId: null,
  type: 'user',
  ...(children && { children }),
})

/**
 * Typed as a record over `FolderKey`, so a new key does not compile until its names are listed
 * here. Capitals vary on purpose.
 */
const ACCEPTED: Readonly<Record<FolderKey, readonly string[]>> = {
  inbox: ['INBOX', 'inbox'],
  starred: ['STARRED', 'flagged'],
  important: ['IMPORTANT'],
  drafts: ['DRAFT', 'Drafts'],
  sent: ['SENT', 'SentItems'],
  outbox: ['Outbox'],
  archive: ['Archive', GMAIL_SYNTHETIC_ARCHIVE_ID],
  allmail: ['AllMail', 'all'],
  spam: ['SPAM', 'Junk', 'JunkEmail'],
  trash: ['TRASH', 'trash', 'DeletedItems'],
}

/**
 * Tries each name twice, as the id of a folder and as the well-known name of a folder with the
 * neutral id "A1". A key remains only if it accepts all names both ways; for "TRASH", "trash" and
 * "DeletedItems" that should leave just `trash`.
 */
const keysOf = (names: readonly string[]): ReadonlySet<FolderKey> =>
  new Set(
    FOLDER_KEYS.filter(key =>
      names.every(
        name => FOLDER_MATCHERS[key](folder(name)) && FOLDER_MATCHERS[key](folder('A1', undefined, name)),
      ),
    ),
  )

/**
 * "both" stands in both lists to show which one is searched first. "Trash" lies inside the inbox,
 * so that a search by key has to pass it over and find "A2" at the top of the second list.
 */
const tree = {
  primary: [folder('INBOX', [folder('Trash', [folder('deep')])]), folder('both')],
  more: [folder('both'), folder('far', [folder('near')]), folder('A2', undefined, 'deleteditems')],
}
const account = { folders: tree }
const idsOf = (folders: readonly Folder[]): string => folders.map(({ id }) => id).join(' ')
/**
 * Inserts a folder and returns the flattened ids, or null if the parent is unknown. `rootList`
 * matters for a null parent: "more" puts the folder behind "A2", while the default puts it at the
 * end of `primary`. The line of ids shows order but not depth.
 */
const added = (parentId: string | null, rootList?: 'more'): string | null => {
  const grown = insertFolderIntoTree(tree, parentId, folder('new'), rootList)
  return grown && idsOf(flattenAccountFolders(grown))
}

/**
 * Entries are evaluated from top to bottom, so the last case reads the shared tree after the
 * insertions above it and would reveal a changed original. Archived Gmail means that no folder
 * such as the inbox, sent or trash is in the set: labels and "IMPORTANT" do not count, and an
 * empty set is archived, but null is not. `isGroupFolderId` is wrapped in a function so that it
 * does not receive the index from `map`.
 */
export const folderCases: Cases = {
  'each folder key accepts its ids and well-known names, and no other key does': [
    Object.values(ACCEPTED).map(names => [...keysOf(names)]),
    Object.keys(ACCEPTED).map(key => [key]),
  ],
  'a hint that is sent turns back into the key': [
    FOLDER_KEYS.map(key => folderKeyOfName(FOLDER_KEY_WELL_KNOWN[key].toUpperCase())),
    FOLDER_KEYS,
  ],
  'hints are the names that the server knows': [
    ['sent', 'spam', 'trash', 'drafts'].map(key => FOLDER_KEY_WELL_KNOWN[key as FolderKey]),
    ['sentitems', 'junkemail', 'deleteditems', 'drafts'],
  ],
  'the well-known name outweighs the path': [folderKeyOf(folder('Trash', undefined, 'archive')), 'archive'],
  'only folders with a key are pinned': [
    [folder('SPAM'), folder('Label_7'), folder('constructor')].map(isPinnedFolder),
    [true, false, false],
  ],
  'names of the trash': [
    ['deletedItems', 'TRASH', 'junkemail', null].map(isTrashWellKnownName),
    [true, true, false, false],
  ],
  'folders shown for all accounts': [
    [AGGREGATE_KEYS, AGGREGATE_MARK_READ_KEYS],
    [
      ['inbox', 'drafts', 'sent', 'archive', 'spam', 'trash'],
      ['inbox', 'archive', 'spam', 'trash'],
    ],
  ],
  'the root of the sidebar is no folder': [folderKeyOfName(SIDEBAR_ROOT_SCOPE), null],
  'ids of group folders': [
    [`${GROUP_FOLDER_PREFIX}7`, 'my-group-7', '', null].map(folderId => isGroupFolderId(folderId)),
    [true, false, false, false],
  ],
  'mail of a group, by its folder, its folders or its group': [
    [
      isGroupEmail({ folderId: 'group-7' }),
      isGroupEmail({ folderId: '', folders: ['INBOX', 'group-7'] }),
      isGroupEmail({ folderId: 'DRAFT', groupId: '7' }),
      isGroupEmail({ folderId: 'INBOX', folders: ['INBOX'], groupId: null }),
    ],
    [true, true, true, false],
  ],
  'ids that name no account': [
    [
      'INBOX',
      'SentItems',
      'aggregate:inbox',
      'group-7',
      '__vedovud_snoozed',
      '',
      null,
      'AAMkAGI2',
      'Sent/2026',
    ].map(isAccountAgnosticFolderId),
    [true, true, true, true, true, true, true, false, false],
  ],
  'an account whose folders have not arrived': [
    [account, { folders: { primary: [], more: [] } }, {}, null].map(hasLoadedFolderTree),
    [true, false, false, false],
  ],
  'archived Gmail': [
    [['Label_7', 'IMPORTANT'], [], new Set(['Label_7', 'INBOX']), ['SENT'], ['TRASH'], null].map(
      isGmailArchivedFolderSet,
    ),
    [true, true, false, false, false, false],
  ],

  'all folders, each in front of its children': [
    idsOf(flattenAccountFolders(tree)),
    'INBOX Trash deep both both far near A2',
  ],
  'a nested folder is found by id, never by key': [
    [
      findFolderByKey(account, 'trash')?.id,
      findFolderById(account, 'Trash')?.id,
      findFolderById(account, ''),
    ],
    ['A2', 'Trash', null],
  ],
  'a new folder goes under its parent, in the first list that has it': [
    [added('both'), added('near'), added('Trash')],
    [
      'INBOX Trash deep both new both far near A2',
      'INBOX Trash deep both both far near new A2',
      'INBOX Trash deep new both both far near A2',
    ],
  ],
  'a new folder at the top': [
    [added(null), added(null, 'more')],
    ['INBOX Trash deep both new both far near A2', 'INBOX Trash deep both both far near A2 new'],
  ],
  'an unknown parent, and the tree as it was': [
    [added('gone'), idsOf(flattenAccountFolders(tree))],
    [null, 'INBOX Trash deep both both far near A2'],
  ],
}
