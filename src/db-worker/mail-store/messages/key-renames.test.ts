/*
 * Checks that changing a message's id loses nothing that refers to it: body, search entry, unsaved
 * text, queued changes, snooze and folder counts. Each test fills a newly opened store through
 * `put`, `wait` or plain SQL, confirms a save or a move, and then reads back both the public
 * results and the tables. The two main tests run twice, since the new id may be free, so that the
 * row is renamed, or already taken by what the sync stored, so that two rows are merged. The last
 * test covers the query that pairs a message being sent with its sent copy.
 */
import { beforeEach, expect, test } from 'vitest'
import { type OpenedStore, openStore, queuedChange } from '#tests/support/open-mail-store.ts'

const IMAP = 'imap-ada@post.example'

let opened: OpenedStore

beforeEach(() => {
  opened = openStore()
})

/**
 * The fields in `email` come last and so override the defaults. `bypassPendingGuard` lets a write
 * through even under an id that was replaced; tests that expect such a write to be dropped call
 * `setEmail` or `setEmails` without it.
 */
const put = (id: string, email: object, folders: readonly string[] = ['Drafts']) =>
  opened.mail.setEmail({ id, accountId: IMAP, date: '2026-01-01T00:00:00.000Z', ...email }, folders, {
    bypassPendingGuard: true,
  })

const wait = (...change: Parameters<typeof queuedChange>) =>
  opened.insert('op_queue', queuedChange(...change))

const found = (word: string) => opened.values('SELECT email_id FROM email_fts WHERE email_fts MATCH ?', word)

const placesOf = (id: string) => opened.mail.getFoldersForEmails(IMAP, [id]).get(id)

test.each(['before', 'after'])('a draft made offline gets its server id, %s the sync has it', order => {
  put('temporary', { isDraft: true, unread: true, subject: 'lamp', textBody: 'Oil' })
  opened.mail.setPendingDraft('temporary', IMAP, { subject: 'lamp' })
  // Unsaved text already stands under the new id. The rename has to replace it and the merge to
  // delete it first, or the two entries would collide.
  opened.mail.setPendingDraft('served', IMAP, { subject: 'left over' })
  wait('draft-upsert', {}, { account_id: IMAP, email_id: 'temporary', status: 'running' })
  // Runs before 'served' is stored, so in the 'after' case only the old row is being sent and the
  // merge must carry that state over.
  opened.store.connection.exec(`UPDATE emails SET draft_state = 'sending', sending_since = 'now'`)
  if (order === 'after') put('served', { isDraft: true, subject: 'lamp' })
  expect(opened.mail.countDraftsInFolder(IMAP, 'Drafts')).toBe(order === 'after' ? 1 : 0)

  expect(opened.mail.confirmDraftUpsert('temporary', 'served', 'd1')).toBe(true)
  expect(opened.mail.queryEmails()).toMatchObject([
    { id: 'served', draftId: 'd1', draftState: 'sending', sendingSince: 'now' },
  ])
  expect(opened.mail.getEmail('served')?.textBody).toBe('Oil')
  expect([found('lamp'), found('Oil'), placesOf('served')]).toEqual([['served'], ['served'], ['Drafts']])
  // The queued save follows the draft to its new id. As it is already running, it does not count
  // as a newer save that waits, so the unsaved text may go.
  expect(opened.values('SELECT email_id FROM op_queue')).toEqual(['served'])
  expect(opened.mail.listPendingDrafts(IMAP)).toEqual([])
  expect(opened.mail.calibrateFolderCounters(IMAP, 'Drafts').drifted).toBe(false)

  opened.mail.setPendingDraft('served', IMAP, { subject: 'again' })
  expect(opened.mail.confirmDraftUpsert(null, 'served', 'd2')).toBe(true)
  expect([opened.mail.getEmail('served')?.draftId, opened.mail.listPendingDrafts(IMAP)]).toEqual(['d2', []])
  // No row has the id 'gone', so the rename changes nothing and meets no conflict with 'served'.
  // The result is false, although a message with the new id exists.
  expect(opened.mail.confirmDraftUpsert('gone', 'served', null)).toBe(false)

  // A page that was read before the last save. The user's text is stored all the same.
  opened.mail.confirmDraftUpsert('served', 'served again', 'd2')
  const email = { id: 'served', accountId: IMAP, isDraft: true }
  expect(opened.mail.setEmails([{ email, folders: ['Drafts'] }])).toEqual([])
  put('served', { isDraft: true })
  expect(opened.mail.queryEmails()).toHaveLength(2)
})

test('when a confirmation cannot be written, the draft still opens with its unsaved text', () => {
  put('temporary', { isDraft: true })
  opened.mail.setPendingDraft('temporary', IMAP, { subject: 'lamp' })
  // The unsaved text is deleted after the rename, in the same transaction. Failing at this step
  // shows that the rename is undone too.
  opened.store.connection.exec(`
    CREATE TRIGGER full BEFORE DELETE ON draft_pending BEGIN SELECT raise(ABORT, 'disk full'); END`)
  expect(() => opened.mail.confirmDraftUpsert('temporary', 'served', 'd1')).toThrow('disk full')
  expect(opened.mail.getPendingDraft('temporary')?.payload).toEqual({ subject: 'lamp' })
  expect(opened.values('SELECT id FROM emails')).toEqual(['temporary'])
})

test.each(['before', 'after'])('IMAP mail keeps everything when it moves, %s the sync has it', order => {
  // The thread id equals the message id, which marks a conversation named after its only message.
  // Only then does a move rename the conversation as well.
  put('imap:1', { threadId: 'imap:1', subject: 'lamp', textBody: 'Oil', unread: true, labels: ['A'] }, [
    'INBOX',
    'Work',
  ])
  const change = { account_id: IMAP, thread_id: 'imap:1' }
  wait('thread-archive', { threadId: 'imap:1' }, change)
  // `json_extract` fails on malformed JSON, and that would stop the whole move. The query tests
  // `json_valid` first, so this payload stays as it is while its `thread_id` column still changes.
  wait('thread-archive', {}, { ...change, payload_json: 'damaged' })
  wait('star', { isStarred: true }, { account_id: IMAP, email_id: 'imap:1' })
  opened.insert('thread_snooze', { account_id: IMAP, thread_id: 'imap:1', state: 'snoozed', updated_at: 1 })
  expect(opened.mail.countUnreadInFolder(IMAP, 'Archive')).toBe(0)
  if (order === 'after') put('imap:2', { threadId: 'other', subject: 'keeper' }, ['Archive'])

  expect(opened.mail.confirmImapMove('imap:1', 'imap:2', IMAP, 'Archive')).toBe(true)
  // In a merge the row from the server keeps its own subject, while labels and body come from the
  // old one.
  const subject = order === 'after' ? 'keeper' : 'lamp'
  expect(opened.mail.queryEmails()).toMatchObject([{ id: 'imap:2', subject, labels: ['A'] }])
  expect(opened.mail.getEmail('imap:2')).toMatchObject({ textBody: 'Oil', hasFullBody: true })
  expect([found(subject), found('Oil'), placesOf('imap:2')]).toEqual([['imap:2'], ['imap:2'], ['Archive']])
  expect(opened.mail.calibrateFolderCounters(IMAP, 'Archive').drifted).toBe(false)
  // `join` turns null into an empty string: a change to a conversation has no `email_id` and
  // begins with a space, and the star has no `thread_id`, hence its two spaces.
  expect(
    opened
      .rows(`SELECT email_id, thread_id, payload_json FROM op_queue`)
      .map(row => Object.values(row).join(' ')),
  ).toEqual([
    ' imap:2 {"apply":{"threadId":"imap:2"}}',
    ' imap:2 damaged',
    'imap:2  {"apply":{"isStarred":true}}',
  ])
  expect(opened.values('SELECT thread_id FROM thread_snooze')).toEqual(['imap:2'])

  // A page of its old folder that was read before the move.
  const email = { id: 'imap:1', accountId: IMAP, date: '2026-01-01T00:00:00.000Z', unread: true }
  expect(opened.mail.setEmails([{ email, folders: ['INBOX'] }])).toEqual([])
  opened.mail.setEmail(email, ['INBOX'])
  expect(opened.values('SELECT id FROM emails')).toEqual(['imap:2'])
})

test('a draft and a waiting message still refer to a quoted IMAP message and its files after that has moved', () => {
  const files = (originMessageId: string) => ({ attachments: [{ originMessageId }] })
  put('imap:1', {}, ['INBOX'])
  put('draft', { isDraft: true, replyToMessageId: 'imap:1', ...files('imap:1') })
  // Ids are replaced together with their JSON quotes. The text "imap:1" with its closing quote
  // does not occur in "imap:12", so this draft must stay unchanged.
  put('other', { isDraft: true, ...files('imap:12') })
  opened.mail.setPendingDraft('draft', IMAP, files('imap:1'))
  wait('send', { composeData: files('imap:1') }, { account_id: IMAP })
  opened.mail.confirmImapMove('imap:1', 'imap:2', IMAP, 'Archive')
  expect(['draft', 'other'].map(id => opened.mail.getEmail(id)?.attachments)).toEqual([
    files('imap:2').attachments,
    files('imap:12').attachments,
  ])
  expect(opened.mail.getEmail('draft')?.replyToMessageId).toBe('imap:2')
  expect(opened.mail.getPendingDraft('draft')?.payload).toEqual(files('imap:2'))
  expect(opened.values('SELECT payload_json FROM op_queue')).toEqual([
    JSON.stringify({ apply: { composeData: files('imap:2') } }),
  ])
})

test('a move that cannot be confirmed changes nothing', () => {
  put('imap:1', {}, ['INBOX'])
  opened.mail.setEmail({ id: 'imap:3', accountId: 'imap-b@post.example' }, ['INBOX'])
  // In order: the same id twice, an account that is not IMAP, no folder, an account that does not
  // own the message, a new id held by another account, and an unknown message. Each is refused
  // before the first write.
  const refused = [
    ['imap:1', 'imap:1', IMAP, 'Archive'],
    ['imap:1', 'imap:2', 'gmail-ada@post.example', 'Archive'],
    ['imap:1', 'imap:2', IMAP, ''],
    ['imap:1', 'imap:2', 'imap-b@post.example', 'Archive'],
    ['imap:1', 'imap:3', IMAP, 'Archive'],
    ['gone', 'imap:2', IMAP, 'Archive'],
  ] as const
  for (const [from, to, account, folder] of refused) {
    expect([from, to, opened.mail.confirmImapMove(from, to, account, folder)]).toEqual([from, to, false])
  }
  expect([opened.values('SELECT id FROM emails'), placesOf('imap:1')]).toEqual([
    ['imap:1', 'imap:3'],
    ['INBOX'],
  ])
})

test('finds the sent copy of a message that is being sent, with or without brackets around its Message-ID', () => {
  put('own', { messageId: '<1@post.example>' }, ['Sent'])
  put('draft', { isDraft: true, messageId: '2@post.example' })
  put('unsent', { isDraft: true, messageId: '' })
  expect(opened.mail.listSendConfirmCandidates()).toEqual([])
  // Marks only the three rows stored so far; the copies added below are not being sent themselves.
  opened.store.connection.exec(`UPDATE emails SET draft_state = 'sending'`)
  put('copy', { messageId: '<2@post.example>' }, ['Sent'])
  // Has an empty Message-ID like 'unsent'. Without the check for empty ids the query would pair
  // these two.
  put('other', { messageId: '', isDraft: false }, ['Sent'])
  opened.mail.setEmail({ id: 'foreign', accountId: 'b', messageId: '2@post.example' }, ['Sent'])
  const row = { accountId: IMAP, sendingSince: null }
  expect(opened.mail.listSendConfirmCandidates()).toEqual([
    { ...row, id: 'own', messageId: '<1@post.example>', sentRowId: null },
    { ...row, id: 'draft', messageId: '2@post.example', sentRowId: 'copy' },
  ])
})
