// Tests lists of an IMAP server, which lists in the order of filing. That need not be the order of the dates.

import { expect, test } from 'vitest'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openWithoutStream } from '#tests/support/mailbox/listed-mail.ts'
import { createImapMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { listFromRemote } from './remote-page.ts'
import { listWindowRead } from './window-read.ts'

/**
 * Day 1 is 1 January 2025 and higher numbers run on through the months: day 561 is 15 July 2026. A
 * higher day is thus a newer message.
 */
const dateOf = (day: number) => new Date(Date.UTC(2025, 0, day))

/** The message of this day has no Date header, and is shown by its arrival. */
const UNDATED = 561

/** Opens an archive whose messages were filed in the given order. */
const openArchive = async (days: readonly number[], importedAt?: Date) => {
  const world = await createImapMailbox({ messagesPerMailbox: 1 })
  const other = await world.connectOtherClient()
  // The day number also goes into the message and comes back as its subject, so readDays can
  // return a list as plain numbers.
  const file = (day: number, arrivedAt = dateOf(day)) => {
    const date = day === UNDATED ? '' : `Date: ${dateOf(day).toUTCString()}\r\n`
    return other.append('Archive', `${date}${plainMessage(`${day}`)}`, [], arrivedAt)
  }
  // Filed one after the other, because the tests depend on the order of filing. Parallel appends
  // could land in another order.
  for (const day of days) await file(day, importedAt)
  await openWithoutStream(world)
  const folder = { accountId: world.accountId, folderId: 'Archive' }
  // The limit is above the 561 messages of the largest archive, so a shorter list has ended for
  // another reason.
  const readDays = async () =>
    (await listWindowRead(world.mailbox, { ...folder, op: 'reload', limit: 1000 })).emails.map(
      ({ subject }) => Number(subject),
    )
  return { ...world, folder, file, readDays }
}

test.each([
  { paging: 'token', arrival: 'on their dates' },
  { paging: 'date', arrival: 'on their dates' },
  { paging: 'date', arrival: 'with one import', importedAt: dateOf(300) },
])(
  'pages by $paging reach all messages that arrived $arrival, with no gap above an old one that was filed last',
  async ({ paging, importedAt }) => {
    // Day 1 is the oldest by date but the last filed, so a server that lists by filing puts it
    // next to day 9.
    const { mailbox, folder, readDays } = await openArchive([2, 3, 4, 5, 6, 7, 8, 9, 1], importedAt)
    const all = [9, 8, 7, 6, 5, 4, 3, 2, 1]
    let page = await listFromRemote(mailbox, { ...folder, limit: 2 })
    // Day 1 must not show yet: below 7 it would hide that 6 to 2 are still missing.
    expect(await readDays()).toEqual([9, 8, 7])
    while (page.pageToken) {
      const days = await readDays()
      // The list must be an unbroken start of the whole. [9, 8, 7, 1] would fail here, since 6 has
      // to follow 7.
      expect(days).toEqual(all.slice(0, days.length))
      // Paging by date goes on from the oldest day shown. The token still decides in both modes
      // when the loop ends.
      const beforeDate = dateOf(days.at(-1) ?? 0).toISOString()
      page = await listFromRemote(mailbox, {
        ...folder,
        limit: 2,
        ...(paging === 'date' ? { beforeDate } : { pageToken: page.pageToken }),
      })
    }
    expect(await readDays()).toEqual(all)
  },
)

test.each([{ arrival: 'on their dates' }, { arrival: 'with one import', importedAt: dateOf(700) }])(
  'after a migration that has filed the newest first, mail that arrived $arrival is listed from the newest on, with no gap',
  async ({ importedAt }) => {
    // Filing runs from 561 down to 1, the reverse of the dates, so the messages filed last are the
    // oldest. The undated one arrives on day 561 or with the import on day 700, and is the newest
    // either way.
    const all = Array.from({ length: UNDATED }, (_, index) => UNDATED - index)
    const { mailbox, folder, readDays } = await openArchive(all, importedAt)
    let pageToken: string | null = null
    let days: readonly number[] = []
    do {
      const request = { ...folder, limit: 50, includeBody: false, ...(pageToken && { pageToken }) }
      const page: Awaited<ReturnType<typeof listFromRemote>> = await listFromRemote(mailbox, request)
      const before = days.length
      days = await readDays()
      expect(days).toEqual(all.slice(0, days.length))
      // A page that adds nothing to the list would leave a reader stuck, and could keep this loop
      // running without end.
      expect(days.length).toBeGreaterThan(before)
      pageToken = page.pageToken
    } while (pageToken && days.length < all.length)
    expect(days).toEqual(all)
  },
)

test('a first sync also stores mail that its page has skipped, and new mail with a wrong date does not move the oldest synced date', async () => {
  // These are days 10 to 112. Day 5 is filed before them and day 9 after them, which makes 105
  // messages.
  const days = Array.from({ length: 103 }, (_, index) => index + 10)
  const { stores, folder, file, readDays } = await openArchive([5, ...days, 9])
  const { syncManager, storage } = stores()
  await syncManager.updateFolder(folder.accountId, folder.folderId)
  // Day 9 is listed although it was filed last, while day 5 stays on the server as older mail.
  expect(await readDays()).toEqual([...days.toReversed(), 9])

  // Dated day 1 but arriving now. If it pulled the synced date down to day 1, the missing day 5
  // would lie inside the span that counts as complete.
  await file(1, new Date())
  await syncManager.updateFolder(folder.accountId, folder.folderId, { force: true })
  expect(await storage.getFolderCursor(folder.accountId, folder.folderId)).toMatchObject({
    syncedOldestDateTs: dateOf(9).getTime(),
    hasMore: true,
  })
})
