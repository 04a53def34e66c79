import { beforeEach, expect, test } from 'vitest'
import { type OpenedStore, openStore, queuedChange } from '#tests/support/open-mail-store.ts'
import { _putEmail } from '../messages/row-write.ts'
import { _invalidateBaseCounts, inCountedTransaction } from './folder-counters.ts'

let opened: OpenedStore

beforeEach(() => {
  opened = openStore()
})

const dateOf = (day: number) => new Date(Date.UTC(2026, 0, day)).toISOString()

const put = (id: string, email: object, folders: readonly string[] = ['INBOX'], accountId = 'a') =>
  inCountedTransaction(opened.store, () =>
    _putEmail(opened.store, { id, accountId, threadId: 't1', date: dateOf(2), ...email }, folders),
  )

const wait = (...change: Parameters<typeof queuedChange>) =>
  opened.insert('op_queue', queuedChange(...change))

const unread = (folder = 'INBOX', account = 'a') => opened.mail.countUnreadInFolder(account, folder)

test('after thousands of writes, some of them undone, all badges are right', () => {
  const ids = Array.from({ length: 60 }, (_, n) => `m${n}`)
  const accounts = ['a', 'b']
  const folders = ['INBOX', 'Work', 'Old']
  const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(Math.random() * items.length)] as Item
  const chance = () => Math.random() < 0.5
  const eachFolder = <Result>(work: (account: string, folder: string) => Result) =>
    accounts.flatMap(account => folders.map(folder => work(account, folder)))
  opened.insert('folder_cursors', {
    account_id: 'a',
    folder_id: 'Work',
    synced_oldest_date_ts: Date.parse(dateOf(10)),
  })
  const badges = () =>
    eachFolder((account, folder) => [
      unread(folder, account),
      opened.mail.countDraftsInFolder(account, folder),
    ])
  badges()
  for (let write = 0; write < 10_000; write++) {
    const email = {
      unread: chance(),
      unreadUntrusted: chance(),
      isDraft: chance(),
      date: dateOf(1 + Math.floor(Math.random() * 20)),
    }
    const places = folders.filter(chance)
    if (write % 10) put(pick(ids), email, places, pick(accounts))
    else {
      const failing = () => {
        _putEmail(opened.store, { id: pick(ids), accountId: 'a', ...email }, places)
        throw new Error('undone')
      }
      expect(() => inCountedTransaction(opened.store, failing)).toThrow('undone')
    }
  }
  const remembered = badges()
  expect(
    eachFolder((account, folder) => opened.mail.calibrateFolderCounters(account, folder).drifted),
  ).not.toContain(true)
  _invalidateBaseCounts(opened.store)
  expect(badges()).toEqual(remembered)
})

test('a badge follows its floor down and up, also over mail that was written in between', () => {
  const unreadDownTo = (day: number) => {
    opened.store.run('UPDATE folder_cursors SET synced_oldest_date_ts = ?', Date.parse(dateOf(day)))
    return unread()
  }
  opened.insert('folder_cursors', { account_id: 'a', folder_id: 'INBOX' })
  for (const day of [1, 3, 5, 7]) put(`m${day}`, { unread: true, date: dateOf(day) })
  expect(unreadDownTo(5)).toBe(2)
  for (const day of [4, 6]) put(`m${day}`, { unread: true, date: dateOf(day) })
  put('read', { unread: false, date: dateOf(4) })
  expect([3, 1, 7].map(unreadDownTo)).toEqual([5, 6, 1])
})

test('a wrong badge is corrected and logged', () => {
  put('m1', { unread: true })
  expect(unread()).toBe(1)
  opened.store.connection.exec('UPDATE emails SET unread = 0')
  expect(unread()).toBe(1)
  expect(opened.mail.calibrateFolderCounters('a', 'INBOX')).toEqual({ drifted: true })
  expect(opened.logLines.at(-1)).toBe(
    '[OfflineCache] folder counter drift kind:unread account_id:ca978112ca1b folder_id:INBOX cached:1 actual:0',
  )
  expect([unread(), opened.mail.calibrateFolderCounters('a', 'INBOX')]).toEqual([0, { drifted: false }])
})

test.each(['unread', 'flagged'])(
  'counts %s mail down to the floor of the folder or of its own list',
  view => {
    const count = () => (view === 'unread' ? unread() : opened.mail.countFlaggedInFolder('a', 'INBOX'))
    for (const day of [1, 2, 3]) put(`m${day}`, { unread: true, isStarred: true, date: dateOf(day) })
    const reach = (table: string, day: number) =>
      opened.insert(table, {
        account_id: 'a',
        folder_id: 'INBOX',
        synced_oldest_date_ts: Date.parse(dateOf(day)),
      })
    expect(count()).toBe(3)
    reach('folder_cursors', 3)
    expect(count()).toBe(1)
    reach(`${view}_folder_cursors`, 2)
    expect(count()).toBe(2)
  },
)

test('badges apply the waiting changes, as lists do', () => {
  const badges = () => [
    unread(),
    opened.mail.countDraftsInFolder('a', 'INBOX'),
    opened.mail.countFlaggedInFolder('a', 'INBOX'),
  ]
  put('m1', { unread: true, isDraft: true, isStarred: true })
  put('m2', { unread: true, isDraft: true, isStarred: true, threadId: 't2' })
  put('m3', { date: dateOf(5), threadId: 't3' })
  expect(badges()).toEqual([2, 2, 2])
  wait('star', { isStarred: true }, { email_id: 'm3' })
  wait('mark-read', { isRead: false }, { email_id: 'm3' })
  expect(badges()).toEqual([3, 2, 3])
  wait('thread-archive', {}, { thread_id: 't1', source_folder: 'INBOX' })
  expect(badges()).toEqual([2, 1, 2])
  opened.store.connection.exec(`UPDATE emails SET draft_state = 'sending' WHERE id IN ('m1', 'm2')`)
  expect(badges()).toEqual([2, 0, 1])
})

test('while a folder is being marked as read, only later mail and messages that the user has marked unread count', () => {
  put('m1', { unread: true })
  put('m2', { unread: false })
  put('m3', { unread: true, date: dateOf(5) })
  wait('mark-folder-read', { folderId: 'INBOX', watermarkDateTs: Date.parse(dateOf(2)) })
  expect(unread()).toBe(1)
  wait('mark-read', { isRead: false }, { email_id: 'm2' })
  expect(unread()).toBe(2)
  wait('mark-read', { isRead: true }, { email_id: 'm3' })
  expect(unread()).toBe(1)
})
