/*
 * Checks the merged list against simple models, mostly of the same mail. The larger tests fill a
 * store from a seeded random source, so that a failing run can be repeated, then work out the
 * expected rows with plain array operations on the lists of the single folders. Against these they
 * hold pages read downwards and upwards, random ranges, totals, row positions and jumps. The
 * smaller tests use a few messages with fixed numbers, because totals count stored mail while rows
 * also follow the waiting changes. Each test opens a store of its own.
 */
import { constants } from 'node:sqlite'
import { expect, test } from 'vitest'
import type { EmailRow, FolderPair, WindowCursor } from '#shared/types/email.ts'
import { queuedChange } from '#tests/support/open-mail-store.ts'
import { openOpQueue } from '#tests/support/queue/open-op-queue.ts'
import { seededRandom } from '#tests/support/seeded-random.ts'
import type { ListView } from './list-statements.ts'

const PAIRS: readonly FolderPair[] = Array.from({ length: 10 }, (_, n) => ({
  accountId: `a${n}`,
  folderId: 'INBOX',
}))
const THREADS = ['t1', 't2', 't3']
/**
 * m1 and m2 are stored as read, since neither 1 nor 2 is divisible by 3. Unless a queued change
 * marks them unread, the unread view lists them only because they are sticky.
 */
const VIEWS: readonly ListView[] = [
  {},
  { filterUnread: true, stickyEmailIds: ['m1', 'm2'] },
  { filterFlagged: true },
  { filterAttachments: false, searchTerm: 'lamp' },
]

const openMailbox = (seed: number) => {
  const random = seededRandom(seed)
  const opened = openOpQueue()
  const { mail, queue, insert } = opened
  mail.setOpQueueOverlay(queue)
  // Four messages in a row share a millisecond, so the order within it must come from the ids.
  // These compare as text: m8 to m11 all have the time 1,000,002 and are listed as m10, m11, m8,
  // m9.
  for (let n = 0; n < 150; n++) {
    // Some messages belong to two accounts.
    const accounts = [random.pick(PAIRS), random.pick(PAIRS)].slice(random.below(2))
    // When both picks are the same account, the second write goes to the same message and folder
    // and adds no second copy.
    for (const { accountId, folderId } of accounts) {
      mail.setEmail(
        {
          id: `m${n}`,
          accountId,
          threadId: random.pick(THREADS),
          subject: n % 2 ? 'lamp' : 'oil',
          unread: n % 3 === 0,
          isStarred: n % 5 === 0,
          hasAttachments: n % 4 === 0,
          date: new Date(1_000_000 + (n >> 2)).toISOString(),
        },
        [folderId],
      )
    }
  }
  // The picks are independent, so a change can name a message that its account does not have, and
  // one message can have several changes waiting.
  for (let n = 0; n < 40; n++) {
    const account_id = random.pick(PAIRS).accountId
    const email_id = `m${random.below(150)}`
    const type = random.pick(['mark-read', 'star', 'archive', 'mark-folder-read'] as const)
    // The times run from 1,000,000 to 1,000,037, so this watermark has mail on both sides.
    const apply = {
      isRead: random.chance(),
      isStarred: random.chance(),
      folderId: 'INBOX',
      watermarkDateTs: 1_000_020,
    }
    insert(
      'op_queue',
      queuedChange(type, apply, {
        account_id,
        email_id: type === 'mark-folder-read' ? null : email_id,
        source_folder: type === 'archive' ? 'INBOX' : null,
      }),
    )
  }
  return { ...opened, random }
}

/**
 * Newest first, then by ascending id. Two copies of a message with the same time compare as 0,
 * which the inclusive edges below rely on.
 */
const inOrder = (one: EmailRow, other: EmailRow): number =>
  Number(other.listSortTs) - Number(one.listSortTs) || (one.id < other.id ? -1 : one.id > other.id ? 1 : 0)

/**
 * A message in two accounts is in the joined lists twice, but in the merged list once. The first
 * copy keeps its place.
 */
const idsOf = (rows: readonly EmailRow[]) => [...new Set(rows.map(({ id }) => id))]

const cursorOf = (row: EmailRow | undefined): WindowCursor => ({
  ts: Number(row?.listSortTs),
  id: `${row?.id}`,
})

test.each([1, 2, 3])(
  'the list of all accounts joins their lists, without mail archived in one of them, whichever way it is read (%i)',
  seed => {
    const { mail, random, values } = openMailbox(seed)
    // The list of one account does not follow what another account has archived, but the merged
    // list does. The model therefore has to drop these ids from all accounts.
    const archived = new Set(values(`SELECT email_id FROM op_queue WHERE op_type = 'archive'`))
    for (const view of VIEWS) {
      const all = PAIRS.flatMap(
        ({ accountId, folderId }) =>
          mail.getEmailsForFolder(accountId, folderId, { ...view, limit: 1_000 }).emails,
      )
        .filter(({ id }) => !archived.has(id))
        .toSorted(inOrder)
      // Without enough rows, the comparisons below could agree on empty lists and prove nothing.
      expect(all.length).toBeGreaterThan(10)

      const down: EmailRow[] = []
      // A page can have fewer than 7 rows before the end, because copies are dropped after the
      // cut. Only an empty page ends the loop.
      for (let page = mail.getAggregateEmails(PAIRS, { ...view, limit: 7 }); page.length > 0; ) {
        down.push(...page)
        // Fails the test if the cursor stops advancing, which would otherwise read the same page
        // forever.
        expect(down.length).toBeLessThanOrEqual(all.length)
        const last = cursorOf(page.at(-1))
        const beforeDate = new Date(last.ts).toISOString()
        page = mail.getAggregateEmails(PAIRS, { ...view, limit: 7, beforeDate, beforeId: last.id })
      }
      expect(down.map(({ id }) => id)).toEqual(idsOf(all))

      let up: readonly EmailRow[] = []
      // Starts below the oldest mail. Each batch has the rows just above the cursor, so it goes in
      // front, and its first row is the next cursor.
      for (let lower = { ts: 0, id: '' }; ; lower = cursorOf(up[0])) {
        const { rows, truncated } = mail.getAggregateEmailsRange(PAIRS, {
          ...view,
          limit: 6,
          lower,
          cut: 'top',
        })
        up = [...rows, ...up]
        if (!truncated) break
      }
      expect(up.map(({ id }) => id)).toEqual(idsOf(all))

      // The limit of 1 applies to the window's rows. The 75 selected ids must all be looked up
      // regardless, and come back in list order.
      const request = { ...view, op: 'reload', limit: 1, floorDate: null, threadViews: new Map() } as const
      const selectedIds = Array.from({ length: 75 }, (_, n) => `m${2 * n}`)
      expect(mail.readListWindow(PAIRS, { ...request, selectedIds })?.selectedIds).toEqual(
        idsOf(all).filter(id => selectedIds.includes(id)),
      )

      for (let n = 0; n < 30; n++) {
        // The edges are picked independently. If the upper one is the older of the two, the range
        // must be empty.
        const [from, to] = [random.below(all.length), random.below(all.length)]
        const upper = { ...cursorOf(all[from]), inclusive: random.chance() }
        const lower = { ...cursorOf(all[to]), inclusive: random.chance() }
        const cut = random.pick(['top', 'bottom'] as const)
        const limit = 1 + random.below(9)
        const isWithin = (row: EmailRow): boolean => {
          const place = { ...row, listSortTs: Number(row.listSortTs) }
          // A negative result means that the edge comes before the row in the list, a positive one
          // that it comes after, and 0 that it is the row's own place.
          const [above, below] = [upper, lower].map(({ ts, id }) =>
            inOrder({ ...place, listSortTs: ts, id }, place),
          )
          return (
            (upper.inclusive ? Number(above) <= 0 : Number(above) < 0) &&
            (lower.inclusive ? Number(below) >= 0 : Number(below) > 0)
          )
        }
        const within = all.filter(isWithin)
        // Both copies of a message count towards the limit, so the cut comes first and the
        // duplicates go afterwards.
        const expected = cut === 'top' ? within.slice(-limit) : within.slice(0, limit)
        const range = mail.getAggregateEmailsRange(PAIRS, { ...view, limit, upper, lower, cut })
        expect([range.truncated, range.rows.map(({ id }) => id)]).toEqual([
          within.length > limit,
          idsOf(expected),
        ])
      }
    }
  },
)

test('the scrollbar counts what is stored, and a jump finds the newest message of the right time', () => {
  const { mail, insert, store } = openOpQueue()
  const [first, second] = PAIRS as [FolderPair, FolderPair]
  for (let n = 0; n < 60; n++) {
    // Odd numbers go to a0 and even ones to a1, one hour apart, so that neighbours in the merged
    // list come from different accounts.
    const { accountId, folderId } = n % 2 ? first : second
    const date = new Date(1_000_000 + n * 3_600_000).toISOString()
    mail.setEmail(
      { id: `m${n}`, accountId, date, unread: n % 3 === 0, providerCategory: n < 10 ? 'news' : '' },
      [folderId],
    )
  }
  insert(
    'op_queue',
    queuedChange('archive', {}, { account_id: 'a0', email_id: 'm59', source_folder: 'INBOX' }),
  )
  insert('op_queue', queuedChange('mark-read', { isRead: true }, { account_id: 'a0', email_id: 'm57' }))
  const pairs = [first, second]
  const above = { ts: 1_000_000 + 40 * 3_600_000, id: 'm40' }
  expect(mail.countAggregateRange(pairs)).toBe(60)
  // Counts m41 to m59, including m59, although its archiving is waiting.
  expect(mail.countAggregateRange(pairs, { above })).toBe(19)
  // 20 messages are stored as unread, among them m57 despite its waiting change, and the sticky m1
  // makes 21.
  expect(mail.countAggregateRange(pairs, { filterUnread: true, stickyEmailIds: ['m1'] })).toBe(21)
  expect(mail.countAggregateRange(pairs, { floorDate: above.ts })).toBe(20)
  const news = pairs.map(pair => ({ ...pair, categoryRaw: 'news' }))
  // Each folder has 5 of the 10 news messages. One folder limited to news and the other one whole
  // give 5 + 30.
  expect(mail.countAggregateRange([...news.slice(1), first])).toBe(35)
  store.connection.exec(`UPDATE emails SET draft_state = 'sending' WHERE id = 'm50'`)
  // Unlike a waiting change, the stored sending state does lower the total.
  expect(mail.countAggregateRange(pairs)).toBe(59)

  // Position 0 is the time of m59, which is hidden, so the jump lands on the next older row that
  // is shown.
  expect(mail.locateAggregateCursor(pairs, 0)?.id).toBe('m58')
  // Position 9 is m49, since m50 is no longer counted. From there on, position n is m(58 - n),
  // which gives m28 for 30.
  expect(mail.locateAggregateCursor(pairs, 30)?.id).toBe('m28')
  expect(mail.locateAggregateCursor(pairs, 1_000)?.id).toBe('m0')
  // The stored unread mail is m57, m54, m51 and so on. m57 still takes position 0, although the
  // list would hide it.
  expect(mail.locateAggregateCursor(pairs, 2, { filterUnread: true })?.id).toBe('m51')
  expect([mail.locateAggregateCursor(pairs, -1), mail.locateAggregateCursor([], 0)]).toEqual([null, null])
  expect(mail.locateAggregateCursor(pairs, 0, { floorDate: 1e13 })).toBeNull()
})

test('a jump to the end shows the last rows, also while waiting changes hide the oldest mail', () => {
  const { mail, insert } = openOpQueue()
  for (let n = 0; n < 5; n++)
    mail.setEmail({ id: `m${n}`, accountId: 'a0', date: new Date(1_000_000 - n).toISOString() }, ['INBOX'])
  for (const email_id of ['m3', 'm4'])
    insert('op_queue', queuedChange('archive', {}, { account_id: 'a0', email_id, source_folder: 'INBOX' }))
  // Position 4 is the time of m4, where nothing visible is left. The window then takes the last
  // two visible rows, while the total stays at the 5 stored ones and only m0 is above the top.
  const window = mail.readListWindow([{ accountId: 'a0', folderId: 'INBOX' }], {
    op: 'jump',
    targetIndex: 4,
    limit: 2,
    floorDate: null,
    threadViews: new Map(),
  })
  expect(window).toMatchObject({
    rows: [{ id: 'm1' }, { id: 'm2' }],
    hasRowsBelow: false,
    geometry: { total: 5, aboveTop: 1 },
  })
})

test('counts and ranges stay right while the window moves and the list, its floor and the mail change', () => {
  const { mail } = openOpQueue()
  const random = seededRandom(7)
  const pickTime = () => 1_000_000 + random.below(30)
  const pickId = () => `m${random.below(120)}`
  const write = (id: string) =>
    mail.setEmail(
      { id, accountId: 'a0', date: new Date(pickTime()).toISOString(), unread: random.chance() },
      [random.pick(['INBOX', 'INBOX', 'Work'])],
    )
  for (let n = 0; n < 100; n++) write(`m${n}`)

  let [folderId, filterUnread] = ['INBOX', false]
  for (let step = 0; step < 300; step++) {
    // Only 4 of the 20 values change the mail or the view. In the other steps the same list is
    // asked again with another floor and cursor, so a count wrongly kept from an earlier step
    // would show.
    const event = random.below(20)
    if (event === 0) write(pickId())
    if (event === 1) mail.deleteEmail(pickId())
    if (event === 2) filterUnread = !filterUnread
    if (event === 3) folderId = folderId === 'INBOX' ? 'Work' : 'INBOX'
    const pairs = [{ accountId: 'a0', folderId }]
    const view = { filterUnread, floorDate: random.chance() ? pickTime() : null }
    const cursor = { ts: pickTime(), id: pickId() }
    const all = mail
      .getEmailsForFolder('a0', folderId, { filterUnread, limit: 1_000 })
      .emails.map(cursorOf)
      .filter(({ ts }) => ts >= (view.floorDate ?? 0))
    const above = all.filter(({ ts, id }) => ts > cursor.ts || (ts === cursor.ts && id < cursor.id))
    // Can be one past the last row. Both sides of the jump are then undefined.
    const ordinal = random.below(all.length + 1)
    // No changes are waiting here, so stored counts and shown rows must match exactly. The jump is
    // compared by time alone, because it returns the first message of a millisecond, not the one
    // at the position.
    expect({
      above: mail.countAggregateRange(pairs, { ...view, above: cursor }),
      total: mail.countAggregateRange(pairs, view),
      rows: mail.getAggregateEmailsRange(pairs, { ...view, limit: 1_000, lower: cursor }).rows.map(cursorOf),
      jump: ordinal < all.length ? mail.locateAggregateCursor(pairs, ordinal, view)?.ts : undefined,
    }).toEqual({ above: above.length, total: all.length, rows: above, jump: all[ordinal]?.ts })
  }
})

test("a tab that joins the providers uses each account's own category names too", () => {
  const { mail } = openOpQueue()
  const put = (id: string, accountId: string, email: object) =>
    mail.setEmail({ id, accountId, ...email }, ['INBOX'])
  put('unsorted', 'a0', { providerCategory: 'personal' })
  put('sorted', 'a0', { providerCategory: 'updates', unifiedCategory: 'primary' })
  // Has a fallback name, but its own unified category is a different one and takes precedence, so
  // the tab must leave it out.
  put('elsewhere', 'a0', { providerCategory: 'personal', unifiedCategory: 'other' })
  put('whole', 'a1', {})
  const primary = { categoryRaw: 'primary', categoryUnified: true, categoryFallbackRaws: ['personal'] }
  // The second folder has no category and is listed whole, next to one that is filtered.
  const pairs = [
    { accountId: 'a0', folderId: 'INBOX', ...primary },
    { accountId: 'a1', folderId: 'INBOX' },
  ]
  const listed = mail.getAggregateEmails(pairs).map(({ id }) => id)
  expect(listed.toSorted()).toEqual(['sorted', 'unsorted', 'whole'])
  expect(mail.countAggregateRange(pairs)).toBe(3)
})

test('plans the statements for a page of a list once, not for each page', () => {
  const { mail, store } = openMailbox(1)
  const pairs = PAIRS.slice(0, 1)
  const readPage = (limit: number) => {
    mail.readListWindow(pairs, {
      op: 'jump',
      targetIndex: 3,
      limit,
      floorDate: 'synced',
      threadViews: new Map(),
    })
    mail.getEmailsForFolder('a0', 'INBOX', { limit })
  }
  const planned: unknown[] = []
  // SQLite asks for permission whenever it plans a statement.
  store.connection.setAuthorizer((...action) => {
    planned.push(action)
    return constants.SQLITE_OK
  })
  readPage(5)
  // Shows that the authorizer is really called. Otherwise the empty list at the end would mean
  // nothing.
  expect(planned).not.toEqual([])
  planned.length = 0
  // Another limit than before, so the statements can be reused only if the limit is a bound value
  // and not part of their text.
  readPage(4)
  expect(planned).toEqual([])
})
