/*
 * Checks the reads of folder lists, mostly against a slow and plain model of the same rules. The
 * main test fills a mailbox from a seed with messages and queued changes, then walks through all
 * pages of every view, which tests totals, order and page ends together. The other tests build
 * small mailboxes by hand for notifications, the query plan, odd arguments and queries by stored
 * fields. All start from `openMailbox`, which connects the queue to the store before anything is
 * read.
 */
import { expect, test } from 'vitest'
import { queuedChange } from '#tests/support/open-mail-store.ts'
import { openOpQueue } from '#tests/support/queue/open-op-queue.ts'
import { type SeededRandom, seededRandom } from '#tests/support/seeded-random.ts'
import { watchStatements } from '../../fixtures/watch-statements.ts'
import { folderPages, type PageOptions } from './folder-pages.ts'

const FOLDERS = ['INBOX', 'Work'] as const
const ACCOUNTS = ['a', 'b'] as const
/**
 * Null stands for a message without a thread. It must stay last, because `randomChange` takes the
 * first four entries to get real threads.
 */
const THREADS = ['t1', 't2', 't3', 't4', null] as const

const openMailbox = () => {
  const opened = openOpQueue()
  opened.mail.setOpQueueOverlay(opened.queue)
  return opened
}

/**
 * A message as the model sees it. The time belongs to the place and not to the message, so one
 * message can sort differently in two folders. `attachments` can be null, which the model treats
 * like false.
 */
type Message = Readonly<{
  id: string
  thread: string | null
  unread: boolean
  starred: boolean
  attachments: boolean | null
  category: string | null
  unified: string | null
  hasWord: boolean
  isSending: boolean
  places: readonly Readonly<{ account: string; folder: string; dateTs: number }>[]
}>

/**
 * A queued change as the model sees it. One that is not live is stored with the status `dead` and
 * must not affect any list.
 */
type Change = Readonly<{
  type: string
  account: string
  email: string | null
  thread: string | null
  source: string | null
  apply: Readonly<{ isRead?: boolean; isStarred?: boolean; folderId?: string; watermarkDateTs?: number }>
  isLive: boolean
}>

/**
 * A message can end up without any place and must then appear in no list. The times come from a
 * small range, so that many are equal and the order by id gets tested as well.
 */
const randomMessage = (random: SeededRandom, id: string): Message => ({
  id,
  thread: random.pick(THREADS),
  unread: random.chance(),
  starred: random.chance(0.3),
  attachments: random.pick([true, false, null]),
  category: random.pick(['news', 'social', null]),
  unified: random.pick(['fyi', null]),
  hasWord: random.chance(),
  isSending: random.chance(0.1),
  places: ACCOUNTS.flatMap(account =>
    FOLDERS.filter(() => random.chance(0.7)).map(folder => ({ account, folder, dateTs: random.below(20) })),
  ),
})

const randomChange = (random: SeededRandom, messages: readonly Message[]): Change => {
  // A folder marked as read has neither message nor thread; what it covers follows from
  // `apply.folderId` and the watermark alone.
  const type = random.pick(['mark-read', 'star', 'archive', 'thread-archive', 'mark-folder-read'])
  const account = random.pick(ACCOUNTS)
  const takesOut = type.endsWith('archive')
  // `apply` is filled in for every type, even with fields that do not belong to it. An archive can
  // thus contain `isRead`, which the list has to ignore.
  return {
    type,
    account,
    email: /^(mark-read|star|archive)$/.test(type) ? random.pick(messages).id : null,
    thread: type === 'thread-archive' ? random.pick(THREADS.slice(0, 4)) : null,
    source: takesOut ? random.pick(FOLDERS) : null,
    apply: {
      isRead: random.chance(),
      isStarred: random.chance(),
      folderId: random.pick(FOLDERS),
      watermarkDateTs: random.below(20),
    },
    isLive: random.chance(0.8),
  }
}

/** The messages that a folder shows, computed in the simplest way. */
const expectedIds = (
  messages: readonly Message[],
  changes: readonly Change[],
  place: Readonly<{ account: string; folder: string; floor: number | null }>,
  view: PageOptions,
): readonly string[] => {
  // Keeps the order of the queue, on which `newest` relies to find the latest change.
  const live = changes.filter(({ isLive, account }) => isLive && account === place.account)
  const newest = (type: string, id: string) =>
    live.findLast(change => change.type === type && change.email === id)
  // Sticky messages pass the filters for unread and flagged even if they no longer match.
  // Category, search and attachments still apply to them.
  const isSticky = ({ id, thread }: Message) =>
    view.stickyEmailIds?.includes(id) || (thread !== null && view.stickyThreadIds?.includes(thread))
  // A change of the message itself beats marking the folder, whichever was queued later. With a
  // watermark of 10, a stored unread message at 10 counts as read and one at 11 stays unread, but
  // a queued `isRead: false` keeps even the first one unread.
  const showsUnread = (message: Message, dateTs: number): boolean => {
    const own = newest('mark-read', message.id)
    if (own) return !own.apply.isRead
    const isMasked = live.some(
      ({ type, apply }) =>
        type === 'mark-folder-read' &&
        apply.folderId === place.folder &&
        dateTs <= (apply.watermarkDateTs ?? 0),
    )
    return message.unread && !isMasked
  }
  // Messages being sent are hidden except in this one view, where unread is the only filter.
  // `filterAttachments` is compared with undefined because false is a filter too.
  const isOnlyUnread =
    view.filterUnread &&
    !view.filterFlagged &&
    !view.categoryRaw &&
    !view.searchTerm &&
    view.filterAttachments === undefined
  // In the unified view, a message without a unified category falls back to its raw one. The
  // literal `news` repeats `categoryFallbackRaws` in `VIEWS`, so both must change together.
  const isInCategory = ({ category, unified }: Message): boolean => {
    if (!view.categoryRaw) return true
    if (!view.categoryUnified) return category === view.categoryRaw
    return unified === view.categoryRaw || (unified === null && category === 'news')
  }
  // With a floor of 5, a place at 5 is listed and one at 4 is not, unless a search is active.
  // Equal times are ordered by id as text, which puts `m10` before `m2`.
  return messages
    .flatMap(message =>
      message.places
        .filter(({ account, folder }) => account === place.account && folder === place.folder)
        .map(({ dateTs }) => ({ message, dateTs })),
    )
    .filter(
      ({ message, dateTs }) =>
        (view.searchTerm || place.floor === null || dateTs >= place.floor) &&
        !live.some(
          ({ source, email, thread }) =>
            source === place.folder &&
            (email === message.id || (thread !== null && thread === message.thread)),
        ) &&
        (isOnlyUnread || !message.isSending) &&
        isInCategory(message) &&
        (!view.searchTerm || message.hasWord) &&
        (view.filterAttachments === undefined || view.filterAttachments === (message.attachments === true)) &&
        (!view.filterUnread || isSticky(message) || showsUnread(message, dateTs)) &&
        (!view.filterFlagged ||
          isSticky(message) ||
          (newest('star', message.id)?.apply.isStarred ?? message.starred)),
    )
    .toSorted((one, other) => other.dateTs - one.dateTs || (one.message.id < other.message.id ? -1 : 1))
    .map(({ message }) => message.id)
}

/** Every combination of the filters. */
const VIEWS: readonly PageOptions[] = [
  {},
  { categoryRaw: 'news' },
  { categoryRaw: 'fyi', categoryUnified: true, categoryFallbackRaws: ['news'] },
]
  .flatMap(view => [view, { ...view, filterUnread: true }])
  .flatMap(view => [view, { ...view, filterFlagged: true }])
  .flatMap(view => [view, { ...view, filterAttachments: true }, { ...view, filterAttachments: false }])
  .flatMap(view => [view, { ...view, searchTerm: 'lighthouse' }])

/**
 * The same seed gives the same mailbox. The generator is returned too, and the test goes on
 * drawing from it, so an additional draw here changes the later choices as well.
 */
const openRandomMailbox = (seed: number) => {
  const random = seededRandom(seed)
  const { mail, insert } = openMailbox()
  const messages = Array.from({ length: 50 }, (_, n) => randomMessage(random, `m${n}`))
  const changes = Array.from({ length: 40 }, () => randomChange(random, messages))
  for (const { id, ...message } of messages) {
    const { thread, hasWord, places, ...flags } = message
    // Every message belongs to account `a`, though its places may be in `b`. The lists must
    // therefore go by the account of the place.
    mail.setEmail({
      id,
      accountId: 'a',
      threadId: thread,
      subject: hasWord ? 'The lighthouse' : 'Other',
      unread: flags.unread,
      isStarred: flags.starred,
      hasAttachments: flags.attachments,
      providerCategory: flags.category,
      unifiedCategory: flags.unified,
    })
    // The places are inserted directly, since each needs its own account and time.
    for (const { account, folder, dateTs } of places) {
      insert('email_folders', { email_id: id, account_id: account, folder_id: folder, date_ts: dateTs })
    }
    if (flags.isSending) mail.markEmailSending(id, 'now')
  }
  // Inserted in the order of the array, so that the last match in the model is also the latest in
  // the queue.
  for (const { type, account, email, thread, source, apply, isLive } of changes) {
    const place = { account_id: account, email_id: email, thread_id: thread, source_folder: source }
    insert('op_queue', queuedChange(type, apply, { ...place, status: isLive ? 'running' : 'dead' }))
  }
  return { random, mail, messages, changes }
}

// There are 72 views and four folders, which makes 288 lists for each seed.
test.each([1, 2, 3])('the pages of every view contain as many messages as its total says (%i)', seed => {
  const { random, mail, messages, changes } = openRandomMailbox(seed)
  for (const [account, folder] of ACCOUNTS.flatMap(name => FOLDERS.map(place => [name, place] as const))) {
    const floor = random.pick([null, 5])
    mail.saveFolderCursor(account, folder, { syncedOldestDateTs: floor })
    for (const plain of VIEWS) {
      // Spreading false adds nothing, so about half of the views have no sticky ids.
      const sticky = random.chance() && { stickyEmailIds: ['m1', 'm2'], stickyThreadIds: ['t1'] }
      const view = { ...plain, ...sticky }
      const expected = expectedIds(messages, changes, { account, folder, floor }, view)
      const listed: string[] = []
      // With 20 messages the offsets are 0, 9 and 18; the last page has two rows and ends the
      // loop.
      for (let hasMore = true; hasMore; ) {
        const page = mail.getEmailsForFolder(account, folder, { ...view, offset: listed.length, limit: 9 })
        // The view is part of both sides only so that a failure shows which one it was.
        expect([view, page.total]).toEqual([view, expected.length])
        listed.push(...page.emails.map(({ id }) => id))
        hasMore = page.hasMore
      }
      expect([view, listed]).toEqual([view, expected])
    }
  }
})

/**
 * Stores an unread message in the inbox, dated to a day of January. `more` comes last and can
 * override each of these fields.
 */
const put = (mail: ReturnType<typeof openMailbox>['mail'], id: string, day: number, more: object = {}) =>
  mail.setEmail(
    { id, accountId: 'a', unread: true, date: new Date(Date.UTC(2026, 0, day)).toISOString(), ...more },
    ['INBOX'],
  )

test('only new messages that are still unread in the folder raise a notification', () => {
  const { mail, insert, store } = openMailbox()
  for (const day of [1, 2, 3, 4, 5, 6, 7, 8]) put(mail, `m${day}`, day)
  put(mail, 'read', 9, { unread: false })
  put(mail, 'draft', 9, { isDraft: true })
  insert('op_queue', queuedChange('archive', {}, { email_id: 'm3', source_folder: 'INBOX' }))
  insert('op_queue', queuedChange('mark-read', { isRead: true }, { email_id: 'm4' }))
  store.connection.exec(`UPDATE emails SET draft_state = 'sending' WHERE id = 'm5'`)
  // `m1` is too old, `m3` archived, `m4` marked as read, `m5` being sent, and `gone` was never
  // stored. `m2` lies exactly on the limit, which is included, and is returned once although asked
  // for twice. `m6` and `m8` are unread but not asked for.
  const asked = ['m1', 'm2', 'm3', 'm4', 'm5', 'm7', 'm2', 'read', 'draft', 'gone']
  const since = Date.UTC(2026, 0, 2)
  expect(mail.getUnreadFolderAnchorIds('a', 'INBOX', asked, since)).toEqual(['m7', 'm2'])
  expect(mail.getUnreadFolderAnchorIds('b', 'INBOX', asked, since)).toEqual([])
})

test('a page comes sorted from the index, with the folders of each message', () => {
  const { mail, store } = openMailbox()
  put(mail, 'm1', 1)
  put(mail, 'm2', 2)
  mail.setEmailFolders('m1', 'b', ['Other'])
  const statements: string[] = []
  const watched = watchStatements(store, statements)
  const page = folderPages(watched).getEmailsForFolder('a', 'INBOX', { limit: 1 })
  expect(page).toMatchObject({
    total: 2,
    hasMore: true,
    emails: [{ id: 'm2', folderId: 'INBOX', folders: ['INBOX'] }],
  })
  // Explains the recorded statement instead of a copy of it, so the test follows when the query
  // changes. Sorting by `ORDER BY` tells the list from the count.
  const plan = store.connection
    .prepare(`EXPLAIN QUERY PLAN ${statements.find(sql => sql.includes('ORDER BY'))}`)
    .all()
    .map(({ detail }) => `${detail}`)
  expect(plan[0]).toContain('USING COVERING INDEX idx_ef_list')
  // SQLite reports a temporary B-tree when it has to sort by itself, which would mean reading the
  // whole folder for one page.
  expect(plan.filter(detail => detail.includes('TEMP B-TREE'))).toEqual([])
})

test('returns a page for any arguments', () => {
  const { mail, logLines } = openMailbox()
  put(mail, 'm1', 1, { subject: 'a or b near' })
  // Operators and fragments of the full-text query syntax, many of them incomplete. They have to
  // be taken as plain text and must not make the query fail.
  const terms = ['"', '*', 'a OR', 'NEAR(', '-', 'subject:', "'", '\0', 'a AND NOT', '^b', '{']
  for (const searchTerm of terms) {
    expect([searchTerm, mail.getEmailsForFolder('a', 'INBOX', { searchTerm }).hasMore]).toEqual([
      searchTerm,
      false,
    ])
  }
  // `m1` is passed as a thread id only, so it must not make the message of that name sticky. That
  // message is not starred, hence the total of 0.
  const many = Array.from({ length: 10_000 }, (_, n) => `x${n}`)
  const sticky = { stickyEmailIds: many, stickyThreadIds: ['m1', ...many] }
  expect(
    mail.getEmailsForFolder('a', 'INBOX', { filterFlagged: true, filterUnread: true, ...sticky }).total,
  ).toBe(0)
  expect(logLines.slice(-2)).toEqual([
    '[OfflineCache] sticky ids clamped kind:email received:10000 cap:500',
    '[OfflineCache] sticky ids clamped kind:thread received:10001 cap:500',
  ])
  // Values that the types forbid but that can arrive at run time. Only a sensible total is
  // expected, as some of these options match nothing.
  const odd: readonly object[] = [
    { offset: -1, limit: Number.NaN },
    { offset: 1.5, limit: 2.5 },
    { sinceTs: Number.NaN },
    { stickyEmailIds: 'm1', filterUnread: true },
    { categoryRaw: 7 },
    { searchTerm: {} },
  ]
  for (const options of odd)
    expect([options, mail.getEmailsForFolder('a', 'INBOX', options).total < 2]).toEqual([options, true])
  expect(mail.getEmail('')).toBeNull()
  expect([mail.countEmails(), mail.countEmails({ accountId: 'b' })]).toEqual([1, 0])
})

test('finds messages by their stored fields, in any folder', () => {
  const { mail, insert } = openMailbox()
  put(mail, 'm1', 1)
  put(mail, 'm2', 2, { unread: false, textBody: 'Oil' })
  put(mail, 'm3', 3)
  insert('op_queue', queuedChange('mark-read', { isRead: true }, { email_id: 'm3' }))
  const found = (query: Parameters<typeof mail.queryEmails>[0]) =>
    mail.queryEmails(query).map(({ id, unread }) => [id, unread])
  // `m3` is found because it is stored as unread, yet comes back as read: the waiting change is
  // applied only after the selection.
  expect(found({ accountId: 'a', unread: true })).toEqual([
    ['m3', false],
    ['m1', true],
  ])
  expect(found({ hasFullBody: true })).toEqual([['m2', false]])
  const day = new Date(Date.UTC(2026, 0, 2)).toISOString()
  // The start is included, so `m3` and `m2` match, and the offset skips `m3`.
  expect(found({ dateRange: { start: day }, limit: 1, offset: 1 })).toEqual([['m2', false]])
  expect(found({ dateRange: { end: day }, accountId: 'b' })).toEqual([])
})
