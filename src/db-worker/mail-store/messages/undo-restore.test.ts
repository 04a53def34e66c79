/*
 * Checks that mail comes back into a folder when a removal is undone, both through undoRemovals of
 * the queue and by calling restoreForUndo directly. Before each test a new queue and store are
 * opened and joined by attachUndoRestorer, then filled with m0, m1 and m2 of one conversation,
 * dated 3, 2 and 1 January, of which m0 and m1 are unread. The tests then compare lists, counters
 * and reported changes.
 */
import { beforeEach, expect, test } from 'vitest'
import { change, type OpenedQueue, openOpQueue } from '#tests/support/queue/open-op-queue.ts'
import { attachUndoRestorer } from '../../op-queue/take-back.ts'
import { createMailStore } from '../mail-store.ts'

let opened: OpenedQueue

beforeEach(() => {
  opened = openOpQueue()
  opened.mail.setOpQueueOverlay(opened.queue)
  attachUndoRestorer(opened.queue, opened.mail)
  const dates = [3, 2, 1].map(day => new Date(Date.UTC(2026, 0, day)).toISOString())
  for (const [index, date] of dates.entries()) {
    opened.mail.setEmail({ id: `m${index}`, accountId: 'a', threadId: 't', date, unread: index < 2 }, [
      'INBOX',
      'Label',
    ])
  }
})

const listed = () => opened.mail.getEmailsForFolder('a', 'INBOX').emails.map(({ id }) => id)

/** The archive has reached the server and left the queue. */
const archived = (folderId = 'INBOX') => {
  const { opId } = opened.queue.enqueue(change('archive', {}, { emailId: 'm1', sourceFolder: 'INBOX' }))
  opened.store.connection.exec(`UPDATE op_queue SET status = 'running'`)
  opened.mail.removeEmailFromFolder('m1', 'a', 'INBOX')
  // No message 'gone' is cached, so restoreOne has to pass over it without failing the restore of
  // m1.
  return {
    opId,
    reverses: [change('move', { targetFolderId: 'INBOX', restoreFolderId: 'INBOX' }, { emailId: 'm1' })],
    reverseIfMissing: true,
    restore: { accountId: 'a', folderId, emailIds: ['m1', 'gone', ''] },
  }
}

test('undoing an archive shows the message at its former place, and reports its unread flag once', () => {
  expect(opened.mail.countUnreadInFolder('a', 'INBOX')).toBe(2)
  const target = archived()
  expect([listed(), opened.mail.countUnreadInFolder('a', 'INBOX')]).toEqual([['m0', 'm2'], 1])
  // The count of INBOX goes from 1 back to 2, hence a change of 1. The message was stored under
  // Label too, which must not be reported.
  const change = { emailId: 'm1', accountId: 'a', folderId: 'INBOX', unread: 1 }
  expect(opened.queue.undoRemovals([target])).toMatchObject([{ outcome: 'reversed', restoreDelta: [change] }])
  expect([listed(), opened.mail.countUnreadInFolder('a', 'INBOX')]).toEqual([['m0', 'm1', 'm2'], 2])
  expect(opened.mail.calibrateFolderCounters('a', 'INBOX').drifted).toBe(false)
  // A second restore finds m1 already mapped, so the counts before and after cancel out and
  // nothing is reported.
  expect(opened.mail.restoreForUndo(target.restore)).toEqual([])
})

test('undoing the removal of a conversation reports each unread member once', () => {
  opened.mail.removeThreadFromFolder('t', 'a', 'INBOX')
  // With the folder rows gone, the restore can rely only on the messages themselves, and m0 now
  // has a date that cannot be parsed.
  opened.store.connection.exec(
    `DELETE FROM email_folders; UPDATE emails SET date = 'some day' WHERE id = 'm0'`,
  )
  const changes = opened.mail.restoreForUndo({ accountId: 'a', folderId: 'INBOX', threadId: 't' })
  expect(changes.map(({ emailId, unread }) => [emailId, unread])).toEqual([
    ['m0', 1],
    ['m1', 1],
  ])
  // m2 lies at exactly this time, and the comparison is strict, so it is left out.
  expect(
    opened.mail.getFolderEmailIdsAfter('a', 'INBOX', Date.UTC(2026, 0, 1)).map(({ emailId }) => emailId),
  ).toEqual(['m1'])
  // For want of a readable date m0 is placed at the clock's time. That is no later than 1 January,
  // so m0 is missing from the list above as well.
  expect(opened.mail.getFolderCoverageOldest('a', 'INBOX')).toBe(opened.clock.now)
  expect(opened.mail.getFolderCoverageOldest('a', 'Work')).toBeNull()
})

test('when restoring fails, neither the reverse change nor the folder is written', () => {
  const target = archived()
  // Created only after the setup, which itself has to insert folder rows.
  opened.store.connection.exec(`
    CREATE TRIGGER full BEFORE INSERT ON email_folders BEGIN SELECT raise(ABORT, 'disk full'); END`)
  const before = opened.lines('*')
  expect(() => opened.queue.undoRemovals([target])).toThrow('disk full')
  expect([opened.lines('*'), listed()]).toEqual([before, ['m0', 'm2']])
})

test("refuses Outlook's names in place of a folder id: with an error in development, silently for users", () => {
  const request = { accountId: 'a', folderId: 'inbox', emailIds: ['m1'] }
  expect(opened.mail.restoreForUndo(request)).toEqual([])
  expect(opened.logLines.at(-1)).toContain(
    'rejected literal wellKnownName email_id:m1 account_id:ca978112ca1b folder_id:inbox',
  )
  const quiet = () => {}
  const log = { debug: quiet, info: quiet, warn: quiet, error: quiet }
  // The second store opens the same folder, and needs m1 from it: restoreOne reaches the refusal
  // only for a cached message.
  opened.mail.close()
  const mail = createMailStore({ baseDir: opened.folder, log, isProduction: false, emailsWritten: quiet })
  mail.open('ada')
  expect(() => mail.restoreForUndo(request)).toThrow('rejected literal wellKnownName')
  mail.close()
})
