/*
 * Runs 2,000 random writes against a store and then checks that the derived data still agrees with
 * the messages. A seeded generator picks the operation and its arguments from small fixed sets, so
 * that the writes keep hitting the same messages. At the end the folder counters are recounted,
 * and STRAYS looks for bodies, folder rows and search entries that have lost their message.
 */
import { expect, test } from 'vitest'
import { openOpQueue } from '#tests/support/open-op-queue.ts'
import { type SeededRandom, seededRandom } from '#tests/support/seeded-random.ts'

const ACCOUNTS = ['imap-a@post.example', 'outlook-b@post.example']
const FOLDERS = ['INBOX', 'Work', 'Trash', 'Drafts']
const IDS = Array.from({ length: 40 }, (_, n) => `m${n}`)
const THREADS = ['t0', 't1', 't2', 't3', 't4', 't5', 't6']

type Opened = ReturnType<typeof openOpQueue>

/**
 * Can be empty: with four folders at 0.4 each, about 13% of the lists are (0.6 to the fourth
 * power), which covers messages that lie in no folder.
 */
const someFolders = (random: SeededRandom) => FOLDERS.filter(() => random.chance(0.4))

/**
 * Spreading false adds nothing, so the last two fields are absent, not false, when their chance
 * fails.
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

/** Every operation that changes messages or where they lie. */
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
    // Sets folders only for a cached message, though the account is drawn without regard to the
    // message's own.
    if (mail.getEmail(id)) mail.setEmailFolders(id, random.pick(ACCOUNTS), someFolders(random))
  },
  ({ mail }, random) => mail.confirmDraftUpsert(random.pick(IDS), random.pick(IDS), null),
  ({ mail }, random) =>
    mail.confirmImapMove(random.pick(IDS), random.pick(IDS), ACCOUNTS[0] ?? '', random.pick(FOLDERS)),
  ({ mail }, random) =>
    mail.pullDownSyncedOldestDate(
      random.pick(ACCOUNTS),
      random.pick(FOLDERS),
      Date.UTC(2026, 0, random.below(20)),
    ),
]

/**
 * IS NOT matters in the third part: if no message has the entry's rowid, the subquery gives NULL,
 * and a plain <> would then drop the stray instead of listing it.
 */
const STRAYS = `
  SELECT 'body ' || email_id FROM email_bodies WHERE email_id NOT IN (SELECT id FROM emails)
  UNION ALL SELECT 'folder ' || email_id FROM email_folders WHERE email_id NOT IN (SELECT id FROM emails)
  UNION ALL SELECT 'entry ' || email_id FROM email_fts WHERE email_id IS NOT (SELECT id FROM emails WHERE emails.rowid = email_fts.rowid)
  UNION ALL SELECT 'message ' || id FROM emails WHERE emails.rowid NOT IN (SELECT rowid FROM email_fts)`

test.each([1, 2])(
  'whatever is written in whatever order, badges and search stay with the messages (%i)',
  seed => {
    const random = seededRandom(seed)
    const opened = openOpQueue()
    const places = ACCOUNTS.flatMap(account => FOLDERS.map(folder => [account, folder] as const))
    for (let call = 0; call < 2_000; call++) {
      random.pick(WRITES)(opened, random)
      const [account, folder] = random.pick(places)
      // The results are ignored. Reading between writes makes the counters face later changes
      // after they have been used.
      opened.mail.countUnreadInFolder(account, folder)
      opened.mail.countDraftsInFolder(account, folder)
    }
    const drifted = places.filter(place => opened.mail.calibrateFolderCounters(...place).drifted)
    expect(drifted).toEqual([])
    expect(opened.values(STRAYS)).toEqual([])
    // Guards against an empty pass: with no messages left, the checks above would prove little.
    expect(opened.values('SELECT count(*) > 5 FROM emails')).toEqual([1])
  },
)
