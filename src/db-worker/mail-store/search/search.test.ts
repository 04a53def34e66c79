/*
 * Searches a store whose results also reflect the changes waiting in the operation queue. Six
 * messages are saved anew before each test, one for each day from 1 to 6 January, and the tests
 * compare the ids found, newest first. Later tests add messages, queue changes or damage the
 * database to see how the results follow.
 */
import { beforeEach, expect, test } from 'vitest'
import { change, type OpenedQueue, openOpQueue } from '#tests/support/queue/open-op-queue.ts'
import type { SearchOptions } from './search.ts'

let opened: OpenedQueue

beforeEach(() => {
  opened = openOpQueue()
  opened.mail.setOpQueueOverlay(opened.queue)
  opened.mail.setAccount({ id: 'a', email: 'ada@post.example', platform: 'gmail' })
  put('chinese', 1, { subject: '关于灯塔的油' })
  put('html', 2, {
    htmlBody: '<style>lamp</style><p>Light&amp;<b>house</b> keeper</p>',
    from: 'Ada <ADA@post.example>',
  })
  put('sent', 3, {
    to: ['Eve <eve@post.example>'],
    bcc: ['carl@post.example'],
    from: 'ada@post.example',
    hasAttachments: true,
  })
  put('eve', 4, {
    from: '"Eve" <eve@post.example>',
    snippet: 'Lighthouse keeper wanted',
    unread: true,
    senderPhotoUrl: 'https://x',
  })
  put('other', 5, { from: 'steve@post.example', snippet: 'lighthouse', senderPhotoUrl: 1e18 }, 'Work')
  // Would match most searches here if it were not being sent.
  put('sending', 6, { from: 'eve@post.example', snippet: 'lighthouse keeper' })
  opened.store.connection.exec(`UPDATE emails SET draft_state = 'sending' WHERE id = 'sending'`)
})

const dateOf = (day: number) => new Date(Date.UTC(2026, 0, day)).toISOString()

const put = (id: string, day: number, more: object, folder = 'INBOX') =>
  opened.mail.setEmail({ id, accountId: 'a', date: dateOf(day), ...more }, [folder])

/**
 * Joins the ids in the order returned, so every expectation checks the sorting as well.
 */
const found = (query: string, options: SearchOptions = {}) =>
  opened.mail
    .searchEmails(query, options)
    .map(({ email }) => email.id)
    .join(' ')

// The body of `html` reads "Light& house keeper", so `light` finds it but `lighthouse` does not.
// `carl` occurs only in Bcc and "lamp" only in a style element, and neither is indexed.
test.each([
  ['灯塔', 'chinese'],
  ['塔灯', ''],
  ['keeper', 'eve html'],
  ['keeper light', 'eve html'],
  ['lighthouse k', ''],
  ['lighthouse kee', 'eve'],
  ['eve@post.example', 'eve sent'],
  ['carl', ''],
  ['  ', ''],
  ['"', ''],
  ['keeper" OR "lamp', ''],
  ['NEAR(keeper', ''],
  ['keeper \0', 'eve html'],
  ['*', ''],
])('%s finds "%s"', (query, expected) => {
  expect(found(query)).toBe(expected)
  // A failed search returns an empty list and logs a line, so an empty result alone would not
  // prove that the query was valid.
  expect(opened.logLines.filter(line => line.includes('failed'))).toEqual([])
})

// Addresses are compared without regard to case. A participant may be the sender or a recipient,
// here even one in Bcc, and `%` is no wildcard.
test.each<[SearchOptions, string]>([
  [{ filters: { fromSender: 'EVE@post.example' } }, 'eve'],
  [{ filters: { participant: 'eve@post.example' } }, 'eve sent'],
  [{ filters: { participant: 'carl@post.example', fromMe: true } }, 'sent'],
  [{ filters: { participant: 'eve@post.example', unread: true } }, 'eve'],
  [{ filters: { participant: 'eve@post.example', hasAttachment: true } }, 'sent'],
  [{ filters: { fromSender: 'eve@post.example', platform: 'imap' } }, ''],
  [{ filters: { fromSender: '"' } }, ''],
  [{ filters: { fromSender: '%' } }, ''],
])('without words it lists the mail of a person: %o', (options, expected) => {
  expect(found('', options)).toBe(expected)
})

test('a search applies its folder, dates and filters', () => {
  const inInbox = { accountId: 'a', folderId: 'INBOX' }
  // A folder without an account does not narrow the search: `other` is in Work and is still found
  // by the third call.
  expect([
    found('lighthouse'),
    found('lighthouse', inInbox),
    found('lighthouse', { folderId: 'INBOX' }),
  ]).toEqual(['other eve', 'eve', 'other eve'])
  // Both date limits include their own moment: `eve` is dated exactly day 4 and passes
  // `beforeDate` here and `sinceMs` below.
  expect(found('keeper', { beforeDate: dateOf(4) })).toBe('eve html')
  expect(found('keeper', { beforeDate: dateOf(3), limit: 1 })).toBe('html')
  expect(found('keeper', { filters: { fromMe: true } })).toBe('html')
  for (const scope of [{}, inInbox]) {
    expect(found('keeper', { ...scope, filters: { sinceMs: Date.parse(dateOf(4)) } })).toBe('eve')
  }
  // A message in no folder stays findable as long as the search names none.
  opened.mail.setEmailFolders('html', 'a', [])
  expect(found('keeper', { filters: { sinceMs: Date.parse(dateOf(2)) } })).toBe('eve html')
  // The queued archive already takes `eve` out of the inbox search. A search everywhere still
  // finds it, with the queued star applied and the stored folders unchanged.
  opened.queue.enqueue(change('archive', {}, { emailId: 'eve', sourceFolder: 'INBOX' }))
  opened.queue.enqueue(change('star', { isStarred: true }, { emailId: 'eve' }))
  expect([found('lighthouse', inInbox), found('lighthouse', { accountId: 'b' })]).toEqual(['', ''])
  expect(opened.mail.searchEmails('lighthouse')[1]).toMatchObject({
    email: { isStarred: true, folders: ['INBOX'] },
  })
  opened.store.connection.exec('UPDATE accounts SET suspended = 1')
  expect(found('keeper', { filters: { fromMe: true } })).toBe('')
})

test('does not find mail that is being deleted for good, but mail on its way to the trash', () => {
  opened.queue.enqueue(
    change('delete-permanent', { folderWellKnownName: 'trash' }, { emailId: 'eve', sourceFolder: 'TRASH' }),
  )
  opened.queue.enqueue(
    change('delete-soft', { folderWellKnownName: 'inbox' }, { emailId: 'html', sourceFolder: 'INBOX' }),
  )
  expect([found('keeper'), found('keeper', { accountId: 'a' })]).toEqual(['html', 'html'])
  expect(found('', { filters: { fromSender: 'eve@post.example' } })).toBe('')
  // A failed deletion no longer hides its message, so `eve` comes back.
  opened.store.connection.exec(`UPDATE op_queue SET status = 'failed'`)
  expect(found('keeper')).toBe('eve html')
})

// The date comes first and the rank only decides between equal dates. This must also hold with
// `skipRanks`, and a limit must not cut off the better of two equal dates.
test('for equal dates the better match comes first, also when only one is shown', () => {
  put('text', 7, { textBody: 'a harbour' })
  put('subject', 7, { subject: 'harbour' })
  put('newer', 8, { textBody: 'harbour and pier' })
  for (const skipRanks of [false, true]) {
    expect(found('harbour', { skipRanks })).toBe('newer subject text')
    expect(found('harbour', { skipRanks, limit: 2 })).toBe('newer subject')
    expect(found('harbour', { skipRanks, limit: 1, beforeDate: dateOf(7) })).toBe('subject')
  }
  // By rank alone, where the lowest is the best, the newest message falls to the end.
  const bestFirst = opened.mail.searchEmails('harbour').toSorted((a, b) => a.rank - b.rank)
  expect(bestFirst.map(({ email }) => email.id)).toEqual(['subject', 'text', 'newer'])
})

test('lists the last days, and a limited selection for the assistant', () => {
  const { mail } = opened
  const recent = (options: object) =>
    mail
      .listRecentEmails({ sinceMs: Date.parse(dateOf(3)), ...options })
      .map(({ email, rank }) => `${email.id}${rank}`)
  // A limit of 0 still gives one message, and a start that is not a number gives none.
  expect([
    recent({}),
    recent({ limit: 0 }),
    recent({ accountId: 'b' }),
    recent({ sinceMs: Number.NaN }),
  ]).toEqual([['other0', 'eve0', 'sent0'], ['other0'], [], []])
  const corpus = mail.listCorpusForSweep(2, { filters: { sinceMs: 0 } })
  expect(corpus).toMatchObject([
    { id: 'other', senderPhotoUrl: null },
    { id: 'eve', unread: true, senderPhotoUrl: 'https://x' },
  ])
  expect(Object.keys(corpus[0] ?? {})).toHaveLength(12)
  expect(mail.listCorpusForSweep(9, { accountId: 'a', folderId: 'Work' })).toHaveLength(1)
  // Without the index a search logs the failure and finds nothing.
  opened.store.connection.exec('DROP TABLE email_fts')
  expect(found('keeper')).toBe('')
  expect(opened.logLines.at(-1)).toContain('[OfflineCache] FTS search failed reason:')
  mail.close()
  // An empty query without filters is answered without the database, so it works even after
  // closing, while a search for words throws.
  expect(found('')).toBe('')
  expect(() => found('keeper')).toThrow('No database is open')
})
