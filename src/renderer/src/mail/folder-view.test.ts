/*
 * Checks how the folders of an account become the sidebar: labels with slashes are nested, folders
 * are split into a top and a "more" part, and each gets a text and an icon. The translator wraps
 * its key in angle brackets, so a result shows whether a text was translated or is the folder's
 * own name. Trees are compared as short outlines, in which children stand in brackets behind their
 * parent.
 */
import { expect, test } from 'vitest'
import { applySavedOrder } from '#renderer/core/saved-order.ts'
import type { Account, Folder } from '#shared/types/account.ts'
import { exampleFolder as folder } from '#tests/support/page/example-folders.ts'
import {
  aggregateMarkAllReadTarget,
  displayFolderLabel,
  folderIconName,
  labelForFolderId,
  makeScheduledFolder,
  makeSnoozedFolder,
  nestSlashNamedLabels,
  splitSidebarFolders,
  withNestedGmailLabels,
} from './folder-view.ts'

const label = (name: string) => folder(`Label_${name}`, { name })
const outline = (folders: readonly Folder[]): string =>
  folders.map(({ name, children }) => (children?.length ? `${name}(${outline(children)})` : name)).join(' ')
const t = (key: string) => `<${key}>`

// A child may come before its parent in the list. Without a label "a/b", "a/b/c" hangs under "a"
// as "b/c". Names with an empty part stay flat, and of two labels "a" the first gets the child.
test.each([
  ['Work/2024/Q1 Home Work Work/2024', 'Home Work(2024(Q1))'],
  ['a a/b/c', 'a(b/c)'],
  ['a a/ /x', 'a a/ /x'],
  ['a a a/b', 'a(b) a'],
])('the labels %s nest as %s', (names, nested) => {
  expect(outline(nestSlashNamedLabels(names.split(' ').map(label)))).toBe(nested)
})

test('only the flat labels that a Gmail user made are nested, once for each tree', () => {
  const primary = [label('a'), label('a/b')]
  const gmail = { platform: 'Google', folders: { primary } } as Partial<Account> as Account
  const { folders } = withNestedGmailLabels(gmail)
  expect(folders?.primary?.[0]?.children).toMatchObject([{ id: 'Label_a/b', name: 'b', parentId: 'Label_a' }])
  // The copy of the account shares its `folders` object, and the same tree comes back. An
  // unchanged account thus causes no new objects.
  expect(withNestedGmailLabels({ ...gmail }).folders).toBe(folders)
  // The input keeps its flat list, since nesting builds new folders.
  expect(outline(primary)).toBe('a a/b')

  // Another platform, a parent that is no user label, and a list that already has children. Each
  // returns the very same account object.
  for (const unchanged of [
    { ...gmail, platform: 'outlook' },
    { ...gmail, folders: { primary: [folder('a', { type: 'system' }), label('a/b')] } },
    { ...gmail, folders: { primary: [...primary, folder('c', { children: [folder('d')] })] } },
  ])
    expect(withNestedGmailLabels(unchanged)).toBe(unchanged)
})

// Expanding moves Bills and Trips to the top part. A saved order comes first within each part,
// ignores unknown and repeated ids, and never moves a folder to the other part: Old leads "more"
// but stays there.
test.each([
  [false, [], 'INBOX TRASH SPAM', 'Bills Trips Old'],
  [true, [], 'INBOX TRASH SPAM Bills Trips', 'Old'],
  [true, ['Trips', 'gone', 'SPAM', 'Trips'], 'Trips SPAM INBOX TRASH Bills', 'Old'],
  [false, ['Old', 'TRASH'], 'TRASH INBOX SPAM', 'Old Bills Trips'],
])('the sidebar, expanded: %s, saved order: %j', (isExpanded, order, top, more) => {
  const primary = ['Bills', 'SPAM', 'INBOX', 'Trips', 'TRASH'].map(id => folder(id))
  const split = splitSidebarFolders({ folders: { primary, more: [folder('Old')] } }, isExpanded, order)
  expect([outline(split.top), outline(split.more)]).toEqual([top, more])
  // Without a saved order the same array is returned, not a copy.
  expect(applySavedOrder(primary, undefined, ({ id }) => id)).toBe(primary)
})

// The id "constructor" is also a property that plain objects inherit, so a lookup must not take it
// for a known folder. Its empty name falls back to the id.
test.each([
  [makeScheduledFolder(2), '<mail.folders.scheduled>', 'clock'],
  [makeSnoozedFolder(2), '<mail.folders.snoozed>', 'alarmSnooze'],
  [folder('AAMk1', { wellKnownName: 'DeletedItems' }), '<mail.folders.trash>', 'trash'],
  [folder('CATEGORY_SOCIAL', { name: 'Social' }), 'Social', 'users'],
  [folder('constructor', { name: '' }), 'constructor', 'folder'],
])('label and icon of $id', (shown, text, icon) => {
  expect([displayFolderLabel(shown, t), folderIconName(shown)]).toEqual([text, icon])
  // The folder is placed one level down, so the search has to go through children. An id that is
  // not listed gives null.
  const account = { folders: { more: [folder('parent', { children: [shown] })] } }
  expect([labelForFolderId(account, shown.id, t), labelForFolderId(account, 'other', t)]).toEqual([
    text,
    null,
  ])
})

test('two spam folders of one IMAP account keep their own names', () => {
  const junk = folder('Junk', { wellKnownName: 'junkemail' })
  const labelsOf = (...more: readonly Folder[]) =>
    [junk, ...more].map(({ id }) => labelForFolderId({ folders: { primary: [junk], more } }, id, t))
  // Both would read as the translated spam name and could not be told apart. With only one such
  // folder the translation is used.
  expect(labelsOf(folder('Spam'))).toEqual(['Junk', 'Spam'])
  expect(labelsOf(folder('Bills'))).toEqual(['<mail.folders.spam>', 'Bills'])
})

test('mark all read in all accounts is offered only for folders that allow it and that an account has', () => {
  // The second account has no folders and is not counted, hence 1. Sent exists but does not allow
  // the action, and no account has a spam folder.
  const accounts = [{ folders: { primary: [folder('INBOX'), folder('SENT')] } }, {}]
  const targets = (['inbox', 'sent', 'spam'] as const).map(key => aggregateMarkAllReadTarget(accounts, key))
  expect(targets).toEqual([{ kind: 'aggregate', folderKey: 'inbox', accountCount: 1 }, null, null])
})
