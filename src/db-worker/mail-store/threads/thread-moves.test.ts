/*
 * Exercises how messages and conversations leave folders, follow a move on the server and come
 * back, by calling the store and then reading folders, unread counts and sort times from it. The
 * store is opened anew before each test and filled with `put`. Unless a test overrides it,
 * messages share the conversation `t`, so one call can reach several of them, and the expected
 * values also show which ones it must leave alone.
 */
import { beforeEach, expect, test } from 'vitest'
import { queuedChange } from '#tests/support/open-mail-store.ts'
import { type OpenedQueue, openOpQueue } from '#tests/support/queue/open-op-queue.ts'
import type { ProviderMoves } from './thread-moves.ts'

const DATE = '2026-01-01T00:00:00.000Z'

let opened: OpenedQueue

beforeEach(() => {
  opened = openOpQueue()
})

/**
 * `more` is spread last, so a test can replace the conversation, the date or the unread state.
 */
const put = (id: string, accountId: string, folders: readonly string[], more: object = {}) =>
  opened.mail.setEmail({ id, accountId, threadId: 't', date: DATE, unread: true, ...more }, folders)

/**
 * Takes the ids from the whole table, whichever account holds them. A deleted message therefore
 * has no line, while one without folders in this account keeps a line with nothing after the
 * colon.
 */
const placesOf = (accountId: string) => {
  const ids = opened.values('SELECT id FROM emails ORDER BY id').map(String)
  const folders = opened.mail.getFoldersForEmails(accountId, ids)
  return ids.map(id => `${id}: ${(folders.get(id) ?? []).join(' ')}`)
}

/**
 * Only ids that begin like this are followed as messages on the server. `local` lacks it, so it
 * stays in INBOX even where the moves name a new id for it.
 */
const SERVER_ID = 'imap:v2:'

/**
 * Each row holds a name, the account, the source, the server's answer and the expected places. An
 * answer's keys choose the messages instead of the source: in the first IMAP row 3 lies in Work,
 * yet is deleted because its new id is null, while 2 stays because `didMove` is false. In the last
 * row 3 survives its null id, since it is also the new id of 1.
 */
const MOVES: readonly (readonly [string, string, string | null, ProviderMoves | null, readonly string[]])[] =
  [
    [
      'Gmail, whose archive also holds what lies under a label alone',
      'gmail-a',
      'INBOX',
      null,
      ['1: Done __vedovud_archive', '2: Done __vedovud_archive', '3: Work', 'local: Done __vedovud_archive'],
    ],
    ['Outlook without a source', 'outlook-a', null, null, ['1: Done', '2: Done', '3: Done', 'local: Done']],
    [
      'IMAP',
      'imap-a@post.example',
      'INBOX',
      {
        [`${SERVER_ID}1`]: { id: `${SERVER_ID}9`, folderId: 'Done', didMove: true },
        [`${SERVER_ID}2`]: { didMove: false },
        [`${SERVER_ID}3`]: { id: null },
        local: { id: `${SERVER_ID}8`, folderId: 'Done' },
      },
      ['2: INBOX Label', '9: Done', 'local: INBOX'],
    ],
    [
      'two IMAP copies that became one',
      'imap-a@post.example',
      'INBOX',
      {
        [`${SERVER_ID}1`]: { id: `${SERVER_ID}9`, folderId: 'Done' },
        [`${SERVER_ID}2`]: { id: `${SERVER_ID}9`, folderId: 'Done' },
      },
      ['3: Work', '9: Done', 'local: INBOX'],
    ],
    [
      'an IMAP message that is the moved copy itself',
      'imap-a@post.example',
      'INBOX',
      { [`${SERVER_ID}1`]: { id: `${SERVER_ID}3`, folderId: 'Work' }, [`${SERVER_ID}3`]: { id: null } },
      ['2: INBOX Label', '3: Work', 'local: INBOX'],
    ],
  ]

test.each(MOVES)(
  'a conversation that was moved is where the server has put it: %s',
  (_, account, source, moves, expected) => {
    const prefix = account.startsWith('imap-') ? SERVER_ID : ''
    put(`${prefix}1`, account, ['INBOX'])
    put(`${prefix}2`, account, ['INBOX', 'Label'])
    put(`${prefix}3`, account, ['Work'])
    put('local', account, ['INBOX'])
    expect(opened.mail.countUnreadInFolder(account, 'INBOX')).toBe(3)
    expect(opened.mail.countUnreadInFolder(account, 'Done')).toBe(0)
    opened.mail.relocateThreadToFolder('t', account, 'Done', source, moves)
    expect(placesOf(account).map(line => line.replace(prefix, ''))).toEqual(expected)
    // A move changes the unread count of the folder that is left and of the one that is entered,
    // so both are checked.
    for (const folder of ['INBOX', 'Done']) {
      expect(opened.mail.calibrateFolderCounters(account, folder).drifted).toBe(false)
    }
  },
)

test('a Gmail conversation that returns to the inbox keeps its labels', () => {
  put('m1', 'gmail-a', ['Label_1', '__vedovud_archive'])
  opened.mail.relocateThreadToFolder('t', 'gmail-a', 'INBOX', '__vedovud_archive')
  expect(placesOf('gmail-a')).toEqual(['m1: INBOX Label_1'])
})

test('nothing leaves the folder to which an undo returns it', () => {
  put('m1', 'a', ['INBOX', 'Work'])
  put('m2', 'a', ['INBOX'])
  // The waiting undo pins only m1 to INBOX. Removing the conversation thus counts 1, for m2, and
  // the later move adds Done to m1 without taking INBOX away.
  opened.insert('op_queue', queuedChange('move', { restoreFolderId: 'INBOX' }, { email_id: 'm1' }))
  expect(opened.mail.removeEmailFromFolder('m1', 'a', 'INBOX')).toBe(false)
  expect(opened.mail.removeEmailFromFolderReturning('m1', 'a', 'INBOX')).toBeNull()
  expect(opened.mail.removeThreadFromFolder('t', 'a', 'INBOX')).toBe(1)
  opened.mail.relocateThreadToFolder('t', 'a', 'Done')
  expect(placesOf('a')).toEqual(['m1: Done INBOX', 'm2: Done'])
})

test('undoing a removal puts the message back at its place, also when a page was faster', () => {
  const { mail } = opened
  put('m1', 'a', ['INBOX'])
  expect(mail.countUnreadInFolder('a', 'INBOX')).toBe(1)
  const place = { emailId: 'm1', accountId: 'a', folderId: 'INBOX', dateTs: Date.parse(DATE) }
  expect(mail.removeEmailFromFolderReturning('m1', 'a', 'INBOX')).toEqual(place)
  expect([mail.removeEmailFromFolder('m1', 'a', 'INBOX'), mail.countUnreadInFolder('a', 'INBOX')]).toEqual([
    false,
    0,
  ])
  // Plays the page that was faster: the row already exists with time 7 when the undo arrives. The
  // original time must win, and the message must count once, not twice.
  mail.restoreEmailFolderRow({ ...place, dateTs: 7 })
  mail.restoreEmailFolderRow(place)
  expect([
    mail.getEmailsForFolder('a', 'INBOX').emails[0]?.listSortTs,
    mail.countUnreadInFolder('a', 'INBOX'),
  ]).toEqual([place.dateTs, 1])
  mail.deleteEmail('m1')
  mail.restoreEmailFolderRow(place)
  expect(placesOf('a')).toEqual([])
})

test('a conversation returns with the messages that still belong there', () => {
  put('gmail', 'a', ['Label'], { platform: 'gmail' })
  put('discarded', 'a', ['Label', 'TRASH'], { platform: 'gmail' })
  put('answer', 'a', ['SENT'], { platform: 'gmail' })
  put('draft', 'a', ['DRAFT'], { platform: 'gmail', isDraft: true })
  put('archived', 'a', ['Label', '__vedovud_archive'], { platform: 'gmail' })
  put('filed', 'a', ['Work'], { platform: 'outlook' })
  put('loose', 'a', [], { platform: 'outlook', date: 'some day' })
  put('twin', 'b', ['AAMk1'], { platform: 'outlook' })
  // The date of `loose` cannot be parsed, so its place gets this time instead.
  opened.clock.now = 5_000
  // The three are `gmail`, whose label may stand beside the folder, `loose`, which is in no
  // folder, and `twin`, which account b holds in the same Outlook folder. `filed` stays, because
  // outside Gmail any other folder keeps a message away.
  expect(opened.mail.restoreThreadToFolder('t', 'a', 'AAMk1', null)).toBe(3)
  const times = () =>
    opened.values(
      `SELECT email_id || ' ' || date_ts FROM email_folders WHERE account_id = 'a' AND folder_id = 'AAMk1' ORDER BY 1`,
    )
  const dateTs = Date.parse(DATE)
  expect(times()).toEqual([`gmail ${dateTs}`, 'loose 5000', `twin ${dateTs}`])
  // Nothing was missing, hence 0, but the given time still replaces the old ones.
  expect(opened.mail.restoreThreadToFolder('t', 'a', 'AAMk1', 9)).toBe(0)
  expect(times()).toEqual(['gmail 9', 'loose 9', 'twin 9'])
  expect(opened.mail.restoreThreadToFolder('t', 'c', 'inbox', null)).toBe(0)
})

test('a Gmail conversation also returns if it was snoozed in the archive, or is a reminder to oneself', () => {
  const inboxAfterReturn = () => {
    opened.mail.restoreThreadToFolder('t', 'a', 'INBOX', null)
    return opened.mail.getEmailsForFolder('a', 'INBOX').emails.map(({ id }) => id)
  }
  // DRAFT is in all three lists of labels that keep a message away, so no fallback returns it.
  put('draft', 'a', ['DRAFT'], { platform: 'gmail', isDraft: true })
  expect(inboxAfterReturn()).toEqual([])
  put('reminder', 'a', ['SENT'], { platform: 'gmail' })
  expect(inboxAfterReturn()).toEqual(['reminder'])
  opened.mail.removeThreadFromFolder('t', 'a', 'INBOX')
  // The second list already lets archived mail through, so the search ends before the third, which
  // would also admit `reminder`.
  put('archived', 'a', ['__vedovud_archive'], { platform: 'gmail' })
  expect(inboxAfterReturn()).toEqual(['archived'])
})

test.each([
  ['outlook', 'AAMk1', 1],
  ['outlook', 'INBOX', 0],
  ['outlook', 'group-1', 0],
  ['gmail', 'AAMk1', 0],
])("another account's %s message in %s returns to this one: %i", (platform, folderId, restored) => {
  put('twin', 'b', [folderId], { platform })
  expect(opened.mail.restoreThreadToFolder('t', 'a', folderId, null)).toBe(restored)
})

test('a message without a conversation counts as one', () => {
  put('m1', 'a', ['INBOX'])
  put('m2', 'a', ['INBOX'])
  put('m3', 'a', ['INBOX'], { threadId: null })
  expect(opened.mail.getFolderThreadKeys('a', 'INBOX')).toEqual(new Set(['t', 'm3']))
  put('m4', 'a', ['Work'], { threadId: 'u' })
  // m1 is no key, because it belongs to `t`, and `u` has mail only in Work.
  expect(opened.mail.getFolderThreadKeys('a', 'INBOX', ['t', 'u', 'm1', 'm3'])).toEqual(new Set(['t', 'm3']))
})
