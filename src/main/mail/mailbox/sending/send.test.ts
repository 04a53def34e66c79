/*
 * Sends messages through the whole mailbox against local Gmail, Outlook and IMAP servers, and
 * checks that a message leaves once, that its Sent copy takes the place of its draft, and that no
 * written text is lost. A test usually saves a draft, passes its id to the send and lets the queue
 * settle. Then it compares what the server received with what the cache shows. Planned faults
 * delay, hold, refuse or lose an answer and must be in place before the request they are meant
 * for. Closing and reopening the same world plays a restart, with the queue and the cache carried
 * over.
 */
import { hash } from 'node:crypto'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import type { OutlookOutcome } from '#local-backend/mail/sending/outlook-sends.ts'
import { GROUP_FOLDER } from '#local-backend/sample/folders.ts'
import { SAMPLE_GROUP } from '#local-backend/sample/identities.ts'
import { createUnfiledCopies } from '#main/mail-api/direct/smtp/unfiled-copies.ts'
import type { ProviderKind } from '#shared/mail/account-ids.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { rawMail } from '#tests/support/mail-servers/raw-mail.ts'
import { openSending, type Sending, WINDOW } from '#tests/support/mailbox/open-sending.ts'
import { SAVE_ROUTE, SEND_ROUTE } from '#tests/support/queue/open-composer.ts'
import { seededRandom } from '#tests/support/seeded-random.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { removeAccount } from '../accounts/remove-account.ts'
import { drainDraftWrites } from '../drafts/draft-requests.ts'
import { prepareDirectSend, sendEmail } from './send.ts'

type Server = Readonly<{ provider: ProviderKind; outlook?: OutlookOutcome; sendsByDraftId?: boolean }>

const PROVIDERS = ['gmail', 'outlook', 'imap'] as const

/**
 * Outlook needs several entries because its copy may come under the draft's id, where one row
 * serves for both, or under another, where the draft's row has to go.
 */
const SERVERS: readonly Server[] = [
  { provider: 'gmail' },
  { provider: 'gmail', sendsByDraftId: true },
  { provider: 'outlook', outlook: 'copy with another id' },
  { provider: 'outlook', outlook: 'copy with the same id' },
  { provider: 'outlook', outlook: 'copy with the same id', sendsByDraftId: true },
  { provider: 'imap' },
]

/**
 * Takes the account's rows from every folder, so that a forgotten draft row counts as well as a
 * second copy.
 */
const listCachedIds = ({ query, accountId }: Sending) =>
  query('SELECT id FROM emails WHERE account_id = ?', accountId).map(String)

/** Expects the message once in Sent, also after the provider's own copy has come. */
const expectSentOnce = async (world: Sending, subject: string): Promise<void> => {
  await world.untilSettled()
  await waitFor("the provider's copy alone", async () => {
    // Each attempt syncs again, as the provider's copy may be filed later than the send ends.
    await world.sync('sent')
    const [row, ...others] = await world.stores().storage.getEmails(listCachedIds(world))
    // One row must be left, with a Message-ID, no draft flag and no draft state. A row whose id is
    // its own Message-ID is not yet accepted as the provider's copy.
    return (
      others.length === 0 &&
      Boolean(row?.messageId) &&
      row?.id !== row?.messageId &&
      !row?.isDraft &&
      !row?.draftState
    )
  })
  expect(world.delivered()).toEqual([subject])
  expect([await world.shown('drafts'), await world.shown('sent')]).toEqual([[], [subject]])
  // A row left here would mean that a save is still pending for a draft that no longer exists.
  expect(world.query('SELECT email_id FROM draft_pending')).toEqual([])
}

test.for(SERVERS)(
  'after 30 saves the message leaves once, and its copy takes the place of its draft: %j',
  async server => {
    const world = await openSending(server.provider, server)
    let emailId = await world.save('Version 1')
    // Each save hands on the id that the one before returned, because an upload can give the draft
    // another id in between.
    for (let version = 2; version <= 30; version++) emailId = await world.save(`Version ${version}`, emailId)
    await world.untilSettled()
    expect(await world.shown('drafts')).toEqual(['Version 30'])

    // The answer comes as soon as the send is queued. No message exists on the server yet, hence
    // the empty `messageId`; `opId` is what later calls use to name the send.
    expect(await world.send('Final', emailId)).toEqual({
      messageId: '',
      platform: expect.stringMatching(/./),
      queued: true,
      opId: expect.any(String),
    })
    await expectSentOnce(world, 'Final')
    // The forced refresh asks the server again, so the totals that follow are not just the counts
    // kept while sending.
    await world.service.refreshAccountsFromServer({ force: true })
    expect([world.total('drafts'), world.total('sent')]).toEqual([0, 1])
  },
)

test.for(SERVERS)(
  'a save that still waits at the send neither leaves nor keeps the copy out: %j',
  async server => {
    const world = await openSending(server.provider, server)
    const emailId = await world.upload('Uploaded')
    // Offline, the save cannot be uploaded before the send is queued, so both are pending when the
    // connection returns.
    const goOnline = world.goOffline()
    await world.save('Waiting', emailId)
    await world.send('Final', emailId)
    goOnline()
    await expectSentOnce(world, 'Final')
    if (server.provider !== 'imap') expect(world.onServer('drafts')).toEqual([])
  },
)

test.for(['gmail', 'imap'] as const)(
  '%s: Sent and both totals show the message before any sync',
  async provider => {
    const world = await openSending(provider)
    // With the long poll stopped here and the sync manager destroyed before the send, the Sent row
    // and both totals can only come from the send itself. Outlook is not in this test, since its
    // message shows in Sent only after the copy has arrived.
    await world.mailbox.longPollService?.stop()
    const emailId = await world.save('Draft')
    await world.untilSettled()
    expect([world.total('drafts'), world.total('sent')]).toEqual([1, 0])
    world.mailbox.syncManager?.destroy()
    await world.send('Final', emailId)
    await world.untilSettled()
    expect([world.total('drafts'), world.total('sent')]).toEqual([0, 1])
    expect(await world.list('sent')).toMatchObject([
      {
        subject: 'Final',
        snippet: 'Final',
        threadId: provider === 'imap' ? expect.stringMatching(/^imap-thread:/) : null,
      },
    ])
  },
)

test.for(PROVIDERS)(
  '%s: a send that is undone in time is a draft with its full text; too late, it leaves once',
  async provider => {
    const world = await openSending(provider)
    const { handlers } = world
    await world.config.setUndoSendDelaySeconds(30)
    const emailId = await world.upload('Half')
    const held = await world.send('Whole', emailId)
    // The hold lasts 30 seconds; asking for more than 20 leaves ten for a slow run.
    expect(held.undoUntil).toBeGreaterThan(Date.now() + 20_000)
    expect(await world.shown('drafts')).toEqual([])
    expect(await dataOf(handlers.opsDiscardHeldSend(WINDOW, held.opId))).toBe(true)
    await world.untilSettled()
    // The draft has the words of the undone send, 'Whole', and not 'Half', which was uploaded
    // before it.
    expect([world.delivered(), await world.shown('drafts')]).toEqual([[], ['Whole']])

    // Calling `sendEmail` directly goes past the 30 seconds of the setting. After 1.5 ms the hold
    // is over, so the discard comes too late and answers false.
    const late = await sendEmail(world.mailbox, world.message('Whole', { emailId }), { undoDelayMs: 1.5 })
    await world.untilSettled()
    expect(await dataOf(handlers.opsDiscardHeldSend(WINDOW, late.opId))).toBe(false)
    await expectSentOnce(world, 'Whole')
  },
)

test('a message that waits for its undo leaves before its own account is removed, not another', async () => {
  const { mailbox, mail, backend, config, send, outbox } = await openSending('gmail')
  await config.setUndoSendDelaySeconds(30)
  await send('Whole')
  // Removing the Outlook account must leave the held Gmail message queued. Removing the Gmail
  // account then has to send it at once, though its 30 seconds are not over, because afterwards
  // there is no account to send it from.
  await removeAccount(mailbox, { email: mail.of('outlook').owner.address, platform: 'outlook' })
  expect([backend.requests.to(SEND_ROUTE), await outbox()]).toMatchObject([[], [{ status: 'queued' }]])
  await removeAccount(mailbox, { email: mail.of('gmail').owner.address, platform: 'gmail' })
  expect(backend.requests.to(SEND_ROUTE)).toHaveLength(1)
})

test('what a window still writes is among the drafts on the server before its account is removed', async () => {
  const { mailbox, accountId, backend, save } = await openSending('gmail')
  // Stands for a window that stores its text only when asked. The one save request below shows
  // that the removal asked for it and let the upload happen before the account went.
  Object.assign(mailbox, { storeDrafts: () => save('Last words') })
  const { email = '' } = mailbox.accounts.get(accountId) ?? {}
  await removeAccount(mailbox, { email, platform: 'gmail' })
  expect(backend.requests.to(SAVE_ROUTE)).toHaveLength(1)
})

test.for(PROVIDERS)(
  '%s: what was written offline outlives a restart, and arrives once and in order',
  async provider => {
    const world = await openSending(provider)
    const goOnline = world.goOffline()
    const drafts = Array.from({ length: 10 }, (_, index) => `Draft ${index}`)
    const sends = ['First', 'Second', 'Third']
    for (const subject of drafts) await world.save(subject)
    // Each send takes over a draft saved as 'Unfinished'. That text must turn up nowhere later,
    // neither delivered nor among the drafts.
    for (const subject of sends) await world.send(subject, await world.save('Unfinished'))
    // A message that waits to be sent is no draft any more: it could be sent there once more.
    expect((await world.shown('drafts')).toSorted()).toEqual(drafts)
    // Still offline, so everything has to come back from disk when the world is opened again.
    await world.service.close()
    expect(world.delivered()).toEqual([])
    await world.open()
    goOnline()
    await world.untilSettled()

    // Compared unsorted, because the messages must arrive in the order in which they were sent;
    // for the drafts the order does not matter and both sides are sorted.
    expect(world.delivered()).toEqual(sends)
    expect((await world.shown('drafts')).toSorted()).toEqual(drafts)
    expect(await dataOf(world.handlers.listFailedDraftIds(WINDOW, world.accountId))).toEqual([])
    if (provider !== 'imap') expect(world.onServer('drafts').toSorted()).toEqual(drafts)
  },
)

test.for(['gmail', 'outlook'] as const)(
  '%s: what is on its way at a sign-out is there once when the user is back',
  async provider => {
    const world = await openSending(provider)
    const { backend, service, save } = world
    // With 300 ms on each route, the sign-out begins while the first save is under way and the
    // message has not been answered.
    for (const route of [SAVE_ROUTE, SEND_ROUTE] as const) backend.faults.plan(route, { delayMs: 300 })
    // 'Last words' is saved only when the sign-out asks the windows for their drafts, and must
    // still reach the server.
    Object.assign(world.mailbox, { storeDrafts: () => save('Last words') })
    await save('Draft')
    await backend.requests.waitFor(SAVE_ROUTE, 1)
    await world.send('Message', await save('Unfinished'))
    await service.finishForSignOut(async () => true)
    await service.close()
    await world.open()
    for (const key of ['drafts', 'sent'] as const) await world.sync(key)
    const drafts = ['Draft', 'Last words']
    expect([world.onServer('drafts').toSorted(), world.onServer('sent')]).toEqual([drafts, ['Message']])
    expect([(await world.shown('drafts')).toSorted(), await world.shown('sent')]).toEqual([
      drafts,
      ['Message'],
    ])
  },
)

test.for(SERVERS)(
  'two saves, a send and a discard at once deliver the newest text once and leave no draft: %j',
  async server => {
    const world = await openSending(server.provider, server)
    const { handlers, accountId, backend } = world
    // A fixed seed gives the same delays in each run, so a failing order can be repeated.
    const random = seededRandom(7)
    const subjects = Array.from({ length: 8 }, (_, round) => `Final ${round}`)
    for (const subject of subjects) {
      const pickDelay = () => ({ delayMs: random.pick([0, 2, 5, 20]) })
      // The delays of a round are ended at its close, so that none is left for the requests of the
      // next.
      const faults = ([SAVE_ROUTE, SEND_ROUTE] as const).map(route =>
        backend.faults.plan(route, pickDelay(), 9),
      )
      world.smtp?.fail('receipt', pickDelay(), 1)
      const emailId = await world.save('First')
      // In about half of the rounds the first save is uploaded beforehand, and the others then use
      // an id that may be out of date. In the rest all of them meet the first upload.
      if (random.chance(0.5)) await world.untilSettled()
      // Whatever order these four end in, the send wins: the later saves must not bring the draft
      // back, and the discard must not stop the message.
      await Promise.all([
        world.save('Second', emailId),
        world.save('Third', emailId),
        world.send(subject, emailId),
        dataOf(handlers.deleteDraft(WINDOW, { accountId, emailId })),
      ])
      await world.untilSettled()
      for (const end of faults) end()
    }
    expect(world.delivered()).toEqual(subjects)
    if (server.provider !== 'imap') expect(world.onServer('drafts')).toEqual([])
    await waitFor('the cache to hold the sent messages alone', async () => {
      await world.sync('sent')
      // Reads all cached rows of the account, so a draft left in any folder would show up as an
      // extra subject.
      const cached = world.query('SELECT subject FROM emails WHERE account_id = ?', accountId)
      expect(cached.toSorted()).toEqual(subjects.toSorted())
      // An Outlook copy shows only once it has been confirmed.
      return (await world.shown('sent')).length === subjects.length
    })
  },
)

test('a refused send waits in the outbox, and its retry ends like any send', async () => {
  const world = await openSending('outlook', { outlook: 'copy with the same id' })
  const { handlers } = world
  // Marked as not retryable, the refusal ends the send as a dead entry instead of being repeated
  // by the queue. It answers one request, so the retry by hand gets through.
  world.backend.faults.plan(SEND_ROUTE, { answer: refusal(422, 'refused', 'No', { retryable: false }) })
  const { opId } = await world.send('Final', await world.upload('Draft'))
  await waitFor('the failed draft', async () => `${await world.shown('drafts')}` === 'Final send_failed')
  // The draft's state and the queue's count are awaited separately, because the retry needs the
  // dead entry and not just the mark on the draft.
  await waitFor('the summary', async () => (await dataOf(handlers.opsQueueSummary())).dead === 1)
  // This recovery does not apply to a plain refusal. It must answer false and leave the entry
  // alone, or the next line would have nothing to retry.
  expect(await dataOf(handlers.recoverSendAsFailure(WINDOW, opId, 'resend_from_primary'))).toBe(false)
  expect(await dataOf(handlers.opsRetryDead(WINDOW, opId))).toBe(true)
  await expectSentOnce(world, 'Final')
})

test('a send that waits behind an upload is kept as a draft by the drain, and still leaves once', async () => {
  const world = await openSending('gmail')
  const { backend, mailbox, query } = world
  // Keeps the upload open until the test resolves it, which fixes the order of events without any
  // delay.
  const upload = Promise.withResolvers<void>()
  backend.faults.plan(SAVE_ROUTE, { heldUntil: upload.promise })
  const emailId = await world.save('Draft')
  await backend.requests.waitFor(SAVE_ROUTE)
  // Not awaited here: the send waits for the held upload, so awaiting it before `upload.resolve()`
  // would never end.
  const sent = world.send('Final', emailId)
  await waitFor('the step', () => mailbox.opsService?.listDraftRequests().size === 1)
  // The upload is still held, so the drain has to finish without it. The text of the waiting send
  // must by then be kept as a draft, in the cache and in the queued save.
  await drainDraftWrites(mailbox, 1)
  expect(await world.shown('drafts')).toEqual(['Final'])
  expect(query(`SELECT payload_json ->> '$.apply.composeData.subject' FROM op_queue`)).toEqual(['Final'])

  upload.resolve()
  await sent
  await expectSentOnce(world, 'Final')
  expect(world.onServer('drafts')).toEqual([])
})

test('the last save of a draft reaches the server also when its message cannot be queued', async () => {
  const world = await openSending('gmail')
  // The upload gives the draft another id, which the composer may not know yet.
  const emailId = await world.save('Half')
  await world.untilSettled()
  const goOnline = world.goOffline()
  // Saved under the old id and offline, 'Whole' exists only in the queue when the send is tried.
  await world.save('Whole', emailId)
  // The trigger refuses entries of the type `send` alone; saves can still be queued. If the send
  // dropped the waiting save before its own entry was stored, 'Whole' would be lost.
  world.query(`CREATE TRIGGER refuse BEFORE INSERT ON op_queue WHEN NEW.op_type = 'send'
    BEGIN SELECT raise(ABORT, 'refused'); END`)
  await expect(sendEmail(world.mailbox, world.message('Whole', { emailId }))).rejects.toThrow('refused')
  goOnline()
  await world.untilSettled()
  expect(world.onServer('drafts')).toEqual(['Whole'])
})

test('the time in which a send can be taken back begins when the upload of its draft has ended', async () => {
  const world = await openSending('gmail')
  const { backend, mailbox } = world
  await world.config.setUndoSendDelaySeconds(30)
  const upload = Promise.withResolvers<void>()
  backend.faults.plan(SAVE_ROUTE, { heldUntil: upload.promise })
  const emailId = await world.save('Draft')
  await backend.requests.waitFor(SAVE_ROUTE)
  const sent = world.send('Final', emailId)
  await waitFor('the step', () => mailbox.opsService?.listDraftRequests().size === 1)
  const pressedAt = Date.now()
  // The gap makes the two starting points differ. With the press at 0 and the upload ending at 11
  // ms, a hold counted from the press would end at 30,000 ms and miss the 30,011 asked for below.
  await waitFor('a later time', () => Date.now() > pressedAt + 10)
  const uploadedAt = Date.now()
  upload.resolve()
  expect((await sent).undoUntil).toBeGreaterThanOrEqual(uploadedAt + 30_000)
})

/** Opens a send whose answer was lost, after the same text has left once before. */
const openUncertainSend = async (isDraftOnServer = false) => {
  const world = await openSending('imap')
  const { smtp } = world
  const otherClient = await world.connectOtherClient?.()
  if (!smtp || !otherClient) throw new Error('No mail server')
  // The first 'Final' is already in Sent, so finding that subject there proves nothing about the
  // second message.
  await world.send('Final')
  await expectSentOnce(world, 'Final')
  // The server takes the mail but the connection drops before the receipt, so it is delivered
  // while the application cannot know.
  smtp.fail('receipt', 'drop', 1)
  if (isDraftOnServer) await otherClient.append('Drafts', rawMail('Subject: Draft', '', 'Hello'), ['\\Draft'])
  await world.sync('drafts')
  const emailId = isDraftOnServer ? (await world.list('drafts'))[0]?.id : await world.save('Draft')
  await world.send('Final', emailId)
  await waitFor('the failed draft', async () => `${await world.shown('drafts')}` === 'Final send_failed')
  await waitFor('the summary', async () => (await dataOf(world.handlers.opsQueueSummary())).dead === 1)
  // The second mail the server took, counted from 0, is the one whose answer was lost.
  const content = smtp.mails[1]?.content ?? ''
  return {
    ...world,
    emailId,
    otherClient,
    // Files the lost message in Sent as a provider would. `change` can alter the copy first, for
    // instance its Message-ID.
    fileCopy: (change = (copy: string) => copy) => otherClient.append('Sent', change(content)),
    failedSends: async () => (await world.outbox()).filter(({ status }) => status === 'dead').length,
  }
}

test.each([
  ['at once', 'under its own'],
  ['at once', 'under another'],
  ['after a restart', 'under its own'],
])(
  'a message whose answer was lost ends as sent %s, when the provider has filed it %s Message-ID',
  async (time, id) => {
    const world = await openUncertainSend()
    if (time === 'after a restart') await world.service.close()
    // Only the start of the id is replaced, so the copy has another Message-ID while the rest of
    // the message is the same.
    await world.fileCopy(copy => (id === 'under another' ? copy.replace('<vedovud.', '<relay.') : copy))
    // After a restart the copy is already there when the application opens; at once, it arrives
    // while the application runs.
    if (time === 'after a restart') await world.open()
    await world.sync('inbox')
    await waitFor('the end of the send', async () => (await world.failedSends()) === 0)
    await waitFor('its copy', async () => (await world.shown('sent')).length === 2)
    // Two deliveries are the first 'Final' and the uncertain one. A third would mean that the
    // message was sent again instead of being found.
    expect([await world.shown('drafts'), world.delivered()]).toEqual([[], ['Final', 'Final']])
    expect(world.pushed('onOpsDrainSuccess').at(-1)).toMatchObject({ sendSuccesses: [{ subject: 'Final' }] })
  },
)

test('a message ends as sent when the application was killed before its copy was in Sent', async () => {
  const world = await openUncertainSend()
  const { service, api, accountId, backend, userDataFolder = '', smtp } = world
  await service.close()
  await api.discardNativeLogin(accountId)
  // The path is built from the user and a hash of the account id, and must match the one the
  // application uses, or the kept copy would not be found at the next start.
  const folder = join(userDataFolder, 'unfiled-copies', backend.store.user.id, hash('sha256', accountId))
  // The signal is aborted from the start and `appendSent` is a mock, so the copy is kept in the
  // folder but never reaches Sent, as when the process dies in between.
  const killed = createUnfiledCopies({ appendSent: vi.fn(), folder, signal: AbortSignal.abort() })
  const content = smtp?.mails[1]?.content ?? ''
  // The `m` flag lets the pattern match a single header line, and `\r?` keeps the carriage return
  // out of the id.
  await killed.keep(Buffer.from(content), /^Message-ID: (.+?)\r?$/m.exec(content)?.[1] ?? '')
  await world.open()
  await world.stores().opsService.settleUncertainSends(accountId)
  expect([await world.shown('drafts'), await world.failedSends()]).toEqual([[], 0])
})

test('what was edited after an answer was lost stays a draft, also when the message was sent', async () => {
  const world = await openUncertainSend()
  // The new words were never sent, so the copy found afterwards must not take this draft away.
  await world.save('Final, with more words', world.emailId)
  await world.fileCopy()
  await world.stores().opsService.settleUncertainSends(world.accountId)
  expect(await world.shown('drafts')).toEqual(['Final, with more words'])
})

test.each([
  ['here', false],
  ['on the server', true],
])('what is saved in a draft %s just when its message turns out to be sent stays', async (_, isOnServer) => {
  const world = await openUncertainSend(isOnServer)
  await world.fileCopy()
  const { opQueueStorage, opsService } = world.stores()
  // Taken off its object and called without it below, which works only as long as `getById` does
  // not use `this`.
  const { getById } = opQueueStorage
  let saved: Promise<unknown> | undefined
  Object.assign(opQueueStorage, {
    getById(opId: string) {
      // The first look at the queue entry starts the save, and `??=` keeps later looks from
      // starting another. It is not awaited, so the save runs against the settling of the send.
      saved ??= world.save('More words', world.emailId)
      return getById(opId)
    },
  })
  await opsService.settleUncertainSends(world.accountId)
  await saved
  await world.untilSettled()
  expect(await world.shown('drafts')).toEqual(['More words'])
})

test('the draft of another program leaves its server once its message turns out to be sent', async () => {
  const world = await openUncertainSend(true)
  await world.fileCopy()
  await world.sync('inbox')
  await waitFor('an empty folder', async () => {
    // Asks the mail server through the other client, because an empty list in the cache would not
    // prove that the draft has left the server.
    const folder = await world.otherClient.status('Drafts', { messages: true })
    return folder && folder.messages === 0
  })
})

test('a message that no provider has filed stays a draft, and is looked for once', async () => {
  const world = await openUncertainSend()
  const { opsService } = world.stores()
  await opsService.settleUncertainSends(world.accountId)
  await world.fileCopy()
  // The copy is there by now, but the first search has ended without it and is not repeated, so
  // the send stays failed.
  await opsService.settleUncertainSends(world.accountId)
  expect([await world.shown('drafts'), await world.failedSends()]).toEqual([['Final send_failed'], 1])
})

test('a quit waits for a message on its way, so that no draft of it is left', async () => {
  const world = await openSending('imap')
  const emailId = await world.save('Draft')
  await world.untilSettled()
  // The message is delivered half a second before its receipt comes. A quit in that gap without
  // waiting would leave a draft of a message that has already gone.
  world.smtp?.fail('receipt', { delayMs: 500 }, 1)
  await world.send('Final', emailId)
  await waitFor('the delivery', () => world.delivered().length === 1)
  await world.service.closeForQuit()
  await world.open()
  expect([world.delivered(), await world.shown('drafts')]).toEqual([['Final'], []])
})

test.each(['quit', 'sign-out'])(
  'a message that a %s would cut off leaves at the next start, once',
  async end => {
    const world = await openSending('imap')
    const { service, smtp, api, backend, userDataFolder } = world
    if (!smtp || !userDataFolder) throw new Error('No mail server')
    // This promise never resolves, so the server does not get past the data and nothing is
    // delivered before the restart.
    smtp.fail('data', { heldUntil: new Promise(() => undefined) }, 1)
    await world.send('Final')
    await waitFor('the upload', () => smtp.commands.includes('DATA'))
    if (end === 'quit') await service.closeForQuit()
    else {
      let elapsedMs = performance.now()
      // Each reading of the clock is ten seconds later than the last, so six further readings make
      // a minute without any real waiting.
      const clock = vi.spyOn(performance, 'now').mockImplementation(() => (elapsedMs += 10_000))
      // Puts the clock back also when the test fails before the question to the user is reached.
      onTestFinished(() => clock.mockRestore())
      // The user is asked when the message has had its minute.
      await service.finishForSignOut(async () => {
        clock.mockRestore()
        return true
      })
      await service.close()
    }
    api.startNativeMail(backend.store.user.id, userDataFolder)
    await world.open()
    await expectSentOnce(world, 'Final')
  },
)

test('a quit waits for the upload on its way and begins no other, so that no draft is there twice', async () => {
  const world = await openSending('gmail')
  const { backend } = world
  const upload = Promise.withResolvers<void>()
  backend.faults.plan(SAVE_ROUTE, { heldUntil: upload.promise })
  await world.save('On its way')
  await backend.requests.waitFor(SAVE_ROUTE)
  await world.save('Waiting')
  // Not awaited yet, as the quit waits for the upload that is released on the next line.
  const closing = world.service.closeForQuit()
  upload.resolve()
  await closing
  expect(world.onServer('drafts')).toEqual(['On its way'])

  await world.open()
  await waitFor('the other upload', () => world.onServer('drafts').length === 2)
  await world.untilSettled()
  await world.sync('drafts')
  // Reads the rows themselves: a draft uploaded twice, or kept under its old id too, would appear
  // as a second row with the same subject.
  expect(world.query('SELECT subject FROM emails WHERE is_draft ORDER BY subject')).toEqual([
    'On its way',
    'Waiting',
  ])
})

test('a reply that is posted into a group shows in its conversation, and leaves neither a draft nor a Sent row', async () => {
  const world = await openSending('outlook')
  // Starts a conversation in the group folder. The reply joins its thread, which is why two posts
  // are expected at the end.
  const { threadId } = world.mail.of('outlook').deliver({ folderIds: [GROUP_FOLDER.id] })
  const emailId = await world.upload('Agreed')
  const reply = { emailId, threadId, groupId: SAMPLE_GROUP.id, deliveryMode: 'outlook_group_reply' } as const
  await world.mailbox.longPollService?.stop()
  await dataOf(world.handlers.send(WINDOW, world.message('Agreed', reply)))
  await world.untilSettled()
  expect([await world.shown('drafts'), await world.shown('sent'), world.total('drafts')]).toEqual([[], [], 0])
  const posts = () => world.stores().storage.getEmailsForFolder(world.accountId, GROUP_FOLDER.id, {})
  await expect
    .poll(async () => (await posts()).emails.filter(post => post.threadId === threadId))
    .toHaveLength(2)
})

test('a message of an unknown account, or without recipients and body, is not queued', async () => {
  const { handlers, message, outbox } = await openSending('gmail')
  const answers = await Promise.all([
    handlers.send(WINDOW, message('Lost', { accountId: 'gmail-nobody@example.org' })),
    handlers.send(WINDOW, { ...message('Lost'), to: undefined as never }),
  ])
  expect(answers).toMatchObject([
    { error: { message: 'account_not_registered' } },
    { error: { message: 'invalid_args' } },
  ])
  expect(await outbox()).toEqual([])
})

test("a send past the queue gets the draft's present ids, and no save is left behind it", async () => {
  const world = await openSending('gmail')
  const temporaryId = await world.save('Draft')
  await world.untilSettled()
  world.goOffline()
  // Saved under the old id, the draft answers with its present one, and this save stays queued
  // because the world is offline.
  const emailId = await world.save('Waiting', temporaryId)
  const prepared = await prepareDirectSend(
    world.mailbox,
    world.message('Final', { emailId: temporaryId, draftId: 'stale' }),
  )
  // Both ids that were passed in are out of date and must be replaced. On this server a draft's id
  // is its email id with an `r` in front.
  expect(prepared).toMatchObject({ emailId, draftId: `r${emailId}` })
  // The waiting save has to leave the queue, or it would create the draft again after the message
  // has gone.
  expect((await world.outbox()).filter(({ status }) => status === 'queued')).toEqual([])
})
