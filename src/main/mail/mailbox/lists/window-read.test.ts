/*
 * Checks the window reads of the message list against a real store: order and position, floors,
 * category tabs, conversation badges, the Outbox and the local window. The first test is a seeded
 * random walk in which each step adds mail, works out the expected slice from plain SQL and feeds
 * the window it got into the next step. The others store a few rows by hand and compare exact
 * results, two of them also through the cached page, which must agree with the window.
 */
import { expect, test } from 'vitest'
import type { EmailRow, WindowCursor } from '#shared/types/email.ts'
import type { ListWindowRequest } from '#shared/types/mail-lists.ts'
import {
  filedEmail,
  folderOf,
  idsOf,
  openQuietMailbox,
  openWithoutStream,
} from '#tests/support/mailbox/listed-mail.ts'
import { createImapMailbox, createMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { seededRandom } from '#tests/support/seeded-random.ts'
import { listFromCache } from './cached-page.ts'
import { listLocalWindow } from './local-window.ts'
import { listWindowRead } from './window-read.ts'

const SMALL = { messagesPerMailbox: 5 }
const NOW = Date.UTC(2026, 0, 1)
const MINUTE = 60_000
const ROWS = 1500
const STEPS = 100

const cursorOf = (email: EmailRow | undefined): WindowCursor => ({
  ts: email?.listSortTs ?? Number.NaN,
  id: email?.id ?? '',
})

test('reloads, pages upwards and jumps give the order of the folder, also among equal times and while mail arrives', async () => {
  const world = await createImapMailbox(SMALL)
  await openWithoutStream(world)
  const { mailbox, mail, query } = world
  const { storage } = world.stores()
  const random = seededRandom(7)
  const accountIds = [mail.of('gmail').accountId, mail.of('outlook').accountId, world.accountId]
  const folders = accountIds.map(accountId => folderOf(mailbox, accountId, 'trash'))
  // Rows 300 to 799 all share the time of row 300. These 500 equal times outnumber the largest
  // random limit, 200, so a window can lie wholly among them, where only the id settles the order.
  const timeOf = (n: number) => NOW - (n >= 300 && n < 800 ? 300 : n) * MINUTE
  const store = (first: number, count: number, time: (n: number) => number) =>
    storage.setEmails(
      Array.from({ length: count }, (_, index) =>
        filedEmail(random.pick(folders), `m${first + index}`, time(first + index)),
      ),
    )
  for (let first = 0; first < ROWS; first += 500) await store(first, 500, timeOf)
  const read = (request: Omit<ListWindowRequest, 'folderKey'>) =>
    listWindowRead(mailbox, { folderKey: 'trash', ...request })

  let window = (await read({ op: 'reload' })).emails
  for (let step = 0; step < STEPS; step++) {
    // Ten rows arrive before each read. Some are newer than all the first rows, the others take
    // the time of a random older row and so may land among the equal times or inside the current
    // window.
    await store(ROWS + step * 10, 10, n => (random.chance() ? NOW + n : timeOf(random.below(ROWS))))
    // This is the reference order: newest first, and equal times by ascending id. A cursor that
    // compared times alone would skip or repeat rows of the tied block.
    const order = query(
      'SELECT email_id FROM email_folders WHERE folder_id IN (?, ?, ?) ORDER BY date_ts DESC, email_id',
      ...folders.map(({ folderId }) => folderId),
    )
    // The cursors come from the window as read before the new mail, but their positions are looked
    // up in the order after it. A window must therefore follow its rows, not their old indexes.
    const [upper, lower] = [cursorOf(window[0]), cursorOf(window.at(-1))]
    const [top, bottom] = [order.indexOf(upper.id), order.indexOf(lower.id)]
    const limit = 1 + random.below(200)
    const anchor = cursorOf(random.pick(window))
    const at = order.indexOf(anchor.id)
    // With the window at 40 to 90, a limit of 30 reloads rows 40 to 69, and a limit of 200 rows 40
    // to 90, as both cursors are inclusive. Paging up excludes its cursor: from row 120 with limit
    // 50 it gives 70 to 119. A jump adds up to ten rows above its anchor to the limit, so anchor 4
    // with limit 20 gives rows 0 to 23.
    const { request, from, to } = random.pick([
      { request: { op: 'reload', upper, lower }, from: top, to: Math.min(bottom + 1, top + limit) },
      { request: { op: 'reload', upper: lower }, from: bottom, to: bottom + limit },
      { request: { op: 'up', lower: upper }, from: Math.max(top - limit, 0), to: top },
      { request: { op: 'jump', anchor }, from: Math.max(at - 10, 0), to: at + limit },
    ] as const)

    const result = await read({ ...request, limit })
    expect(idsOf(result)).toEqual(order.slice(from, to))
    expect(result.geometry).toEqual({ total: order.length, aboveTop: from })
    // Paging up says nothing about the lower end, hence null there. It reports through `truncated`
    // whether rows remain above.
    expect(result.hasMoreBelow).toBe(request.op === 'up' ? null : to < order.length)
    if (request.op === 'up') expect(result.truncated).toBe(from > 0)
    // Paging up from the very first row gives nothing. The old window is then kept, since the next
    // step needs rows to take its cursors from.
    if (result.emails.length > 0) window = result.emails

    if (step % 5 > 0) continue
    // A jump by position begins at the first row of that position's time.
    const targetIndex = random.below(step % 10 ? order.length : 1500)
    // The limit must outreach the tied block, because the window starts at that block's first row
    // and still has to contain the target. If equal times filled positions 500 to 999, target 700
    // would give `aboveTop` 500 and stand at index 200 of the window.
    const jumped = await read({ op: 'jump', targetIndex, limit: 1000 })
    const { aboveTop } = jumped.geometry
    expect(idsOf(jumped)).toEqual(order.slice(aboveTop, aboveTop + 1000))
    expect(jumped.emails[targetIndex - aboveTop]?.date).toBe(jumped.emails[0]?.date)
    // Only the first 50 rows go on, so that the next steps again start from a short window.
    window = jumped.emails.slice(0, 50)
  }
})

test('a list ends at the floor of its filter, and a search goes below it', async () => {
  const { mailbox, mail, stores } = await openQuietMailbox()
  const { storage } = stores()
  const folder = folderOf(mailbox, mail.of('gmail').accountId, 'trash')
  const { accountId, folderId } = folder
  await storage.setEmails(
    [1, 2, 3, 4].map(n =>
      filedEmail(folder, `m${n}`, NOW - n, { unread: true, isStarred: true, subject: 'lamp' }),
    ),
  )
  // Three cursors, one each for the plain, unread and flagged lists, put the floors at m1, m2 and
  // m3. All four rows match every filter, so the number of rows listed tells which floor was used.
  await storage.saveFolderCursor(accountId, folderId, { hasMore: true, syncedOldestDateTs: NOW - 1 })
  await storage.saveUnreadFolderCursor(accountId, folderId, { hasMore: true, syncedOldestDateTs: NOW - 2 })
  await storage.saveFlaggedFolderCursor(accountId, folderId, { hasMore: false, syncedOldestDateTs: NOW - 3 })

  // A blank search counts as none and keeps the plain floor. With both filters on, the flagged
  // cursor decides, giving three rows and no more to load. A real search finds m4 below every
  // floor and never reports more.
  for (const [filters, rows, hasMore] of [
    [{}, 1, true],
    [{ searchTerm: '  ' }, 1, true],
    [{ filterUnread: true }, 2, true],
    [{ filterUnread: true, filterFlagged: true }, 3, false],
    [{ searchTerm: ' lamp ' }, 4, false],
  ] as const) {
    const window = await listWindowRead(mailbox, { ...folder, ...filters, op: 'reload' })
    expect([window.emails.length, window.geometry.total, window.hasMoreBelow]).toEqual([rows, rows, hasMore])
    const page = await listFromCache(mailbox, { ...folder, ...filters })
    expect([page.emails.length, page.total, page.hasMore]).toEqual([rows, rows, hasMore])
  }
})

test("a tab shows the provider's category, or the unified one once that is on; IMAP has no tabs", async () => {
  const { mailbox, mail, stores } = await openQuietMailbox()
  const gmail = folderOf(mailbox, mail.of('gmail').accountId, 'trash')
  const outlook = folderOf(mailbox, mail.of('outlook').accountId, 'trash')
  await stores().storage.setEmails([
    filedEmail(gmail, 'primary', NOW, { providerCategory: 'primary' }),
    filedEmail(outlook, 'focused', NOW - 1, { providerCategory: 'focused', unifiedCategory: 'social' }),
    filedEmail(gmail, 'forum', NOW - 2, { providerCategory: 'forum' }),
  ])
  const readTab = async (category: 'primary' | 'social') =>
    idsOf(await listWindowRead(mailbox, { op: 'reload', folderKey: 'trash', category }))

  expect([await readTab('primary'), await readTab('social')]).toEqual([['primary', 'focused'], []])
  mailbox.unifiedCategoriesEnabled = true
  // A stored unified category wins over the provider's, so the focused message moves to the social
  // tab. The forum message was stored without one here and gets there through its provider
  // category.
  expect([await readTab('primary'), await readTab('social')]).toEqual([['primary'], ['focused', 'forum']])
  // The empty answer counts as cached and complete, so that a tab of an IMAP account ends at once.
  expect(await listFromCache(mailbox, { accountId: 'imap-ada@mail.test', category: 'social' })).toMatchObject(
    {
      emails: [],
      cached: true,
      hasMore: false,
    },
  )
})

test('the badges of a row count its conversation in all folders, and the trash only from there', async () => {
  const { mailbox, mail, stores } = await openQuietMailbox()
  const { accountId, owner } = mail.of('outlook')
  const member = (key: 'archive' | 'sent' | 'drafts' | 'trash', n: number, fields: Partial<EmailRow>) =>
    filedEmail(folderOf(mailbox, accountId, key), key, NOW + n, { threadId: 'talk', ...fields })
  // One conversation with a message in each of four folders. The sent one comes from the owner's
  // address, which is what makes `hasReplied` true.
  await stores().storage.setEmails([
    member('archive', 1, { unread: true }),
    member('sent', 2, { from: owner.address, hasAttachments: true }),
    member('drafts', 3, { isDraft: true }),
    member('trash', 4, { unread: true }),
  ])

  // The list holds only the archived row, yet its badges cover archive, sent and drafts: three
  // messages, one unread. Seen from the trash, the fourth message joins in and makes it four and
  // two.
  const fromArchive = await listWindowRead(mailbox, { op: 'reload', folderKey: 'archive' })
  expect(fromArchive.threads).toEqual({
    talk: {
      threadId: 'talk',
      accountId,
      messageCount: 3,
      localMessageCount: 3,
      unreadCount: 1,
      hasDraft: true,
      hasAttachments: true,
      hasReplied: true,
    },
  })
  // The folder is named by its well-known name, which the read turns into Outlook's own id.
  const fromTrash = await listWindowRead(mailbox, { op: 'reload', accountId, folderId: 'deleteditems' })
  expect(fromTrash.threads.talk).toMatchObject({ messageCount: 4, unreadCount: 2 })
})

test('the Outbox lists the sends that are on their way, whatever the bounds', async () => {
  const { mailbox, mail, backend, open, stores } = await createMailbox(SMALL)
  const server = mail.of('outlook')
  const { accountId } = server
  const sent = server.findFolder('sent')
  // The folder is added on the server before the mailbox opens, so that opening already finds an
  // Outbox.
  if (sent) server.addFolder({ ...sent, id: 'AAMk-outbox', name: 'Outbox', wellKnownName: 'outbox' })
  await openWithoutStream({ backend, open })
  const { storage } = stores()
  const drafts = folderOf(mailbox, accountId, 'drafts')
  await storage.setEmails(['lamp', 'chair', 'idle'].map(id => filedEmail(drafts, id, NOW, { isDraft: true })))
  for (const id of ['lamp', 'chair']) await storage.setEmailDraftState(id, 'sending')
  const outbox = folderOf(mailbox, accountId, 'outbox')

  // Limit 1 still gives both sends, and `hasMoreBelow` is false although the request pages up. The
  // idle draft is left out because it was never set to sending. The ids are sorted since all dates
  // are equal.
  const window = await listWindowRead(mailbox, { ...outbox, op: 'up', limit: 1 })
  expect([idsOf(window).toSorted(), window.hasMoreBelow]).toEqual([['chair', 'lamp'], false])
  // Bounds are ignored but filters are not: the search applies, without regard to case, and so
  // does the attachment filter.
  expect(idsOf(await listFromCache(mailbox, { ...outbox, searchTerm: 'LAMP' }))).toEqual(['lamp'])
  expect(idsOf(await listFromCache(mailbox, { ...outbox, filterAttachments: true }))).toEqual([])
})

test('the local window skips filed mail before it counts', async () => {
  const { mailbox, mail, stores } = await openQuietMailbox()
  const folder = folderOf(mailbox, mail.of('gmail').accountId, 'sent')
  await stores().storage.setEmails(
    Array.from({ length: 10 }, (_, n) => ({
      ...filedEmail(folder, `m${n}`, NOW - n),
      folders: n < 5 ? [folder.folderId, 'Filed'] : [folder.folderId],
    })),
  )
  const read = async (limit: number) => {
    const request = { ...folder, sinceTs: NOW - 7, limit, excludeFolderIds: ['Filed'] }
    const window = await listLocalWindow(mailbox, request)
    return [idsOf(window), window.capped]
  }
  // Of m0 to m9, the first five are also filed and `sinceTs` cuts off m8 and m9, which leaves m5,
  // m6 and m7. Counting before the skip would spend limit 2 on m0 and m1 and list nothing. Limit 3
  // fits exactly, so it is not capped.
  expect(await read(2)).toEqual([['m5', 'm6'], true])
  expect(await read(3)).toEqual([['m5', 'm6', 'm7'], false])
})
