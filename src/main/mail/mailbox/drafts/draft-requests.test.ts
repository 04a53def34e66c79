/*
 * Checks the order of draft work and what a drain does when its time runs out. The first test
 * drives the turns directly with promises that it settles by hand. The others open a whole mailbox
 * whose first upload hangs, so that later saves or a discard pile up behind it, and then compare
 * the local rows with the server's messages. Each of them has to wait until the requests are
 * really queued before it drains or releases, or there would be nothing to overtake.
 */
import { expect, test } from 'vitest'
import { systemClock } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { DraftTurns } from '#main/mail/ops/sending/draft-turns.ts'
import { EmailIdAliases } from '#main/mail/ops/sending/email-id-aliases.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { openMailCalls } from '#tests/support/mailbox/open-mail-calls.ts'
import { SAVE_ROUTE } from '#tests/support/queue/open-composer.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { _runOnDraftChain, drainDraftWrites } from './draft-requests.ts'

test('the steps of a draft run in order, also behind one that fails, and the drain waits for late ones', async () => {
  const log = getLogger('main')
  const turns = new DraftTurns(new EmailIdAliases(systemClock), log)
  const opsService = {
    takeDraftTurn: turns.take.bind(turns),
    listDraftRequests: turns.listRequests.bind(turns),
    // The turns here carry no intent, so a drain that times out finds no text to store.
    storeDraftSaveNow: () => expect.fail('nothing was written'),
  }
  const mailbox = { opsService, log }
  const ran: string[] = []
  // Each run notes its name when it ends, or never if its promise rejects.
  const run = (key: string, name: string, until?: Promise<void>) =>
    _runOnDraftChain(mailbox, key, async () => void ran.push((await until) ?? name))
  const [first, late] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const failing = run('draft', 'first', first.promise)
  const second = run('draft', 'second')
  // Another key has its own chain, so this ends while the first draft still hangs.
  await run('other', 'other')
  // Pending counts drafts, not turns: two turns wait here under one key.
  expect(await drainDraftWrites(mailbox, 1)).toEqual({ pending: 1, timedOut: true })

  // This drain lists the chains before the late one exists, so it has to list them again to find
  // it.
  const drained = drainDraftWrites(mailbox, 60_000).then(drain => ran.push(`pending ${drain.pending}`))
  void run('late', 'late', late.promise)
  first.reject(new Error('refused'))
  await expect(failing).rejects.toThrow('refused')
  await second
  // The delay lets a drain that ignored the late turn finish first, which would put "pending 0"
  // before "late".
  setImmediate(late.resolve)
  await drained
  expect(ran).toEqual(['other', 'second', 'late', 'pending 0'])
})

/** Opens a draft whose first upload hangs until `release`. */
const openHangingDraft = async () => {
  const opened = await openMailCalls()
  const server = opened.mail.of('gmail')
  const { accountId } = server
  const held = Promise.withResolvers<void>()
  // Holds the upload at the server, while the save itself already returns an id.
  opened.backend.faults.plan(SAVE_ROUTE, { heldUntil: held.promise })
  const { emailId } = await dataOf(opened.call.upsertDraft(composeData({ accountId, subject: 'one' })))
  await opened.backend.requests.waitFor(SAVE_ROUTE)
  return {
    ...opened,
    accountId,
    emailId,
    release: held.resolve,
    save: (subject: string, id = emailId) =>
      dataOf(opened.call.upsertDraft(composeData({ accountId, emailId: id, subject }))),
    // Counts the waiting turns of all drafts together.
    untilWaiting: (count: number) =>
      waitFor('the requests', () => {
        const requests = opened.mailbox.opsService?.listDraftRequests().values().toArray()
        return requests?.flat().length === count
      }),
    // Gives the local subjects first, then those on the server; a duplicate draft would show as a
    // second entry.
    subjects: () => [
      opened.query('SELECT subject FROM emails'),
      server.messages.map(({ subject }) => subject),
    ],
  }
}

test('a save under the draft’s new id stays behind those that wait under the old one', async () => {
  const { save, release, untilWaiting, pushListeners, untilSettled, subjects } = await openHangingDraft()
  const saves = [save('two'), save('three')]
  await untilWaiting(2)
  // Saves under the new id as soon as it is announced, while the older saves may still wait; the
  // length check lets this happen once.
  pushListeners.add((name, rewire) => {
    if (name === 'onDraftIdRewired' && saves.length === 2)
      saves.push(save('four', (rewire as { newId: string }).newId))
  })
  release()
  await Promise.all(saves)
  // Promise.all took only the saves present when it was called, so the fourth is awaited
  // separately.
  await saves[2]
  await untilSettled()
  expect(subjects()).toEqual([['four'], ['four']])
})

test('when the drain runs out of time the newest text is stored, and nothing older is written after it', async () => {
  const opened = await openHangingDraft()
  const { mailbox, save, query, pushListeners } = opened
  const saves = [save('two'), save('three')]
  await opened.untilWaiting(2)
  expect(await drainDraftWrites(mailbox, 1)).toEqual({ pending: 1, timedOut: true })
  const stored = () => [
    ...query('SELECT subject FROM emails'),
    ...query(`SELECT payload_json ->> 'subject' FROM draft_pending`),
    ...query(`SELECT payload_json ->> '$.apply.composeData.subject' FROM op_queue`),
  ]
  // The cached row, the pending draft and the queued operation all hold the newest text.
  expect(stored()).toEqual(['three', 'three', 'three'])

  // Samples the stored subjects at every push, so that even a brief return of "two" would be seen.
  const seen = new Set<unknown>()
  const atAnswer: unknown[] = []
  pushListeners.add(name => {
    for (const subject of stored()) seen.add(subject)
    if (name === 'onDraftIdRewired') atAnswer.push(stored())
  })
  opened.release()
  await Promise.all(saves)
  await opened.untilSettled()
  expect([seen, atAnswer[0]]).toEqual([new Set(['three']), ['three', 'three', 'three']])
  expect(opened.subjects()).toEqual([['three'], ['three']])
})

// The newest request is the discard, so the drain leaves "two" unwritten: the row keeps "one", and
// the server has nothing yet because the upload still hangs.
test('the drain stores no text that a discard waits behind', async () => {
  const { mailbox, call, accountId, emailId, save, ...draft } = await openHangingDraft()
  const steps = [save('two'), call.deleteDraft({ accountId, emailId })]
  await draft.untilWaiting(2)
  await drainDraftWrites(mailbox, 1)
  expect(draft.subjects()).toEqual([['one'], []])
  draft.release()
  await Promise.all(steps)
  await draft.untilSettled()
  await expect.poll(draft.subjects).toEqual([[], []])
})
