/*
 * Checks how folders and counts become the flat list of sidebar rows. flattenFolders turns one
 * account's tree into rows with a depth, insertVirtualEntries adds Scheduled and Snoozed to them,
 * and buildAggregateEntries adds up the accounts. They share the sources object, which brings the
 * counts, the saved order, the open folders and a translator that returns its key.
 */
import { expect, test } from 'vitest'
import { maskedFolderKey } from '#shared/mail/folder-ids.ts'
import { exampleAccount, exampleFolder as folder } from '#tests/support/page/example-folders.ts'
import {
  buildAggregateEntries,
  type EntrySources,
  flattenFolders,
  insertVirtualEntries,
  type SidebarCounts,
} from './sidebar-entries.ts'

const inbox = folder('inbox', { unreadCount: 12, totalCount: 40 })
const drafts = folder('drafts', { unreadCount: 1, totalCount: 3 })
const spam = folder('spam', { unreadCount: 12 })
const full = exampleAccount('outlook', [inbox, drafts, spam])
const bare = exampleAccount('imap', [])

/**
 * The saved order names a folder that does not exist, “gone”, and leaves one out, so both cases
 * are covered whenever “parent” is open.
 */
const sources = (counts: Partial<SidebarCounts> = {}, expanded: readonly string[] = []): EntrySources => ({
  counts: { inboxUnreadByAccount: new Map(), draftsCountByAccount: new Map(), ...counts },
  savedOrder: { [full.id]: { parent: ['gone', 'c', 'a'] } },
  isFolderExpanded: (_accountId, folderId) => expanded.includes(folderId),
  t: key => key,
})
const own = (count: number) => new Map([[full.id, count]])
const masked = (folderId: string, count: number) => new Map([[maskedFolderKey(full.id, folderId), count]])

test('the rows of all accounts add up the newest counts, and Drafts is never unread', () => {
  const counts = {
    inboxUnreadByAccount: new Map([[bare.id, 5]]),
    draftsCountByAccount: new Map([[bare.id, 2]]),
    maskedFolderUnread: masked('spam', 1),
  }
  // The inbox adds 12 from the folder to 5 from the cache, and Drafts adds 3 to 2. Spam shows the
  // masked 1 in place of its 12. The second account has no folders, yet its cached counts are
  // included.
  const entries = buildAggregateEntries([full, bare], sources(counts))
  expect(entries.filter(({ unread, total }) => unread + total > 0)).toMatchObject([
    { folderId: 'aggregate:inbox', unread: 17, total: 40 },
    { folderId: 'aggregate:drafts', unread: 0, total: 5 },
    { folderId: 'aggregate:spam', unread: 1 },
  ])
  expect(buildAggregateEntries([], sources(counts))).toEqual([])
})

test.each([
  ['its own count', {}, 12],
  ['the count of the cache before its own', { inboxUnreadByAccount: own(7) }, 7],
  ['a masked zero before both', { inboxUnreadByAccount: own(7), maskedFolderUnread: masked('inbox', 0) }, 0],
])('an inbox shows %s', (_name, counts, unread) => {
  // A masked count of 0 is a real value. A check for truthiness would fall back to 7.
  expect(flattenFolders(full.id, [inbox], sources(counts))[0]?.unread).toBe(unread)
})

test('a second folder that is called Drafts shows its own count, not that of the drafts', () => {
  const siblings = [folder('Entwürfe', { wellKnownName: 'drafts' }), folder('Drafts', { unreadCount: 1 })]
  const given = { ...sources({ draftsCountByAccount: own(7) }), siblings }
  expect(flattenFolders(full.id, siblings, given).map(({ unread }) => unread)).toEqual([7, 1])
})

test('a closed folder shows that there is unread mail below it; an open one lists its children in the saved order', () => {
  const unreadBelow = folder('a', { children: [folder('deep', { unreadCount: 2 })] })
  // Plain objects inherit a property called “constructor”. Looking up this id in the saved order
  // must not take that property for a list.
  const unordered = folder('constructor', { children: [folder('x')] })
  const tree = [folder('parent', { children: [unreadBelow, unordered, folder('c')] })]
  const flatten = (given: EntrySources) =>
    flattenFolders(full.id, tree, given).map(entry => [entry.folderId, entry.depth, entry.hiddenUnread])

  expect(flatten(sources())).toEqual([['parent', 0, true]])
  expect(flatten(sources({ maskedFolderUnread: masked('deep', 0) }))).toEqual([['parent', 0, false]])
  // “gone” is skipped, c and a follow the saved order, and the folder that it does not name comes
  // last. The mark for unread mail moves down to a, which is still closed.
  expect(flatten(sources({}, ['parent', 'constructor']))).toEqual([
    ['parent', 0, false],
    ['c', 1, false],
    ['a', 1, true],
    ['constructor', 1, false],
    ['x', 2, false],
  ])
})

test.each([
  ['after Drafts', [drafts, spam], true, 'drafts scheduled snoozed spam'],
  [
    'after its subfolders',
    [{ ...drafts, children: [folder('old')] }, spam],
    true,
    'drafts old scheduled snoozed spam',
  ],
  ['last without Drafts', [inbox, spam], true, 'inbox spam scheduled snoozed'],
  ['without Scheduled while that is off', [drafts, spam], false, 'drafts snoozed spam'],
])('Scheduled and Snoozed stand %s', (_name, folders, scheduleSendEnabled, order) => {
  const counts = { scheduleSendEnabled, scheduledCountByAccount: own(2), snoozedCountByAccount: own(1) }
  const given = sources(counts, ['drafts'])
  // Drafts is open here, so its subfolder is a row of its own in the flat list, and the virtual
  // rows must go below it.
  const entries = insertVirtualEntries(flattenFolders(full.id, folders, given), [full], given)
  expect(entries.map(({ label }) => label.replace('mail.folders.', '')).join(' ')).toBe(order)
})
