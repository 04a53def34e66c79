/*
 * Runs long random sequences of writes against one opened store and its queue, then checks that
 * the counters, the search index and the tables still agree. The arguments of the operations in
 * `WRITES` come from small pools of accounts, folders, ids and threads. The test picks one
 * operation at a time, so later ones meet whatever rows and counters the earlier ones left. The
 * choices come from one seeded source, so a failing seed can be run again.
 */
import { expect, test } from 'vitest'
import { change, openOpQueue } from '#tests/support/queue/open-op-queue.ts'
import { type SeededRandom, seededRandom } from '#tests/support/seeded-random.ts'
import { attachUndoRestorer } from '../../op-queue/take-back.ts'

/**
 * Small pools make calls collide, so the same message is written, moved and deleted repeatedly.
 * Account and id are picked independently, so one message can get folders under both accounts.
 */
const ACCOUNTS = ['imap-a@post.example', 'outlook-b@post.example']
const FOLDERS = ['INBOX', 'Work', 'Trash', 'Drafts']
/**
 * Odd numbers give ids such as `imap:v2:1`, even ones ids such as `m2`, so code that treats IMAP
 * ids differently meets both kinds.
 */
const IDS = Array.from({ length: 40 }, (_, n) => (n % 2 ? `imap:v2:${n}` : `m${n}`))
const THREADS = ['t0', 't1', 't2', 't3', 't4', 't5', 't6']

type Opened = ReturnType<typeof openOpQueue>

const someFolders = (random: SeededRandom) => FOLDERS.filter(() => random.chance(0.4))

/**
 * Spreading a failed chance adds no key, so the record then lacks `unreadUntrusted` or `textBody`
 * instead of carrying false. Message-IDs are built from the same 40 ids, so several messages can
 * share one.
 */
const randomEmail = (random: SeededRandom) => ({
  id: random.pick(IDS),
  accountId: random.pick(ACCOUNTS),
  threadId: random.pick(THREADS),
  messageId: `<${random.pick(IDS)}@post.example>`,
  subject: random.pick(['lamp', 'oil']),
  date: new Date(Date.UTC(2026, 0, 1 + random.below(20))).toISOString(),
  unread: random.chance(),
  isDraft: random.chance(0.2),
  ...(random.chance(0.3) && { unreadUntrusted: true }),
  ...(random.chance(0.3) && { textBody: 'keeper' }),
})

/** All operations that change messages or their folders. */
const WRITES: readonly ((opened: Opened, random: SeededRandom) => unknown)[] = [
  ({ mail }, random) => mail.setEmail(randomEmail(random), someFolders(random)),
  ({ mail }, random) =>
    mail.setEmails(
      Array.from({ length: 5 }, () => ({ email: randomEmail(random), folders: someFolders(random) })),
    ),
  ({ mail }, random) => mail.updateEmail(random.pick(IDS), { unread: random.chance() }),
  ({ mail }, random) => mail.deleteEmail(random.pick(IDS)),
  ({ mail }, random) => {
    const id = random.pick(IDS)
    // `STRAYS` reports folder rows without a message, so folders are set only for an id that is
    // stored at this point.
    if (mail.getEmail(id)) mail.setEmailFolders(id, random.pick(ACCOUNTS), someFolders(random))
  },
  ({ mail }, random) => mail.confirmDraftUpsert(random.pick(IDS), random.pick(IDS), null),
  ({ mail }, random) =>
    mail.confirmImapMove(random.pick(IDS), random.pick(IDS), ACCOUNTS[0] ?? '', random.pick(FOLDERS)),
  ({ mail }, random) => mail.patchEmailMeta(random.pick(IDS), { unread: random.chance() }),
  ({ mail }, random) =>
    mail.patchEmail(random.pick(IDS), {
      is_read: random.chance(),
      is_draft: random.chance(0.2),
      subject: random.pick(['lamp', 'oil']),
      ...(random.chance() && {
        added_folder_ids: someFolders(random),
        removed_folder_ids: someFolders(random),
      }),
      ...(random.chance(0.2) && { folder_id: random.pick(FOLDERS) }),
      ...(random.chance(0.2) && { date: new Date(Date.UTC(2026, 0, 1 + random.below(20))).toISOString() }),
    }),
  ({ mail }, random) => {
    const place = [random.pick(IDS), random.pick(ACCOUNTS), random.pick(FOLDERS)] as const
    const removed = mail.removeEmailFromFolderReturning(...place)
    // Puts the row back only sometimes, and with a fixed date, so the counters have to follow a
    // lone removal as well as a removal and return.
    if (removed && random.chance()) mail.restoreEmailFolderRow({ ...removed, dateTs: Date.UTC(2026, 0, 5) })
  },
  ({ mail }, random) =>
    mail.removeThreadFromFolder(random.pick(THREADS), random.pick(ACCOUNTS), random.pick(FOLDERS)),
  ({ mail }, random) =>
    mail.relocateThreadToFolder(
      random.pick(THREADS),
      random.pick(ACCOUNTS),
      random.pick(FOLDERS),
      random.pick([...FOLDERS, null]),
      {
        [random.pick(IDS)]: {
          id: random.pick(IDS),
          folderId: random.pick(FOLDERS),
          didMove: random.chance(),
        },
      },
    ),
  ({ mail }, random) =>
    mail.restoreThreadToFolder(
      random.pick(THREADS),
      random.pick(ACCOUNTS),
      random.pick(FOLDERS),
      random.pick([null, Date.UTC(2026, 0, 9)]),
    ),
  ({ mail }, random) => {
    const [accountId, threadId] = [random.pick(ACCOUNTS), random.pick(THREADS)]
    const state = random.pick(['snoozed', 'resurfaced'] as const)
    const effectiveSortAt = state === 'resurfaced' ? new Date(Date.UTC(2026, 0, 15)).toISOString() : null
    const cycle = { snoozedAt: null, snoozedUntil: 'x', version: null, resurfacedAt: null }
    mail.upsertThreadSnooze({ accountId, threadId, state, effectiveSortAt, ...cycle })
    mail.reapplySnoozeHides(accountId, 'INBOX')
    mail.reapplyResurfaceSortFloors(accountId, 'INBOX')
  },
  ({ queue }, random) => {
    const [accountId, folderId] = [random.pick(ACCOUNTS), random.pick(FOLDERS)]
    const emailIds = [random.pick(IDS), random.pick(IDS)]
    const { opId } = queue.enqueue(
      change('archive', {}, { accountId, emailId: emailIds[0] ?? null, sourceFolder: folderId }),
    )
    const reverses = [
      change(
        'move',
        { targetFolderId: folderId, restoreFolderId: folderId },
        { accountId, emailId: emailIds[0] ?? null },
      ),
    ]
    // Once the operation has left the queue, the undo cannot find it there; `reverseIfMissing` and
    // `reverses` are for that case. `restore` names both picked ids, although the operation was
    // for the first.
    if (random.chance()) queue.remove(opId)
    queue.undoRemovals([
      { opId, reverses, reverseIfMissing: true, restore: { accountId, folderId, emailIds } },
    ])
  },
  ({ mail }, random) => {
    const [account, folder] = [random.pick(ACCOUNTS), random.pick(FOLDERS)]
    mail.applyFolderReadToCache(account, folder)
  },
  ({ mail }, random) => mail.updateEmailBody(random.pick(IDS), { textBody: random.pick(['', 'keeper']) }),
  ({ mail }, random) => mail.upsertBodyForPrefetch(random.pick(IDS), null, 'keeper'),
  ({ mail }, random) =>
    mail.pullDownSyncedOldestDate(
      random.pick(ACCOUNTS),
      random.pick(FOLDERS),
      Date.UTC(2026, 0, random.below(20)),
    ),
]

/**
 * Lists rows that have lost their partner as a kind and an id, such as `body m2`. Search entries
 * belong to messages by rowid, so a message stored again under another rowid shows up too. The
 * third part needs `IS NOT`: when no message has that rowid the subquery gives null, and `<>`
 * would then drop the entry instead of reporting it.
 */
const STRAYS = `
  SELECT 'body ' || email_id FROM email_bodies WHERE email_id NOT IN (SELECT id FROM emails)
  UNION ALL SELECT 'folder ' || email_id FROM email_folders WHERE email_id NOT IN (SELECT id FROM emails)
  UNION ALL SELECT 'entry ' || email_id FROM email_fts WHERE email_id IS NOT (SELECT id FROM emails WHERE emails.rowid = email_fts.rowid)
  UNION ALL SELECT 'message ' || id FROM emails WHERE emails.rowid NOT IN (SELECT rowid FROM email_fts)`

test.each([1, 2])('badges and search are right after random writes in any order (%i)', seed => {
  const random = seededRandom(seed)
  const opened = openOpQueue()
  attachUndoRestorer(opened.queue, opened.mail)
  const places = ACCOUNTS.flatMap(account => FOLDERS.map(folder => [account, folder] as const))
  for (let call = 0; call < 1_500; call++) {
    random.pick(WRITES)(opened, random)
    const [account, folder] = random.pick(places)
    // Counts are read between the writes and not just at the end, so reads and writes alternate
    // across the eight places.
    opened.mail.countUnreadInFolder(account, folder)
    opened.mail.countDraftsInFolder(account, folder)
  }
  const drifted = places.filter(place => opened.mail.calibrateFolderCounters(...place).drifted)
  expect(drifted).toEqual([])
  expect(opened.values(STRAYS)).toEqual([])
  // An almost empty database would pass the checks above without proving much, so more than five
  // messages must be left.
  expect(opened.values('SELECT count(*) > 5 FROM emails')).toEqual([1])
})
