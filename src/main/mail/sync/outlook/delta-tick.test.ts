/*
 * Runs whole sync ticks of an Outlook account against a local backend, and checks which folders
 * are asked, what is stored and announced, and where the next tick goes on. A tick asks the due
 * folders in a fixed order, so planned answers are matched to folders by position, with null
 * leaving the backend's own answer in place. Time passes only through the test clock for the
 * polling intervals, while work that outlasts a tick is awaited with `expect.poll`. The tests also
 * cover interrupted walks, rate limits, expired links and servers that repeat themselves.
 */
import { expect, test } from 'vitest'
import { json, refusal } from '#local-backend/answers.ts'
import { readCursor } from '#local-backend/mail/cursors.ts'
import { changesPage, openLiveInbox, withRetryAfter } from '#tests/support/mailbox/open-live-inbox.ts'
import { CHANGES_ROUTE } from '#tests/support/mailbox/open-sync.ts'
import type { FolderRef } from '../sync-types.ts'

const LINKS_ROUTE = 'POST /api/vu-zodar/outlook/delta-links'
/**
 * The order matters: ticks are compared with this list as it stands, and the position of a planned
 * answer depends on it.
 */
const ALL_FOLDERS = ['inbox', 'sentitems', 'drafts', 'archive', 'junkemail', 'deleteditems']
const REFUSED = refusal(400, 'refused')
/**
 * The status is 400, as in `REFUSED`, so only the body tells an outage from a plain refusal.
 */
const OUTAGE = json({ status: 1, error: 'provider_outage', error_code: 'provider_outage' }, 400)

const openOutlook = async (options?: Parameters<typeof openLiveInbox>[1]) => {
  const inbox = await openLiveInbox('outlook', options)
  return {
    ...inbox,
    /** Runs one tick, and returns the keys of the folders that it asked for. */
    async poll() {
      // Requests pile up over the whole test, so only those after this count belong to the tick.
      // The folder is read from the cursor in `history_id`, and a folder with several pages
      // therefore appears several times.
      const earlier = inbox.changeRequests().length
      await inbox.update()
      const requests = inbox.changeRequests().slice(earlier)
      return requests.map(request => readCursor(inbox.mailbox, request.history_id)?.folder?.wellKnownName)
    },
  }
}

// The intervals show in the times since the first tick: the inbox is due after 25 seconds, while
// sent items and drafts are not due then but are by 115 seconds. Deleted items are not due even at
// that point.
test('each folder is polled at its own interval, sooner when it is viewed or a wake names it', async () => {
  let active: FolderRef | null = null
  const { poll, clock, manager, accountId, mailbox, answerChanges } = await openOutlook({
    getActiveFolder: () => active,
  })
  expect(await poll()).toEqual(ALL_FOLDERS)
  clock.advance(24_999)
  expect(await poll()).toEqual([])

  manager.markFolderDueNow(accountId, 'junkemail')
  answerChanges(REFUSED)
  // The refused poll leaves the folder due, so the second tick asks again. That one succeeds and
  // uses up the wake, and the third tick asks for nothing.
  expect([await poll(), await poll(), await poll()]).toEqual([['junkemail'], ['junkemail'], []])

  active = { accountId, folderId: mailbox.folderId('archive') }
  // Completes the 25 seconds since the first tick. The archive comes along only because it is
  // being viewed.
  clock.advance(1)
  expect(await poll()).toEqual(['inbox', 'archive'])
  // The same folder id under another account does not count as viewed. Otherwise the archive, last
  // asked 90 seconds ago, would be due again below.
  active = { ...active, accountId: 'outlook-other@example.com' }
  clock.advance(90_000)
  expect(await poll()).toEqual(['inbox', 'sentitems', 'drafts'])
  // The system's clock is set back by an hour.
  clock.advance(-3_600_000)
  // The times of the last polls now lie in the future. They must not hold the folders back for an
  // hour.
  expect(await poll()).toEqual(ALL_FOLDERS)
})

test('a folder that got no link with its first page is followed all the same, from a later tick on', async () => {
  const { poll, progress, clock } = await openOutlook()
  const { drafts: _drafts, ...others } = progress.folderDeltaLinks ?? {}
  // Drafts has no link and is listed as failed, so it is the retry of failed folders that has to
  // bring its link.
  Object.assign(progress, { folderDeltaLinks: others, outlookFailedDeltaFolders: ['drafts'] })
  expect(await poll()).not.toContain('drafts')
  // The link is fetched beside the tick, which does not wait for it, so the test has to.
  await expect.poll(() => progress.folderDeltaLinks?.drafts).toBeTruthy()
  clock.advance(3_600_000)
  expect(await poll()).toEqual(ALL_FOLDERS)
})

test('links that come late are asked for once, however many ticks pass meanwhile', async () => {
  const { poll, progress, clock, backend } = await openOutlook()
  const { drafts: _drafts, ...others } = progress.folderDeltaLinks ?? {}
  progress.folderDeltaLinks = others
  const { promise: heldUntil, resolve: letGo } = Promise.withResolvers<void>()
  // The answer is held back over three ticks that span 90 seconds. The time of the try is noted
  // only after the answer, so until then the set of waiting accounts is what prevents a second
  // request.
  backend.faults.plan(LINKS_ROUTE, { heldUntil })
  for (let tick = 0; tick < 3; tick++) {
    await poll()
    clock.advance(30_000)
  }
  letGo()
  await expect.poll(() => progress.folderDeltaLinks?.drafts).toBeTruthy()
  // The first of these requests came with the first page.
  expect(backend.requests.to(LINKS_ROUTE)).toHaveLength(2)
})

// Each page holds one change, so the number of applied changes is also the number of applied
// pages.
test('a backlog of 60 pages finishes over several ticks, and no applied page is asked for twice', async () => {
  const inbox = await openOutlook({ config: { changesPageSize: 1, outlookDeltaTickDeadlineMs: 500 } })
  const { progress, accountId, inboxId, backend, mailbox } = inbox
  const link = progress.historyId
  const announced = inbox.record('newEmails')
  const ids = inbox.deliver(60)
  let ticks = 0
  let applied = 0

  while (applied < 60) {
    // Keeps the loop from running forever if ticks stop making progress.
    expect(++ticks).toBeLessThan(60)
    // The saved link stays at the start of the walk until the last page is in. Up to then, only
    // the page token moves on.
    expect(await inbox.readSavedProgress()).toMatchObject({ folderDeltaLinks: { inbox: link } })
    // One request hangs, so that the deadline ends the tick however fast the machine is.
    const faults = [
      backend.faults.plan(CHANGES_ROUTE, {}, 25),
      backend.faults.plan(CHANGES_ROUTE, { heldUntil: new Promise(() => {}) }),
    ]
    expect(await inbox.update()).toMatchObject({ ok: true, kind: 'incremental' })
    // Faults that a tick has not used up would otherwise spill into the next one and shift the
    // place of the hanging request.
    for (const remove of faults) remove()
    applied += progress.lastIncrementalChangesCount ?? 0
  }

  // At most 25 requests are answered before one hangs, so 60 pages need three ticks: 25, 25 and
  // 10.
  expect(ticks).toBeGreaterThanOrEqual(3)
  // Only the request that a deadline cut off is made again.
  const requests = inbox
    .changeRequests()
    .filter(request => readCursor(mailbox, request.history_id)?.folder?.id === inboxId)
  // Every tick but the last may repeat one request that was cut off. With three ticks that allows
  // 62 requests for the 60 pages.
  expect(requests.length).toBeLessThanOrEqual(60 + ticks - 1)
  expect(progress).not.toHaveProperty('outlookDeltaPageTokens')
  // Equality covers order and duplicates too: each message is announced once, in the order of
  // delivery, over all ticks together.
  expect(announced.flatMap(event => event.emails.map(({ id }) => id))).toEqual(ids)
  expect(inbox.storedIds(accountId, inboxId)).toEqual(expect.arrayContaining(ids))
  expect(readCursor(mailbox, progress.historyId)?.position).toBe(inbox.mail.position)
})

/** Opens a draft in which another device has written more since its text was read here. */
const openDraftWrittenElsewhere = async () => {
  // A batch of two is small enough for three other messages to crowd out the draft.
  const inbox = await openOutlook({ config: { maxFullBodyBatchSize: 2 } })
  const { mailbox, storage } = inbox
  const written = (html: string) => ({ written: { html, text: html }, attachments: [] })
  const draft = mailbox.deliver({ folderIds: [mailbox.folderId('drafts')], ...written('Half') })
  await inbox.poll()
  // The first text must be stored before the draft changes. Otherwise the first read could already
  // find the whole text, and the tests would pass without a second read.
  await expect.poll(() => storage.getEmail(draft.id)).toMatchObject({ htmlBody: 'Half' })

  // Keeps the id of the draft, so this is a change to the same message and not a new one.
  mailbox.deliver({ ...draft, ...written('Whole') })
  const pollLater = () => {
    // An hour makes every folder due, drafts included, whose interval is longer than that of the
    // inbox.
    inbox.clock.advance(3_600_000)
    return inbox.poll()
  }
  return { ...inbox, pollLater, readDraft: () => storage.getEmail(draft.id) }
}

test('a draft has what another device has written in it, also when more mail has come than one batch reads', async () => {
  const { deliver, pollLater, readDraft } = await openDraftWrittenElsewhere()
  deliver(3)
  await pollLater()
  await expect.poll(readDraft).toMatchObject({ htmlBody: 'Whole' })
})

test('the text of a draft that could not be read at once is read with a later tick', async () => {
  const { backend, pollLater, readDraft } = await openDraftWrittenElsewhere()
  backend.faults.plan('POST /api/vu-zodar/emails/read-batch', { answer: json({}, 503) })
  // Every attempt runs another tick, because the failed read is made up for only by a later one.
  const readAfterTick = async () => {
    await pollLater()
    return readDraft()
  }
  await expect.poll(readAfterTick).toMatchObject({ htmlBody: 'Whole' })
})

test('the text of a draft that could not be read is also read when the next tick meets a rate limit', async () => {
  const inbox = await openDraftWrittenElsewhere()
  const { backend, gate, accountId, answerChanges, pollLater, readDraft } = inbox
  const limit = withRetryAfter(json({}, 429), 90)
  // Both planned answers are used up by the loop below, one for each tick. The hour between ticks
  // is longer than the 90 seconds of the pause, so the next tick is not held back.
  backend.faults.plan('POST /api/vu-zodar/emails/read-batch', { answer: limit }, 2)
  for (let attempt = 0; attempt < 2; attempt++) {
    await pollLater()
    await expect.poll(() => gate.isThrottled(accountId)).toBe(true)
  }
  // This limit hits the request for changes itself, before any folder is done. The draft that
  // still waits for its text must not be forgotten when the tick ends early.
  answerChanges(limit)
  await pollLater()
  const readAfterTick = async () => {
    await pollLater()
    return readDraft()
  }
  await expect.poll(readAfterTick).toMatchObject({ htmlBody: 'Whole' })
})

test('a draft has what another device has written in it, also when its change is reported in part', async () => {
  const { answerChanges, pollLater, readDraft } = await openDraftWrittenElsewhere()
  const draft = await readDraft()
  // Drafts is the third folder of the tick, hence the two nulls. The reported change has only an
  // id and a snippet, so the stored text can become whole only by a read of the message.
  answerChanges(null, null, changesPage([{ type: 'added', email: { id: draft?.id, snippet: 'Whole' } }]))
  await pollLater()
  await expect.poll(readDraft).toMatchObject({ htmlBody: 'Whole' })
})

test('mail that has moved to the inbox is there, also when its move is reported without subject and sender', async () => {
  const { answerChanges, mailbox, storage, accountId, inboxId, storedIds, update } = await openOutlook()
  const { id, subject } = mailbox.deliver()
  // Only the id is reported. The subject checked below must therefore come from a read of the
  // message itself.
  answerChanges(changesPage([{ type: 'added', email: { id } }]))
  await update()
  expect(storedIds(accountId, inboxId)).toContain(id)
  expect(await storage.getEmail(id)).toMatchObject({ subject })
})

test('mail whose move is reported without subject and sender, and that cannot be read at once, comes with a later tick', async () => {
  const inbox = await openOutlook({ config: { maxFullBodyBatchSize: 1 } })
  const { answerChanges, backend, clock, mailbox, accountId, inboxId, storedIds, update } = inbox
  const [{ id }, later] = [mailbox.deliver(), mailbox.deliver()]
  // Both ways of reading fail until the faults are removed, so nothing can fill in the missing
  // subject and sender.
  const mend = (['read', 'read-batch'] as const).map(read =>
    backend.faults.plan(`POST /api/vu-zodar/emails/${read}`, { drop: 'before-effect' }, Infinity),
  )
  answerChanges(changesPage([{ type: 'added', email: { id } }]))
  await update()
  // A message without subject and sender is held back, not stored half empty.
  expect(storedIds(accountId, inboxId)).not.toContain(id)

  for (const end of mend) end()
  // The feed no longer reports the message, and at first it brings as much other mail as one batch reads.
  for (const changes of [[{ type: 'added', email: { id: later.id } }], []]) {
    // Passes the 25 seconds of the inbox. In the first round the other message can fill the batch
    // of one, so the waiting message may need the second round, in which the feed brings nothing.
    clock.advance(30_000)
    answerChanges(changesPage(changes))
    await update()
  }
  expect(storedIds(accountId, inboxId)).toEqual(expect.arrayContaining([id, later.id]))
})

test('mail whose move is reported in part during a rate limit comes after that, also when the feed has gone on', async () => {
  const inbox = await openOutlook()
  const { answerChanges, backend, clock, mailbox, accountId, inboxId, storedIds, update } = inbox
  const { id } = mailbox.deliver()
  const limit = { answer: withRetryAfter(json({}, 429), 90) }
  const mend = backend.faults.plan('POST /api/vu-zodar/emails/read-batch', limit, Infinity)
  // The page token makes the walk go on to a second, empty page. The feed has then moved past the
  // message, and only a note kept on this side can still bring it in.
  const firstPage = changesPage([{ type: 'added', email: { id } }], { page_token: 'https://two' })
  answerChanges(firstPage, changesPage([]))
  await update()
  clock.advance(90_000)
  answerChanges(changesPage([]))
  await update()
  mend()
  // Waits out the 90 seconds of the limit, which the reads before may have met again.
  clock.advance(90_000)
  answerChanges(changesPage([]))
  await update()
  expect(storedIds(accountId, inboxId)).toContain(id)
})

test('a draft whose server has sent it after all leaves Drafts, so that nobody sends it once more', async () => {
  const { mailbox, storage, accountId, poll, clock } = await openOutlook()
  const { id } = mailbox.deliver({ folderIds: [mailbox.folderId('drafts')] })
  await poll()
  // A waiting local change and a failed send could both speak for keeping the draft. Its removal
  // on the server outweighs them.
  await storage.setPendingDraft(id, accountId, { body: 'Text' }, new Date().toISOString())
  await storage.setEmailDraftState(id, 'send_failed')
  mailbox.remove(id)
  clock.advance(3_600_000)
  await poll()
  expect(await storage.getEmail(id)).toBeFalsy()
})

test('the page cap saves the place of a walk for the next tick', async () => {
  // Three messages at one a page, with a cap of two pages: the first tick applies two changes and
  // leaves one for the next.
  const inbox = await openOutlook({ config: { changesPageSize: 1, outlookDeltaMaxPagesPerFolder: 2 } })
  inbox.deliver(3)
  expect(await inbox.update()).toMatchObject({ changeCount: 2 })
  const token = inbox.progress.outlookDeltaPageTokens?.inbox
  inbox.clock.advance(30_000)
  expect(await inbox.update()).toMatchObject({ changeCount: 1 })
  // After 30 seconds only the inbox is due, so the last request is its own. It has to carry the
  // saved token, or the walk would begin again at the link.
  expect(inbox.changeRequests().at(-1)).toMatchObject({ page_token: token })
  expect(inbox.progress).not.toHaveProperty('outlookDeltaPageTokens')
})

test('a 429 on the second folder keeps the new link of the inbox and pauses the account', async () => {
  const inbox = await openOutlook()
  const { gate, clock, accountId } = inbox
  const link = inbox.progress.historyId
  inbox.deliver(1)
  // The inbox gets its normal answer, and the limit meets sent items. The four folders after it
  // are not asked in this tick.
  inbox.answerChanges(null, withRetryAfter(json({}, 429), 90))

  expect(await inbox.poll()).toEqual(['inbox', 'sentitems'])
  const saved = await inbox.readSavedProgress()
  expect(saved?.historyId).not.toBe(link)
  // The link and its mirror are saved together, although the tick was cut short after the inbox.
  expect(saved?.folderDeltaLinks?.inbox).toBe(saved?.historyId)
  expect(gate.throttledUntil(accountId)).toBe(clock.now() + 90_000)
  // During the pause a tick counts as successful, but it reports that it was throttled.
  expect(await inbox.update()).toEqual({ ok: true, kind: 'throttled', throttleKind: 'backoff' })
  clock.advance(90_000)
  expect(await inbox.poll()).toEqual(ALL_FOLDERS)
})

// An outage or a limit concerns the whole account and ends the tick at that folder, whereas a
// refusal concerns one folder and the other five are still asked. In these cases the tick as a
// whole fails only when the inbox does.
test.each([
  { name: 'an outage on the inbox', answers: [OUTAGE], reason: 'provider_outage', asked: 1 },
  { name: 'an outage on another folder', answers: [null, OUTAGE], reason: undefined, asked: 2 },
  { name: 'a 429 on the inbox', answers: [json({}, 429)], reason: 'throttled', asked: 1 },
  { name: 'a refusal of the inbox', answers: [REFUSED], reason: 'refused', asked: 6 },
  { name: 'a refusal of another folder', answers: [null, REFUSED], reason: undefined, asked: 6 },
])('$name: the tick fails with $reason', async ({ answers, reason, asked }) => {
  const { update, answerChanges, changeRequests, gate, accountId } = await openOutlook()
  answerChanges(...answers)
  expect(await update()).toMatchObject(reason ? { ok: false, reason } : { ok: true })
  expect(changeRequests()).toHaveLength(asked)
  const degraded = gate.providerHealthSnapshot().degraded.map(account => account.accountId)
  // Only the outage marks the provider as degraded. Limits and refusals do not.
  expect(degraded).toEqual(answers.includes(OUTAGE) ? [accountId] : [])
})

test('a tick whose only folder fails is a failure, and still announces the mail that it wrote', async () => {
  const inbox = await openOutlook({ config: { changesPageSize: 1 } })
  const { mailbox, accountId, progress } = inbox
  // This tick polls all folders, so that afterwards the archive is the only one due, through its
  // wake.
  await inbox.update()
  const link = progress.folderDeltaLinks?.archive
  const announced = inbox.record('newEmails')
  const [first] = [1, 2].map(() => mailbox.deliver({ folderIds: [mailbox.folderId('archive')] }).id)
  inbox.manager.markFolderDueNow(accountId, 'archive')
  // The first page, with one message, is applied, and the second is refused.
  inbox.answerChanges(null, REFUSED)

  expect(await inbox.update()).toEqual({ ok: false, reason: 'refused' })
  expect(announced).toMatchObject([{ newlyAddedIds: [first] }])
  // The link stays where it was, because the walk did not reach its end.
  expect(progress.folderDeltaLinks?.archive).toBe(link)
})

test('mail that has moved to the inbox stays there when the feed of its old folder reports it', async () => {
  const inbox = await openOutlook()
  const { mailbox, inboxId } = inbox
  const announced = inbox.record('newEmails')
  const { id } = mailbox.deliver({ folderIds: [mailbox.folderId('spam')] })
  // The message moves before any tick has seen it. The inbox is asked before the junk folder, so
  // the report of the old folder comes last and must not undo the move.
  mailbox.update(id, { folderIds: [inboxId] })
  await inbox.update()
  expect(announced).toMatchObject([{ byFolder: { [inboxId]: [id] } }])
  expect(inbox.storedIds(inbox.accountId, inboxId)).toContain(id)
})

test('mail that has left the inbox and come back between two ticks was never away, and is no new mail', async () => {
  const inbox = await openOutlook()
  const { mailbox, inboxId, manager } = inbox
  const announced = inbox.record('newEmails')
  const removed: string[] = []
  manager.installHook('onEmailHardDeleted', id => removed.push(id))
  const [id = ''] = inbox.storedIds(inbox.accountId, inboxId).map(String)
  // The feeds report both a departure and an arrival of a message that is already stored in the
  // inbox.
  for (const folderId of [mailbox.folderId('archive'), inboxId]) mailbox.update(id, { folderIds: [folderId] })
  await inbox.update()
  expect(inbox.storedIds(inbox.accountId, inboxId)).toContain(id)
  // The event still comes, but with an empty list of new ids, so that nothing is taken for news.
  expect(announced).toMatchObject([{ newlyAddedIds: [] }])
  expect(removed).toEqual([])
})

// While the inbox is listed only in part, a message from 2015 may just as well be one that was not
// listed yet, so it is stored without being news. Once the whole inbox is listed, a message that
// is not in it must have come since.
test.each([
  { listed: 'in part', outlookBootstrapBatchSize: 10, isNews: false },
  { listed: 'whole', outlookBootstrapBatchSize: 50, isNews: true },
])('old mail that comes to an inbox that is listed $listed: news $isNews', async ({ isNews, ...config }) => {
  const { mailbox, accountId, inboxId, ...inbox } = await openOutlook({ config })
  const announced = inbox.record('newEmails')
  const old = mailbox.deliver({ date: Date.UTC(2015, 0, 1) })
  const recent = mailbox.deliver()
  await inbox.update()
  expect(inbox.storedIds(accountId, inboxId)).toContain(old.id)
  expect(announced).toMatchObject([{ newlyAddedIds: isNews ? [old.id, recent.id] : [recent.id] }])
})

test('an expired link is replaced inside the tick, under the id of its folder', async () => {
  const inbox = await openOutlook()
  const { accountId, inboxId, progress } = inbox
  const link = progress.historyId
  const requested = inbox.record('reconcileRequested')
  const bootstraps = inbox.record('bootstrapComplete')
  const announced = inbox.record('newEmails')
  const [missed] = inbox.deliver(1)
  // Only the first request, the one for the inbox, is told that its link has expired.
  inbox.answerChanges(json({ message: 'Gone' }, 410))

  expect(await inbox.update()).toEqual({ ok: true, kind: 'incremental' })
  // One request for each folder: the inbox is listed anew and not polled a second time in the same
  // tick.
  expect(inbox.changeRequests()).toHaveLength(6)
  expect(inbox.storedIds(accountId, inboxId)).toContain(missed)
  // A folder that had kept its cursor would be refreshed, and a refresh announces mail.
  expect(announced).toEqual([])
  expect(bootstraps).toMatchObject([{ folderId: inboxId }])
  expect(progress.historyId).not.toBe(link)
  expect(progress.folderDeltaLinks?.inbox).toBe(progress.historyId)
  expect(requested).toEqual([{ accountId, reason: 'delta_expired' }])
})

test('an account continues with only the mirrored inbox link, and starts from the beginning without any link', async () => {
  const { poll, update, progress } = await openOutlook()
  // `historyId` is left, and the inbox link is restored from it. The other folders cannot be
  // polled until their links have been fetched.
  delete progress.folderDeltaLinks
  expect(await poll()).toEqual(['inbox'])
  await expect.poll(() => Object.keys(progress.folderDeltaLinks ?? {})).toHaveLength(ALL_FOLDERS.length)
  // The value is there but does not begin with "http", so it is no usable link and the account
  // starts over.
  Object.assign(progress, { historyId: '12345', folderDeltaLinks: {} })
  expect(await update()).toMatchObject({ kind: 'initial' })
  expect(Object.keys(progress.folderDeltaLinks ?? {})).toEqual(ALL_FOLDERS)
})

test.each([
  { name: 'the same token', subject: 'Second', token: 'https://one', link: undefined, stored: 'First' },
  { name: 'the same page', subject: 'First', token: 'https://two', link: 'https://two', stored: 'First' },
  { name: 'the same ids', subject: 'Second', token: 'https://two', link: 'https://two', stored: 'Second' },
  { name: 'a page as its last one', subject: 'First', token: null, link: 'https://end', stored: 'First' },
])('a server that repeats $name ends the walk', async ({ subject, token, link, stored }) => {
  const inbox = await openOutlook()
  const { progress, storage } = inbox
  const start = progress.historyId
  const [emailId] = inbox.storedIds(inbox.accountId, inbox.inboxId)
  // A page has either a token for the next page or, as the last one, the link for the next walk.
  const renaming = (name: string, pageToken: string | null) =>
    changesPage([{ type: 'updated', email_id: emailId, updates: { subject: name } }], {
      page_token: pageToken,
      history_id: pageToken ? null : 'https://end',
    })
  inbox.answerChanges(renaming('First', 'https://one'), renaming(subject, token))

  // The inbox is asked twice, for the first page and the repeating one, and then the tick goes on
  // with the other folders.
  expect(await inbox.poll()).toEqual(['inbox', ...ALL_FOLDERS])
  expect(progress).toMatchObject({ historyId: link ?? start, folderDeltaLinks: { inbox: link ?? start } })
  // A saved token would lead the next tick straight back into the repetition.
  expect(progress).not.toHaveProperty('outlookDeltaPageTokens')
  expect(await storage.getEmail(String(emailId))).toMatchObject({ subject: stored })
})
