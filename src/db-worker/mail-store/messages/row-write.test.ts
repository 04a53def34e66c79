/*
 * Checks what `_putEmail` leaves in the database and which repeated messages `_canSkipEmailWrite`
 * lets a caller leave out. Each test gets a fresh store whose clock stands at `NOW`, writes
 * through `put`, and reads back the message row, the search index or the folder rows. Several
 * tests write a message first and a changed copy second, since the rules concern what a later
 * record may take away.
 */
import { beforeEach, expect, test } from 'vitest'
import { type OpenedStore, openStore, queuedChange } from '#tests/support/open-mail-store.ts'
import { rowToEmail } from '../core/email-record.ts'
import { inCountedTransaction } from '../folders/folder-counters.ts'
import { listSearchMatch } from '../search/full-text-index.ts'
import { _canSkipEmailWrite, _putEmail, storedEmailRow, type WriteOptions } from './row-write.ts'

const NOW = Date.parse('2026-01-01T12:00:00.000Z')
const DAY_MS = 86_400_000

const MESSAGE = {
  id: 'm1',
  accountId: 'imap-ada@post.example',
  threadId: 't1',
  subject: 'The lighthouse',
  snippet: 'Oil for',
  from: 'Bob <bob@post.example>',
  to: ['Ada <ada@post.example>'],
  date: '2025-12-31T08:00:00.000Z',
  unread: true,
  isStarred: false,
  isDraft: false,
  hasAttachments: true,
  attachments: [{ id: 'file', filename: 'a.pdf', size: 9 }],
  providerCategory: 'news',
  platform: 'imap',
}

let opened: OpenedStore

beforeEach(() => {
  opened = openStore(() => NOW)
})

const put = (email: object, folders: readonly string[] | null = null, options?: WriteOptions) =>
  inCountedTransaction(opened.store, () => _putEmail(opened.store, { ...email }, folders, options))

const stored = (id = 'm1') => {
  const row = storedEmailRow(opened.store, id)
  if (!row) throw new Error(`There is no message ${id}`)
  return row
}

const found = (term: string) =>
  opened.values('SELECT email_id FROM email_fts WHERE email_fts MATCH ?', listSearchMatch(term))

const places = () =>
  opened.values(`SELECT account_id || ' ' || folder_id || ' ' || date_ts FROM email_folders ORDER BY 1`)

test('a message is read back as it was written, with its body, folders and words', () => {
  put({ ...MESSAGE, htmlBody: '<style>hidden</style><p>Oil for the lamp</p>' }, [
    'INBOX',
    '',
    'INBOX',
    'Work',
  ])
  const dateTs = Date.parse(MESSAGE.date)
  expect(rowToEmail(stored())).toMatchObject({ ...MESSAGE, hasFullBody: true, draftState: null })
  expect(places()).toEqual([`${MESSAGE.accountId} INBOX ${dateTs}`, `${MESSAGE.accountId} Work ${dateTs}`])
  // `lamp` occurs in the body alone, and `hidden` inside a style element, whose content must not
  // be searchable.
  expect(['lighthouse', 'lamp', 'ada', 'bob', 'hidden'].map(term => found(term).length)).toEqual([
    1, 1, 1, 1, 0,
  ])
  const starred = { ...MESSAGE, id: 'm2', isStarred: true, date: null }
  put(starred)
  const daysLeft = ['m1', 'm2'].map(id => (Date.parse(`${stored(id).expires_at}`) - NOW) / DAY_MS)
  // Expiry counts from the clock, not from the message's date: that lies 28 hours before `NOW` and
  // would make the first value 89. The starred message stays twice as long.
  expect(daysLeft.map(Math.round)).toEqual([90, 180])
  expect(stored('m2').date).toBe(new Date(NOW).toISOString())
})

test.each(['preserve', 'overwrite'] as const)(
  'a record of headers alone keeps what only the full message has (%s)',
  mode => {
    put({ ...MESSAGE, textBody: 'Oil for the lamp', labels: ['A'] }, ['INBOX'])
    // The search entry refers to the rowid, so the second write must update the row in place.
    const { rowid } = opened.rows('SELECT rowid FROM emails')[0] ?? {}
    put(
      {
        ...MESSAGE,
        subject: 'The keeper',
        snippet: undefined,
        unread: false,
        unreadUntrusted: true,
        hasAttachments: undefined,
        attachments: [{ filename: 'a.pdf', size: 9 }],
        providerCategory: '',
      },
      [''],
      { extrasMode: mode },
    )
    // The second record has no body, so `lamp` is found only if the search entry still covers the
    // stored text.
    expect(found('lamp')).toEqual(['m1'])
    expect([found('keeper'), found('lighthouse')]).toEqual([['m1'], []])
    expect(opened.values('SELECT text_body FROM email_bodies')).toEqual(['Oil for the lamp'])
    expect(opened.values('SELECT rowid FROM emails')).toEqual([rowid])
    expect(places()).toHaveLength(1)
    // With "overwrite" and no `existingRow`, `_putEmail` reads no stored row. `unread`,
    // `hasAttachments` and `providerCategory` survive even so, through the CASE and coalesce of
    // the upsert. The snippet, labels and attachment id have to come from the stored row, so they
    // are expected under "preserve" alone.
    expect(rowToEmail(stored())).toMatchObject({
      hasFullBody: true,
      unread: true,
      hasAttachments: true,
      providerCategory: 'news',
      ...(mode === 'preserve' && { snippet: 'Oil for', labels: ['A'], attachments: MESSAGE.attachments }),
    })
    if (mode === 'overwrite') expect(JSON.parse(stored().extras_json)).not.toHaveProperty('labels')
  },
)

test("a list without them keeps a draft's ids and the message that it answers", () => {
  const ids = { messageId: '<1@post.example>', draftId: 'd1', replyToMessageId: 'm0' }
  const draft = { ...MESSAGE, accountId: 'gmail-ada', platform: 'gmail', isDraft: true }
  put({ ...draft, ...ids })
  put({ ...draft, snippet: 'Oil for the lamp' })
  expect(rowToEmail(stored())).toMatchObject({ ...ids, snippet: 'Oil for the lamp' })
  put({ ...draft, replyToMessageId: null })
  expect(rowToEmail(stored())).toMatchObject({ ...ids, replyToMessageId: null })
  // An overwrite skips `keepMissingIds`, so null clears the Message-ID here; under "preserve" the
  // stored one would be filled in.
  put({ ...draft, ...ids, messageId: null }, null, { extrasMode: 'overwrite' })
  expect(stored().message_id).toBeNull()
})

test('skips a message that the server repeats unchanged, but no other', () => {
  put({ ...MESSAGE, textBody: 'Oil' }, ['INBOX'])
  const canSkip = (news: object = {}, folders: readonly string[] | null = ['INBOX', 'INBOX'], options = {}) =>
    _canSkipEmailWrite(opened.store, { ...MESSAGE, ...news }, folders, options, stored())
  // None of these says anything new. The empty snippet, the untrusted unread flag and the blank
  // attachment id are filled in from the stored row before the comparison, and an undefined
  // `hasAttachments` becomes null, which is not compared.
  const repeated = [
    {},
    { snippet: '' },
    { unread: false, unreadUntrusted: true },
    { attachments: [{ id: '', filename: 'a.pdf', size: 9 }] },
    { unifiedCategory: 'fyi', hasAttachments: undefined, to: undefined },
  ]
  for (const same of repeated) expect([same, canSkip(same)]).toEqual([same, true])
  expect([canSkip({}, null), canSkip({}, [''])]).toEqual([true, true])
  // `textBody` equals the stored text and still prevents a skip, because a record with a body is
  // turned down before anything is compared. `to: []` states that there are no recipients, unlike
  // the undefined `to` above.
  const news = [
    { subject: 'Other' },
    { unread: false },
    { isStarred: true },
    { hasAttachments: false },
    { messageId: '<1@post.example>' },
    { labels: ['A'] },
    { to: [] },
    { date: undefined },
    { textBody: 'Oil' },
    { accountId: 'imap-bob@post.example' },
  ]
  for (const change of news) expect([change, canSkip(change)]).toEqual([change, false])
  expect(canSkip({}, ['INBOX', 'Work'])).toBe(false)
  expect(canSkip({}, ['Work'])).toBe(false)
  expect(canSkip({}, ['INBOX'], { extrasMode: 'overwrite' })).toBe(false)
})

test('an account changes only its own folders of a message, and not one to which an undo returns it', () => {
  put(MESSAGE, ['INBOX'])
  put({ ...MESSAGE, accountId: 'b' }, ['INBOX', 'Work'])
  opened.insert(
    'op_queue',
    queuedChange('move', { restoreFolderId: 'INBOX' }, { account_id: 'b', email_id: 'm1' }),
  )
  put({ ...MESSAGE, accountId: 'b', date: 'some day' }, ['Old'])
  // Account b had INBOX and Work, and its new list names just Old. The waiting move would return
  // the message to INBOX, so that row stays while Work goes. The unreadable date gives 0 in both
  // of b's rows.
  expect(places()).toEqual(['b INBOX 0', 'b Old 0', `${MESSAGE.accountId} INBOX ${Date.parse(MESSAGE.date)}`])
})

test('a malformed value affects only its own field', () => {
  put({ subject: 'No id' })
  expect(opened.logLines.at(-1)).toBe('[OfflineCache] _putEmail SKIP id:? accountId:?')
  put(
    {
      id: 'odd',
      accountId: 'a',
      subject: ['a', 'list'],
      snippet: 7,
      threadId: { id: 1 },
      date: Number.NaN,
      cachedAt: new Date(0),
      unread: 'yes',
      hasAttachments: 'maybe',
      to: 'ada@post.example',
      body: { html: '<p>' },
      providerCategory: 5,
    },
    ['INBOX'],
  )
  // `unread` accepts any truthy value, so `yes` gives 1. `has_attachments` takes booleans alone
  // and becomes null, which in an update would leave a known value as it is. The body is an object
  // and not text, so none counts as stored.
  expect(stored('odd')).toMatchObject({
    subject: null,
    snippet: '7',
    thread_id: null,
    cached_at: '1970-01-01T00:00:00.000Z',
    unread: 1,
    has_attachments: null,
    has_full_body: 0,
    provider_category: null,
  })
  // Cuts the stored JSON short. The next write must not fail on it, and has to leave extras that
  // can be parsed again.
  opened.store.connection.exec(`UPDATE emails SET extras_json = '{"to":'`)
  put({ id: 'odd', accountId: 'a', labels: ['A'] })
  expect(JSON.parse(stored('odd').extras_json)).toMatchObject({ labels: ['A'] })
})
