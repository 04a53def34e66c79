/*
 * Runs the contacts code against a store that is opened anew before each test. Contacts are mostly
 * written through the internal functions, then read back through the searches or with plain SQL.
 * The helper that adds one mention shares the store with the tests, so the order of its calls
 * decides frequencies and dates.
 */
import { beforeEach, expect, test } from 'vitest'
import { type OpenedStore, openStore } from '#tests/support/open-mail-store.ts'
import { inTransaction } from '../../transaction.ts'
import { _putEmail } from '../messages/row-write.ts'
import { _evictContactsIfOverCap, _upsertContactsInTx } from './contacts.ts'

let opened: OpenedStore

beforeEach(() => {
  opened = openStore()
})

/**
 * Without a name the address takes its place, which counts as no proper name. Each call adds one
 * to the frequency.
 */
const meet = (email: string, displayName = email, dateMs = 0, sourceMask = 1) =>
  _upsertContactsInTx(opened.store, [{ email, displayName, dateMs, sourceMask }])

// Single mentions are merged by the conflict branch of the SQL, three at once in memory. Both ways
// must give the same row.
test.each([
  ['three pages', 1],
  ['one page', 3],
])('in %s an address is counted in any spelling, and keeps its first proper name', (_, perPage) => {
  // The first name is only the address again, so the second is kept. It has 257 code units, and a
  // cut at 256 would halve the last emoji, so 255 remain.
  const mentions = [
    { email: 'Ada@Post.example', displayName: 'ada@post.example', dateMs: 5, sourceMask: 1 },
    {
      email: 'ada@post.example',
      displayName: 'Ada 😀'.padEnd(255, '.').concat('😀'),
      dateMs: 9,
      sourceMask: 2,
    },
    { email: 'ada@post.example', displayName: 'Somebody else', dateMs: 7, sourceMask: 4 },
  ]
  for (let first = 0; first < mentions.length; first += perPage)
    _upsertContactsInTx(opened.store, mentions.slice(first, first + perPage))
  expect(opened.rows('SELECT * FROM contacts')).toEqual([
    {
      email_lower: 'ada@post.example',
      display_name: 'Ada 😀'.padEnd(255, '.'),
      frequency: 3,
      last_seen_ms: 9,
      first_seen_ms: 5,
      source_mask: 7,
    },
  ])
})

test('finds people by any part of name or address, in every script, the most frequent first', () => {
  const names = { 'e@post.example': 'Émile Zola', 'o_o@post.example': 'Олег', 'p@post.example': '100 % !' }
  for (const [email, name] of Object.entries(names)) meet(email, name)
  meet('o_o@post.example', 'Олег', 1_000)
  const found = (text: string) => opened.mail.searchContacts(text).map(({ email }) => email[0])
  // "_", "%" and "!" have a meaning in the LIKE pattern but must be found as plain characters, so
  // "%p" finds nobody. A lone space is trimmed to nothing.
  const searches = ['émile', 'ОЛ', ' ZOL ', '_', '%', '!', 'post', '%p', ' ']
  expect(searches.map(text => found(text).join(''))).toEqual(['e', 'o', 'e', 'o', 'p', 'p', 'oep', '', ''])
  expect(opened.mail.topContacts(1)).toEqual([
    {
      email: 'o_o@post.example',
      displayName: 'Олег',
      photoUrl: null,
      frequency: 2,
      lastSeen: '1970-01-01T00:00:01.000Z',
    },
  ])
})

test('finds people by their first name and the beginning of their last one, in any order', () => {
  meet('al@post.example', 'Lovelace, Ada')
  meet('ada.lovelace@home.example')
  meet('lov@post.example', 'Nevada Lovibond')
  meet('countess@post.example', 'Ada Lovelace')
  const found = (text: string) => opened.mail.searchContacts(text).map(({ email }) => email)
  expect(found('Ada Lov').toSorted()).toEqual([
    'ada.lovelace@home.example',
    'al@post.example',
    'countess@post.example',
    'lov@post.example',
  ])
  // Only this name contains the whole text, and such hits come before those found word by word.
  expect(found('Ada Lovelace')[0]).toBe('countess@post.example')
  expect(found('lovelace ada')).toHaveLength(3)
  expect(found('Lovelace, Ad')).toHaveLength(3)
  // Found as one piece of "Nevada Lovibond"; the search by words would refuse "vada", which starts
  // inside a word.
  expect(found('vada lov')).toEqual(['lov@post.example'])
  // Only the last word may be incomplete, and "love" is not the last.
  expect(found('love ada')).toEqual([])
  // "post" occurs only behind the @, which the search by words leaves out.
  expect(found('ada post')).toEqual([])
})

test('finds people whose names are typed without accents, but none without an accent that is typed', () => {
  for (const [index, name] of [
    'Łukasz Müller',
    'Семён Берг',
    'José García',
    'Lukas Muller',
    '김민준',
    'Алена Ким',
    'احمد علي',
  ].entries())
    meet(`${index}@post.example`, name)
  const found = (text: string) => opened.mail.searchContacts(text).map(({ email }) => email[0])
  // Hits appear as the index of the name: "muller" finds 0 and 3, "müller" only 0, yet "алёна"
  // also finds the name written with "е".
  const searches = ['lukasz', 'muller', 'müller', 'семен', 'garcia jose', '민', 'алёна', 'ким алёна', 'أحمد']
  expect(searches.map(text => found(text).toSorted().join('')).join(' ')).toBe('0 03 0 1 2 4 5 5 6')
})

test('shows the photo of the latest mail from an address, not that of a similar one', () => {
  const mails = [
    ['bob@post.example', '2026-01-01', 'old'],
    ['Bob <Bob@post.example>', '2026-01-02', 'new'],
    ['bob@post.example', '2026-01-03', undefined],
    ['bob@post.example.org', '2026-01-04', 'other'],
    ['eve@post.example', '2026-01-01', 'real'],
    ['eve@post.example', '2026-01-02', ' '],
  ] as const
  inTransaction(opened.store.connection, () => {
    for (const [index, [from, date, senderPhotoUrl]] of mails.entries()) {
      _putEmail(
        opened.store,
        { id: `m${index}`, accountId: 'a', from, date, senderPhotoUrl, to: ['ada@post.example'] },
        null,
      )
    }
  })
  for (const name of ['bob', 'eve', 'ada']) meet(`${name}@post.example`)
  const photos = (options?: object) =>
    Object.fromEntries(
      opened.mail.searchContacts('post', 8, options).map(({ email, photoUrl }) => [email[0], photoUrl]),
    )
  // Bob's latest mail has no photo, so the one before it counts. Eve's blank text is still chosen
  // as the latest and then becomes null, without going back to "real". Ada has sent nothing.
  expect(photos({ withPhotos: true })).toEqual({ a: null, b: 'new', e: null })
  expect(photos()).toEqual({ a: null, b: null, e: null })
  // Broken JSON counts as no photo, so the look-up goes on to the older mail.
  opened.store.connection.exec(`UPDATE emails SET extras_json = '{' WHERE id = 'm1'`)
  expect(photos({ withPhotos: true }).b).toBe('old')
})

test('deletes the rarest and oldest when there are too many', () => {
  inTransaction(opened.store.connection, () => {
    for (let n = 0; n < 6_000; n++) meet(`${n}@post.example`, undefined, n)
    meet('0@post.example')
  })
  const count = () => opened.values('SELECT count(*) FROM contacts')[0]
  _evictContactsIfOverCap(opened.store)
  expect(count()).toBe(6_000)
  meet('new@post.example', undefined, 7_000)
  _evictContactsIfOverCap(opened.store)
  // Of 6,001 contacts 1,001 go. The one met twice ranks above them, so those dated 1 to 1,001 are
  // deleted and 1,002 is the oldest left with frequency 1.
  expect(count()).toBe(5_000)
  expect(opened.values('SELECT min(last_seen_ms) FROM contacts WHERE frequency = 1')).toEqual([1_002])
  expect(opened.values(`SELECT frequency FROM contacts WHERE email_lower = '0@post.example'`)).toEqual([2])
})

test('adds the people of earlier mail once', () => {
  const { mail, store, values, insert } = opened
  // Removes the mark of an earlier backfill, so that the next opening runs it.
  store.connection.exec('DELETE FROM global_sync_state')
  insert('emails', {
    id: 'm1',
    account_id: 'a',
    from_addr: 'Bob <bob@post.example>',
    extras_json: '{"cc":["eve@post.example"]}',
  })
  insert('emails', { id: 'm2', account_id: 'a', extras_json: '{"to":' })
  insert('emails', { id: 'draft', account_id: 'a', is_draft: 1, extras_json: '{"to":["eve@post.exam"]}' })
  insert('emails', { id: 'spam', account_id: 'a', from_addr: 'Bob <bob@spam.example>' })
  insert('email_folders', { email_id: 'spam', account_id: 'a', folder_id: 'JUNK', date_ts: 0 })
  insert('folder_kinds', { account_id: 'a', folder_id: 'JUNK', is_spam: 1 })
  // The second opening must find the mark: another pass would raise the frequencies to 2.
  for (let opening = 0; opening < 2; opening++) {
    mail.close()
    mail.open()
    expect(values(`SELECT display_name || ' ' || frequency FROM contacts ORDER BY 1`)).toEqual([
      'Bob 1',
      'eve@post.example 1',
    ])
  }
})
