/*
 * Runs the mail actions against an opened mail store whose worker fibers are removed, then reads
 * back what each action left behind. A test puts messages in the cache, calls actions through
 * `ops`, and compares the outbox rows with the recorded refreshes, usage events, log lines and
 * merge hints. Since nothing takes rows out of the queue, their order and payload show how the
 * actions merged, dropped or held changes. The snooze gate is set outside the opened store, so a
 * test that turns it on also registers a reset.
 */
import { expect, test, vi } from 'vitest'
import { IMAP_REMOVAL_UNDO_HOLD_MS } from '#shared/mail/limits.ts'
import { GROUP_OP_UNSUPPORTED_CODE, SNOOZE_IMMOVABLE_CODE } from '#shared/mail/refusals.ts'
import { configureSnoozeGate } from '#shared/mail/snooze.ts'
import { maskPrivateWords } from '#shared/telemetry/private-words.ts'
import type { OpsReductionHint } from '#shared/types/op-queue.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openOpsMail } from '#tests/support/queue/open-ops-mail.ts'
import { parsePayload } from '../op-payload.ts'

/**
 * Date of each cached message. The folder mask test uses the same instant as its watermark, so
 * there the messages lie exactly on the boundary and still count as covered.
 */
const RECEIVED = '2026-01-01T00:00:00.000Z'
const IMAP = 'imap-ada@mail.test'
/**
 * A message counts as a group post because the cache has it in this folder, not because an action
 * names the folder as its source.
 */
const GROUP = 'group-team'

/** Starts the queue without a worker, so the rows stay as the actions have written them. */
const openActions = async () => {
  // Filled by the queue callback when a new change replaces waiting ones. It is one array for the
  // whole test, so hints add up over successive actions.
  const hints: OpsReductionHint[] = []
  const opened = await openOpsMail({ queue: { onReductionMerged: hint => hints.push(hint) } })
  for (const { id } of opened.accounts) await opened.ops.removeFiber(id)
  const outlookBox = opened.mail.of('outlook')
  return {
    ...opened,
    hints,
    gmail: opened.mail.of('gmail').accountId,
    outlook: outlookBox.accountId,
    outlookInbox: outlookBox.folderId('inbox'),
    /** Stores unread messages in the cache. Each is a conversation of its own unless one is named. */
    async put(accountId: string, folders: readonly string[], ids: readonly string[], threadId?: string) {
      // Without `threadId` the message id serves as the conversation id, so `put(a, f, ['m'])`
      // stores conversation `m`.
      const emailOf = (id: string) => ({
        id,
        accountId,
        threadId: threadId ?? id,
        date: RECEIVED,
        unread: true,
      })
      await opened.storage.setEmails(ids.map(id => ({ email: emailOf(id), folders })))
      // The first folder becomes the source of the later action. With `['Label_1', 'INBOX']` the
      // message is removed from the label while the cache also has it in the inbox.
      return ids.map(emailId => ({ accountId, emailId, sourceFolder: folders[0] ?? '' }))
    },
    // The parsed payload is spread last, so its fields win over columns of the same name and tests
    // can read `apply` directly.
    rows: async () => (await opened.queue.listOutbox()).map(op => ({ ...op, ...parsePayload(op) })),
    // Rows for a conversation or a folder have no `emailId` and show as a dash, for example
    // `thread-trash -`.
    lines: async () => (await opened.queue.listOutbox()).map(op => `${op.opType} ${op.emailId ?? '-'}`),
  }
}

const numbered = (prefix: string, count: number) => Array.from({ length: count }, (_, n) => `${prefix}${n}`)

/**
 * The gate accepts a promise too: the async callback adopts it, so a promise that never settles
 * keeps the gate without an answer.
 */
const setSnoozeFeature = (isEnabled: boolean | Promise<boolean>) =>
  configureSnoozeGate(async () => isEnabled, { debug() {}, info() {}, warn() {}, error() {} })

test('a large selection drops its group posts, and needs one probe, one event and one refresh for each folder', async () => {
  // Of the 1000 selected messages 5 are group posts, which leaves 500 + 495 = 995 rows. Posts sit
  // in the middle of the selection, so the comparison of ids also shows that dropping them keeps
  // the order of the rest.
  const { ops, put, gmail, rows, storageCalls, bridge, refreshes, usageEventsNamed } = await openActions()
  const items = [
    ...(await put(gmail, ['INBOX'], numbered('inbox', 500))),
    ...(await put(gmail, [GROUP], numbered('post', 5))),
    ...(await put(gmail, ['Label_1', 'INBOX'], numbered('labelled', 495))),
  ]
  // Both spies still call the real methods; they only count the reads.
  const undoReads = vi.spyOn(bridge, 'listFolderIdsForEmails')
  const snoozeReads = vi.spyOn(bridge, 'isSnoozeHidden')
  setSnoozeFeature(true)
  afterUse(() => setSnoozeFeature(false))
  const { opIds } = await ops.archiveBatch({ items, source: 'toolbar' })

  const queued = await rows()
  expect([opIds.length, queued.map(({ id }) => id)]).toEqual([995, opIds])
  // Mail taken from the inbox itself needs no undo note. The labelled mail was in the inbox
  // besides its source folder, and the undo has to know that.
  expect([queued[0]?.apply, queued.at(-1)?.apply]).toEqual([{}, { wasInInbox: true }])
  expect(storageCalls.filter(name => name === 'listGroupOwnedEmailIds')).toHaveLength(1)
  expect(undoReads).toHaveBeenCalledOnce()
  expect(snoozeReads).not.toHaveBeenCalled()
  // `toMatchObject` also compares the length of an array, so this proves that there was exactly
  // one event.
  expect(usageEventsNamed('mail_action')).toMatchObject([
    { action: 'archive', scope: 'batch', source: 'toolbar' },
  ])
  expect(usageEventsNamed('mail_group_op_refused')).toMatchObject([{ op_type: 'archive', scope: 'batch' }])
  expect(refreshes.map(({ folderId }) => folderId)).toEqual(['INBOX', 'Label_1'])
})

test('Gmail mail that is archived from a label leaves the list of the inbox as well, and returns with the undo', async () => {
  const { ops, put, gmail: accountId, refreshes } = await openActions()
  const [message, selected] = await put(accountId, ['Label_1', 'INBOX'], ['message', 'selected'])
  if (!message || !selected) throw new Error('no mail')
  // No cached message belongs to this conversation, because both messages above are conversations
  // of their own. The refresh of the inbox therefore cannot depend on cached members.
  const thread = { accountId, threadId: 'thread', sourceFolder: 'Label_1' }
  const removals = {
    message: () => ops.archive(message),
    selection: () => ops.archiveBatch({ items: [selected] }),
    conversation: () => ops.threadArchive(thread),
  }
  for (const [kind, remove] of Object.entries(removals)) {
    const { opIds } = await remove()
    // `splice(0)` empties the list while reading it, so the check after the undo sees only the
    // refreshes of the undo. `kind` is compared along with them to name the failing case.
    expect([kind, refreshes.splice(0).map(({ folderId }) => folderId)]).toEqual([kind, ['Label_1', 'INBOX']])
    await ops.undoRemoval({ opIds, kind: 'archive' })
    expect([kind, refreshes.splice(0).map(({ folderId }) => folderId)]).toEqual([kind, ['Label_1', 'INBOX']])
  }
})

test('a group post takes no change, a personal message in the view of a group does', async () => {
  const { ops, put, outlook: accountId, outlookInbox, lines, refreshes } = await openActions()
  await put(accountId, [GROUP], ['post'], 'mixed')
  await put(accountId, [outlookInbox], ['answer'], 'mixed')
  await put(accountId, [outlookInbox], ['personal'])
  // The source folder claims the inbox although the cache has the post in the group. The refusal
  // must follow the cache.
  const post = { accountId, emailId: 'post', threadId: 'mixed', sourceFolder: outlookInbox }
  const intoGroup = { ...post, emailId: 'personal', threadId: 'personal', targetFolderId: GROUP }
  const refused = [
    () => ops.markRead({ ...post, isRead: true }),
    () => ops.toggleStar({ ...post, isStarred: true }),
    () => ops.archive(post),
    () => ops.move({ ...post, targetFolderId: 'other' }),
    () => ops.move(intoGroup),
    () => ops.deleteEmail(post),
    () => ops.deleteEmail({ ...post, folderWellKnownName: 'deleteditems' }),
    () => ops.markSpam(post),
    () => ops.reportPhishing(post),
    () => ops.notSpam(post),
    () => ops.threadArchive(post),
    () => ops.threadTrash(post),
    () => ops.threadMove({ ...post, targetFolderId: 'other' }),
    () => ops.threadMove(intoGroup),
    () => ops.markFolderRead({ accountId, folderId: GROUP, watermarkDateTs: 1, clickedAt: 1 }),
  ]
  // The source text of the function is the assertion message, which tells the refused calls apart.
  for (const act of refused) await expect(act(), String(act)).rejects.toThrow(GROUP_OP_UNSUPPORTED_CODE)
  // A selection does not throw for a post. `splitByAccount` leaves it out, and an account with
  // nothing left gets no batch, so neither a row nor a refresh follows.
  await ops.markReadBatch({ items: [post], isRead: true })
  await ops.moveBatch({ items: [post], targetFolderId: 'other' })
  await ops.deleteBatch({ items: [post] })
  expect([await lines(), refreshes]).toEqual([[], []])

  // The reverse case: the source folder is the group, but the cache has the message in the inbox,
  // so it is accepted even though its conversation also holds a post.
  await ops.archive({ accountId, emailId: 'answer', sourceFolder: GROUP })
  expect(await lines()).toEqual(['archive answer'])
})

test('a snoozed conversation refuses every move, but can be deleted or reported', async () => {
  const { ops, put, gmail: accountId, outlook, storage, bridge, lines } = await openActions()
  setSnoozeFeature(true)
  afterUse(() => setSnoozeFeature(false))
  await put(accountId, ['INBOX'], ['m'], 't')
  const times = { snoozedAt: RECEIVED, snoozedUntil: '2099-01-01T00:00:00.000Z', resurfacedAt: null }
  await storage.upsertThreadSnooze({
    accountId,
    threadId: 't',
    state: 'snoozed',
    version: 1,
    effectiveSortAt: null,
    ...times,
  })
  const snoozed = { accountId, emailId: 'm', threadId: 't', sourceFolder: 'INBOX', targetFolderId: 'Label_1' }
  const awake = [await put(outlook, ['other'], ['awake']), await put(accountId, ['INBOX'], ['too'])].flat()
  // The snoozed message comes last, after mail of another account. Its refusal must still stop
  // that account's rows, which works because `prepareMoveOut` checks all batches before anything
  // is queued.
  const selection = { ...snoozed, items: [...awake, snoozed] }
  for (const name of ['archive', 'move', 'threadArchive', 'threadMove', 'archiveBatch', 'moveBatch'] as const)
    await expect(ops[name](selection), name).rejects.toThrow(SNOOZE_IMMOVABLE_CODE)
  expect(await lines()).toEqual([])

  await ops.markSpam(snoozed)
  await ops.deleteEmail(snoozed)
  await ops.threadTrash(snoozed)
  // Three calls leave two rows: the deletion takes the place of the spam report still waiting for
  // the same message.
  expect(await lines()).toEqual(['delete-soft m', 'thread-trash -'])

  setSnoozeFeature(false)
  await expect(ops.archive(snoozed)).resolves.toMatchObject({ opIds: [expect.any(String)] })
  setSnoozeFeature(true)
  // When the snooze state cannot be read, the archive goes ahead rather than being refused.
  bridge.isSnoozeHidden = () => Promise.reject(new Error('the database is away'))
  await expect(ops.archive(snoozed)).resolves.toMatchObject({ opIds: [expect.any(String)] })
})

test('mail is archived at once while the server has not told yet whether the user has snooze', async () => {
  const { ops, put, gmail: accountId, lines } = await openActions()
  // This promise never settles. An action that waited for the answer would hang until the test
  // times out.
  setSnoozeFeature(Promise.withResolvers<boolean>().promise)
  afterUse(() => setSnoozeFeature(false))
  const items = await put(accountId, ['INBOX'], ['m'])
  await ops.archiveBatch({ items })
  expect(await lines()).toEqual(['archive m'])
})

test('a change goes through when the probes for group posts and folder masks fail', async () => {
  const { ops, put, gmail: accountId, query, lines, logLines } = await openActions()
  await put(accountId, ['INBOX'], ['m'], 't')
  // Must come before the table is renamed. It puts a mask on the folder, with a watermark later
  // than the message, so that the removals below have a mask to look up.
  await ops.markFolderRead({ accountId, folderId: 'INBOX', watermarkDateTs: Date.now(), clickedAt: 1 })
  query('ALTER TABLE email_folders RENAME TO unreadable')
  const message = { accountId, emailId: 'm', threadId: 't', sourceFolder: 'INBOX' }
  await ops.archive(message)
  await ops.threadMove({ ...message, targetFolderId: 'Label_a' })
  // The archive has no `mark-read` row before it, as it would have if the mask could be read.
  expect(await lines()).toEqual(['mark-folder-read -', 'archive m', 'thread-move -'])
  expect(logLines.filter(line => line.includes('probe failed'))).toHaveLength(3)
})

test('only IMAP removals that can be undone are held, and a deletion for good has no receipt', async () => {
  const { ops, gmail, rows, refreshes, usageEventsNamed } = await openActions()
  const imap = (id: string) => ({ accountId: IMAP, emailId: id, threadId: id, sourceFolder: 'INBOX' })
  const inTrash = (id: string) => ({ ...imap(id), sourceFolder: 'Trash', folderWellKnownName: 'trash' })
  // Taken before the first action, so the hold of each later row ends at this time or after it.
  const heldUntil = Date.now() + IMAP_REMOVAL_UNDO_HOLD_MS
  const receipts = [await ops.deleteBatch({ items: [inTrash('a'), imap('b'), inTrash('c')] })]
  expect(usageEventsNamed('mail_action').map(({ action }) => action)).toEqual(['delete', 'delete_permanent'])
  // `b` goes to the trash, while `a` and `c` are deleted for good. `deleteBatch` queues the soft
  // deletions first, so the inbox leads although `a` was selected first.
  expect(refreshes.map(({ folderId }) => folderId)).toEqual(['INBOX', 'Trash'])
  receipts.push(
    await ops.archive(imap('d')),
    await ops.archiveBatch({ items: [imap('e')] }),
    await ops.deleteEmail(imap('f')),
    await ops.deleteEmail(inTrash('g')),
    await ops.threadArchive(imap('h')),
    await ops.threadTrash(imap('i')),
  )
  await ops.move({ ...imap('j'), targetFolderId: 'Archive' })
  await ops.markSpam(imap('k'))
  await ops.archive({ ...imap('l'), accountId: gmail })

  const held = (await rows()).filter(({ nextRetryAt }) => (nextRetryAt ?? 0) >= heldUntil)
  // Conversation rows `h` and `i` carry their id in `apply`. Missing are `a`, `c` and `g` (deleted
  // for good), `j` (moved), `k` (spam) and `l` (not IMAP).
  expect(held.map(({ emailId, apply }) => emailId ?? apply?.threadId).join('')).toBe('bdefhi')
  // The receipts were collected in the order of the calls, so their ids line up with the held
  // rows. The receipt for `g` adds no id.
  expect(receipts.flatMap(({ opIds }) => opIds)).toEqual(held.map(({ id }) => id))
})

test('a change that replaces waiting ones reports that, and refreshes the folders that they had changed', async () => {
  const {
    ops,
    put,
    outlook: accountId,
    outlookInbox,
    hints,
    rows,
    refreshes,
    storedIds,
  } = await openActions()
  const items = await put(accountId, ['junk'], ['m', 'n'])
  const message = { accountId, emailId: 'm' }
  await ops.markRead({ ...message, isRead: true })
  await ops.markRead({ ...message, isRead: false })
  await ops.toggleStarBatch({ items, isStarred: true })
  await ops.toggleStarBatch({ items, isStarred: false })
  // The star batch covers `m` and `n` but gives one hint, with the id of its first message and the
  // merged counts of both rows added up.
  expect(hints).toEqual([
    { ...message, opType: 'mark-read', mergedCount: 2 },
    { ...message, opType: 'star', mergedCount: 3 },
  ])

  // Clears the array in place, since the recorder keeps writing to this same array.
  refreshes.length = 0
  await ops.markSpam({ ...message, sourceFolder: outlookInbox })
  await ops.notSpam({ ...message, sourceFolder: 'junk' })
  expect(refreshes.map(({ folderId }) => folderId)).toEqual([outlookInbox, null])
  expect(storedIds(accountId, outlookInbox)).toEqual([])

  // This source makes `moveBatch` set `silentSuccess` on its rows, which singles them out from the
  // others still waiting.
  await ops.moveBatch({ items, targetFolderId: 'other', source: 'one_click_tidy' })
  expect((await rows()).filter(row => row.silentSuccess).map(row => row.emailId)).toEqual(['m', 'n'])
})

test('the removal of a conversation notes where its members were', async () => {
  const { ops, put, gmail, outlook, outlookInbox, rows } = await openActions()
  await put(outlook, [outlookInbox], ['o1'], 'small')
  await put(outlook, ['sent'], ['o2'], 'small')
  await put(outlook, [outlookInbox], numbered('o-large', 51), 'large')
  await put(gmail, ['Label_1', 'INBOX'], ['g1'], 'labelled')
  await put(gmail, ['Label_1'], ['g2'], 'labelled')
  await put(gmail, ['Label_1'], numbered('g-large', 51), 'large labelled')
  // Members may come in either order.
  const undoMembers = expect.arrayContaining([
    { id: 'g1', wasInInbox: true },
    { id: 'g2', wasInInbox: false },
  ])
  // Each case gives account, conversation, source folder and expected snapshot. `o2` is not noted
  // because it was not in the source folder. From a label, each member notes whether it was in the
  // inbox; from the inbox, only members outside it are listed. With 51 members the lists are
  // dropped, and for a label just the flag of the conversation remains.
  const cases = [
    [outlook, 'small', outlookInbox, { undoMemberIds: ['o1'] }],
    [outlook, 'large', outlookInbox, {}],
    [gmail, 'labelled', 'Label_1', { undoMembers, undoThreadInInbox: true }],
    [gmail, 'labelled', 'INBOX', { undoOthers: [{ id: 'g2' }] }],
    [gmail, 'labelled', 'aggregate:inbox', { undoOthers: [{ id: 'g2' }] }],
    [gmail, 'large labelled', 'Label_1', { undoThreadInInbox: false }],
  ] as const
  for (const [accountId, threadId, sourceFolder] of cases)
    await ops.threadTrash({ accountId, threadId, sourceFolder })
  expect((await rows()).map(({ apply }) => apply)).toEqual(
    cases.map(([, threadId, , snapshot]) => ({ threadId, ...snapshot })),
  )
})

test('mail that leaves a folder marked as read stays read, and a release takes only the masks of that folder', async () => {
  const { ops, put, gmail: accountId, lines, logLines } = await openActions()
  const items = await put(accountId, ['INBOX'], ['archived', 'moved', 'selected', 'marked unread'])
  const mask = { watermarkDateTs: Date.parse(RECEIVED), clickedAt: 1 }
  for (const folderId of ['INBOX', 'Label_1', 'INBOX'])
    await ops.markFolderRead({ accountId, folderId, ...mask })
  expect(maskPrivateWords(logLines.join('\n'))).not.toContain('Label_1')
  // An explicit change made after the mask wins: archiving this message later adds no `mark-read`
  // row.
  await ops.markRead({ accountId, emailId: 'marked unread', isRead: false })
  await ops.archive({ accountId, emailId: 'archived', sourceFolder: 'INBOX' })
  await ops.move({ accountId, emailId: 'moved', sourceFolder: 'INBOX', targetFolderId: 'Label_2' })
  await ops.archiveBatch({ items: items.slice(2) })

  // The inbox was marked twice, so two masks go and the one of `Label_1` stays.
  expect(await ops.releaseFolderReadOps(accountId, 'INBOX')).toBe(2)
  expect(await ops.listActiveFolderReadOps(accountId)).toEqual([{ folderId: 'Label_1', ...mask }])
  // Each covered message gets its `mark-read` row ahead of its removal. In the batch this happens
  // in `prepareMoveOut`, so `mark-read selected` precedes both archive rows.
  expect(await lines()).toEqual([
    'mark-folder-read -',
    'mark-read marked unread',
    'mark-read archived',
    'archive archived',
    'mark-read moved',
    'move moved',
    'mark-read selected',
    'archive selected',
    'archive marked unread',
  ])
})

test('nothing is written for an empty selection, a removed account or a stopped queue', async () => {
  const { ops, put, gmail: accountId, cache, lines, refreshes, usageEventsNamed } = await openActions()
  expect(await ops.archiveBatch({ items: [] })).toEqual({ opIds: [] })
  expect(await ops.moveBatch({ items: [], targetFolderId: 'Label_1' })).toEqual([])

  const items = await put(accountId, ['INBOX'], ['m'])
  // Not awaited on purpose: the account has to vanish while the batch is under way. Registering
  // the same id again does not revive the lease that the batch began with.
  const archiving = ops.archiveBatch({ items })
  cache.invalidateAccount(accountId)
  cache.registerAccount(accountId)
  await expect(archiving).rejects.toThrow('Account cache lease expired')

  const starring = ops.toggleStar({ accountId, emailId: 'm', isStarred: true })
  // The rejection gets its handler in the same step as the stop, so it cannot surface as unhandled
  // while the stop is awaited.
  await Promise.all([ops.stop(), expect(starring).rejects.toThrow('not started')])
  // The started check runs before the items are looked at, so even an empty selection is refused
  // now, unlike at the top of this test.
  await expect(ops.deleteBatch({ items: [] })).rejects.toThrow('not started')
  expect(await ops.releaseFolderReadOps(accountId, 'INBOX')).toBe(0)
  expect([await lines(), refreshes, usageEventsNamed('mail_action')]).toEqual([[], [], []])
})
