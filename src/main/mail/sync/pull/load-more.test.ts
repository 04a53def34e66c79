/*
 * Feeds dated messages to the accumulator, rearms the cursors and reads `hasMore` back for the
 * three views. All cursors start with `hasMore` false and the same floor, so a true can only come
 * from the rearming.
 */
import { expect, test } from 'vitest'
import { openSync } from '#tests/support/mailbox/open-sync.ts'
import { _accumulateAddedDate, _rearmHasMoreForBelowFloorAdds, createOldestAddedDates } from './load-more.ts'

const FLOOR = '2025-06-01T00:00:00Z'
const OLDER = '2025-05-01T00:00:00Z'

test('mail that is added below a floor makes the lists that show it load more again', async () => {
  const { sync, storage } = await openSync({ messagesPerMailbox: 0 })
  // The expected values stand for the full, the unread and the starred list, in this order. Mail
  // dated exactly at the floor is not below it and changes nothing.
  const cases = [
    ['read', { date: OLDER }, [true, false, false]],
    ['unread', { date: OLDER, unread: true }, [true, true, false]],
    ['starred', { date: OLDER, isStarred: true }, [true, false, true]],
    ['at the floor', { date: FLOOR, unread: true }, [false, false, false]],
    ['without a date', { date: 'soon' }, [false, false, false]],
  ] as const
  const oldest = createOldestAddedDates()
  const plain = { unread: false, isStarred: false }
  for (const [folderId, email] of cases) {
    for (const save of [
      storage.saveFolderCursor,
      storage.saveUnreadFolderCursor,
      storage.saveFlaggedFolderCursor,
    ])
      await save('a', folderId, { hasMore: false, syncedOldestDateTs: Date.parse(FLOOR) })
    _accumulateAddedDate(oldest, folderId, { ...plain, ...email })
    // A later date above the floor must not replace the older one, and alone it must not rearm
    // anything.
    _accumulateAddedDate(oldest, folderId, { ...plain, date: '2025-07-01T00:00:00Z' })
  }
  // This folder has no cursor, and rearming must not create one.
  _accumulateAddedDate(oldest, 'never pulled', { ...plain, date: OLDER })
  await _rearmHasMoreForBelowFloorAdds(sync, 'a', oldest)

  const reads = [storage.getFolderCursor, storage.getUnreadFolderCursor, storage.getFlaggedFolderCursor]
  for (const [folderId, , expected] of cases) {
    const cursors = await Promise.all(reads.map(read => read('a', folderId)))
    expect(
      cursors.map(cursor => cursor?.hasMore),
      folderId,
    ).toEqual(expected)
  }
  expect(await storage.getFolderCursor('a', 'never pulled')).toBeNull()
})
