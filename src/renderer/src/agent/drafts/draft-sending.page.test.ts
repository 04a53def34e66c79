/*
 * Drives draft cards against a simulated bridge and checks what reaches the mailbox, the agent's
 * file, the device's storage and the toasts. `openCard` builds that bridge; a test changes
 * `errors`, `server` and `project` between its steps, and the handlers read them anew at each
 * call. Requests to save, send or schedule are recorded before they are answered, so the arrays
 * count refused attempts too. `openAgain` makes a further card for the same path that shares the
 * bridge, the stores and localStorage. Such a card starts bare: a test that edits with it awaits
 * `setUp` and then assigns a composer.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, watch } from 'vue'
import { scheduleSendSlots } from '#renderer/compose/schedule-slots.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { listenToSentDrafts } from '#renderer/mail/draft-coordination.ts'
import { useReturnedSends } from '#renderer/mail/returned-sends.ts'
import { parseVedovudFile } from '#shared/agent/email-draft-file.ts'
import { buildInlineAttachmentUrl } from '#shared/mail/attachment-url.ts'
import type { Account } from '#shared/types/account.ts'
import type { VedovudDraftParams } from '#shared/types/agent-mail.ts'
import type { ComposeDraftSnapshot, ComposeEmailData, PendingDraft } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'
import type { ScheduledEmail } from '#shared/types/scheduled-email.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { restartStores } from '#tests/support/page/restart-stores.ts'
import { createDraftCard } from './create-draft-card.ts'
import { digestText } from './draft-binding.ts'
import { draftTerminalState } from './end-states.ts'
import { draftSaveGateForTurn, waitForDraftSave } from './save-gate.ts'

// The tests share one project id and one path, so anything left behind would apply to the next
// test's draft. Both calls are needed: the stores live in memory, while records such as those
// under `vedovud.agentDraftSend:` stay in localStorage when the stores restart.
beforeEach(() => {
  restartStores()
  localStorage.clear()
})

/**
 * Ends with a line break and has no marks of an end, so tests can append further tags to get a
 * newer or already sent version. `FILE.replace('ready', …)` changes the first match only, which is
 * the word in the HTML.
 */
const FILE = `<vedovud-to>bo@x.example</vedovud-to>
<vedovud-account>ada@x.example</vedovud-account>
<vedovud-subject>Samples</vedovud-subject>
<vedovud-html><p>They are ready.</p></vedovud-html>
`
const PATH = 'out/Samples.vedovud'

/**
 * Wraps data as the bridge does when a call succeeds.
 */
const ok = <Data>(data: Data): IpcResult<Data> => ({ success: true, data })

/** Opens a card whose composer contains what the test sets. */
const openCard = async ({
  file = FILE,
  isSendCheckPassed = true,
  hasMailbox = true,
  otherMailboxes = [] as readonly Account[],
} = {}) => {
  // The arrays are spread into the result of `openCard`, so a test holds the same arrays that the
  // handlers push into. They must be added to and not replaced, or the test would look at an old
  // one.
  const calls = {
    sent: [] as VedovudDraftParams[],
    saved: [] as VedovudDraftParams[],
    scheduled: [] as ComposeEmailData[],
    files: [] as string[],
    learned: [] as unknown[],
  }
  // While a key is set, the matching handler refuses every call, so a test ends the failure by
  // deleting the key or setting it to undefined. `project` refuses the list of files, `read` the
  // content of the file, `file` the writing of it, and `draft` the reading from Drafts.
  const errors: Partial<
    Record<'save' | 'send' | 'schedule' | 'file' | 'read' | 'project' | 'draft', IpcError>
  > = {}
  /** The current state of the project. */
  const project = { text: file, isFileDeleted: false }
  /** `waiting` is null while the scheduled messages cannot be listed. */
  const server = {
    isSilent: false,
    losesAnswers: false,
    // Runs inside a conditional file write, before the digests are compared. A change to
    // `project.text` here therefore falls between the card's own look at the file and the write.
    beforeSave() {},
    // Runs after the message was recorded and before the answer, so whatever a test does here
    // happens in the middle of a send.
    async whileSending() {},
    // Holds back the list of accounts, which keeps a card in the middle of `setUp` for as long as
    // the test wants.
    async whileListing() {},
    missingFiles: [] as readonly string[],
    draftReads: 0,
    cacheReads: 0,
    /** A change from Drafts is still waiting to be uploaded. */
    isWaiting: false,
    /** The draft as it is in Drafts. Null after it was sent or discarded there. */
    inDrafts: {} as Partial<EmailRow> | null,
    waiting: [] as readonly Partial<ScheduledEmail>[] | null,
  }
  const failing = <Data>(error: IpcError | undefined, data: Data): IpcResult<Data> =>
    error ? { success: false, error } : ok(data)
  const account = {
    id: 'gmail-ada@x.example',
    email: 'ada@x.example',
    platform: 'gmail',
  } as Account
  // `connectMailbox` pushes into this same array, so both the next listing and the pushed event
  // contain the new account.
  const accounts = hasMailbox ? [account, ...otherMailboxes] : []
  const { push } = openPageBridge({
    mail: {
      async listAccounts() {
        await server.whileListing()
        return ok(accounts)
      },
      readEmail({ emailId, cacheOnly }) {
        // Cached reads and reads from the server are counted apart, and before any refusal, so
        // failed reads count as well. Tests poll `cacheReads` to know that a card has reacted to
        // an event even if nothing visible changes.
        if (cacheOnly) server.cacheReads++
        else server.draftReads++
        // An unreachable server and a vanished draft are different answers: the first gives the
        // error of the test, the second the code `email-gone`. The card may conclude only from the
        // second that the draft was sent or discarded.
        if (errors.draft) return { success: false, error: errors.draft }
        // The answer repeats whichever message id was asked for but keeps `d1`, so a read with an
        // outdated id still finds the draft after `renameDraft`.
        const ids = { id: emailId, accountId: account.id, draftId: 'd1', isDraft: true }
        if (server.inDrafts) return ok({ ...ids, ...server.inDrafts } as EmailRow)
        return { success: false, error: { message: 'Gone', code: 'email-gone' } }
      },
      getPendingDraft: emailId => ok(server.isWaiting ? ({ emailId } as PendingDraft) : null),
      listScheduled: () =>
        server.waiting
          ? ok(server.waiting as ScheduledEmail[])
          : { success: false, error: { message: 'offline' } },
      scheduleSend(message) {
        calls.scheduled.push(message)
        // This promise stays open for good. To the card it looks like a request whose answer had
        // not come when the application ended.
        if (server.isSilent) return new Promise(() => {})
        // The id contains angle brackets on purpose. It is written into a file made of tags and
        // must come out unchanged when that file is parsed.
        return failing(errors.schedule, {
          scheduledActionId: 'action<1>',
          scheduledAt: message.scheduledTime ?? '',
          platform: 'gmail',
        })
      },
    },
    auth: { getSession: () => ({ gkAiInboxScheduleSend: true }) as never },
    emailBrain: {
      recordAiDraftEdit(edit) {
        calls.learned.push(edit)
        return ok(true as never)
      },
    },
    nativeAgent: {
      vedovudDraftUpsert(draft) {
        calls.saved.push(draft)
        // A save that names a draft no longer in Drafts creates another one. With `inDrafts` null,
        // a save for `d1` is answered with `d2`, while a save without a draft id is answered with
        // `d1`.
        const isGone = draft.draftId && !server.inDrafts
        return failing(errors.save, { draftId: isGone ? 'd2' : 'd1', messageId: '18c2f0a1b2c3d4e5' })
      },
      async vedovudSend(message) {
        calls.sent.push(message)
        await server.whileSending()
        return failing(errors.send, { messageId: 'm9', missingFiles: server.missingFiles })
      },
      projectFileSave({ content, replaces }) {
        // `replaces` is the digest of the text that the writer believes to be in the file. Writes
        // without it skip both the hook and the comparison.
        if (replaces) server.beforeSave()
        // A write based on an outdated text is refused before it is recorded. That is why `files`
        // stays empty when the agent was faster, although the card did try.
        if (replaces && replaces !== digestText(project.text))
          return { success: false, error: { message: 'The file has changed' } }
        calls.files.push(content)
        // The text is stored before the answer can get lost. With `losesAnswers`, the caller sees
        // a failure while the file already holds the new content. With `errors.file`, the attempt
        // is recorded but the file keeps its old text.
        if (!errors.file) project.text = content
        if (server.losesAnswers) return { success: false, error: { message: 'No answer' } }
        return failing(errors.file, {})
      },
      // Two cases that a card must tell apart from the outside: the project cannot be listed at
      // all, or it can and the file is no longer in it.
      homeProjectFiles: () =>
        errors.project
          ? { success: false, error: errors.project }
          : ok(project.isFileDeleted ? [] : [{ name: PATH, path: PATH, kind: 'txt', downloadUrl: 'file' }]),
      homeFetchFileText: () => failing(errors.read, project.text),
    },
  })
  // Every card of one `openCard` lives in this scope, so `close` stops the watchers of all of them
  // at once. What a card has already started, such as a save or its next attempt, can go on
  // afterwards.
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  // Reads `project.text` at the moment of the call, so a card opened after the agent has rewritten
  // the file starts from the new text. It does not run `setUp`, which lets a test look at what is
  // known from the file and the device alone.
  const openAgain = () => {
    const card = scope.run(() => createDraftCard({ content: project.text, projectId: 'p1', path: PATH }))
    if (!card) throw new Error('no card')
    return card
  }
  const card = openAgain()
  await card.setUp()
  const snapshot = {
    mode: 'draft',
    accountId: account.id,
    selfAddrs: [],
    to: ['Bo <bo@x.example>'],
    cc: [],
    bcc: [],
    subject: 'Samples',
    body: '<p>They are ready, Bo.</p>',
    originMessageId: null,
  } satisfies ComposeDraftSnapshot
  // A writable view of the same object. `snapshot()` hands out a copy, so params that a card has
  // already read stay as they were when a test assigns a new body during a running save.
  const written: { -readonly [Field in keyof ComposeDraftSnapshot]: ComposeDraftSnapshot[Field] } = snapshot
  card.composer = {
    snapshot: () => ({ ...written }),
    commitForSend: () => true,
    stopAtOpenName: () => false,
    flushPendingForClose() {},
    waitForUploads: () => null,
    applyReconciledAttachments() {},
    reviewBeforeSend: async () => isSendCheckPassed,
    cancelSendCheck() {},
    isSendCheckCurrent: () => isSendCheckPassed,
    sendCheckEnabled: false,
    sendCheckBusy: false,
    scheduleAllowed: true,
    // With null here, `saveParams` uses `state.agentDraftBaseline` as the text from which the
    // user's edits are measured.
    peekAiDraftBaseline: () => null,
    consumeAiDraftBaseline: () => null,
  }
  card.state.canSend = true
  // Must come after the composer is set, because it takes the text on screen as the starting point
  // for later comparisons. Without it, an automatic save could not tell an edit from the text that
  // was there at the start.
  card.onBaselineReady()
  // An automatic save needs both parts: `isUnchanged` returns true as long as `isEdited` is false,
  // whatever the body is. Only the first card is marked, so a test that types for another card has
  // to set `isEdited` there itself.
  const type = (body: string): void => {
    written.body = body
    card.state.isEdited = true
  }
  /** Closes the card while the server refuses saves. From then on, timers only advance on request. */
  const leaveUnsaved = (body: string): void => {
    errors.save = { message: 'The server is busy' }
    type(body)
    // The timers are replaced before the card is left, so that the timer for the next attempt,
    // which starts after the failure, is already a simulated one.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    card.saveBeforeLeaving()
  }
  const signOut = () => push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  const tellOfMailboxes = () => push('mail', 'onAccountsUpdated', { accounts })
  const connectMailbox = () => {
    accounts.push(account)
    tellOfMailboxes()
  }
  // The text has to change before the event is pushed. The event carries only ids, and the card
  // reads the text itself in response.
  const writeInDrafts = (htmlBody: string) => {
    server.inDrafts = { to: ['Bo <bo@x.example>'], subject: 'Samples', htmlBody }
    push('mail', 'onEmailDetailUpdated', { accountId: account.id, emailId: '18c2f0a1b2c3d4e5' })
  }
  /** Gmail has given the draft a new message id. */
  const renameDraft = (newId: string) =>
    push('mail', 'onDraftIdRewired', {
      accountId: account.id,
      oldId: '18c2f0a1b2c3d4e5',
      newId,
      draftId: 'd1',
      savedAttachments: [],
    })
  const close = () => scope.stop()
  const mailboxes = { connectMailbox, tellOfMailboxes }
  return {
    card,
    written,
    type,
    leaveUnsaved,
    writeInDrafts,
    renameDraft,
    project,
    server,
    errors,
    openAgain,
    signOut,
    ...mailboxes,
    close,
    ...calls,
  }
}

/**
 * The newest toast comes first, so `toasts()[0]` is the outcome of the last action and longer
 * lists read backwards in time.
 */
const toasts = () => useAppToast().toasts.value.map(({ text }) => text)
/**
 * Looks up the end by project and path, without any card. It is undefined while the draft counts
 * as open.
 */
const endInList = () => draftTerminalState('p1', { name: PATH, path: PATH })

test('a sent draft removes the saved one, and its file says when it was sent', async () => {
  const { card, written, sent, files, learned } = await openCard()
  await card.saveDraft()
  // Assigned directly and not saved, so the send itself has to pick up the latest text. The ids it
  // sends along come from the answer to the earlier save.
  written.body = '<p>They are ready, dear Bo.</p>'
  await card.send()
  expect(sent).toMatchObject([{ body: written.body, draftId: 'd1', emailId: '18c2f0a1b2c3d4e5' }])
  expect([card.end?.kind, endInList()]).toEqual(['sent', 'sent'])
  expect(toasts()[0]).toBe('“Samples” was sent')
  // `send` does not wait for the file. The first entry comes from the save and the second from the
  // send, so the test has to poll for it.
  await expect.poll(() => files).toHaveLength(2)
  expect(parseVedovudFile(files[1] ?? '')).toMatchObject({
    sentMessageId: 'm9',
    text: 'They are ready, dear Bo.',
  })
  await expect.poll(() => learned.at(-1)).toMatchObject({ finalHtml: written.body, firstRecipientName: 'Bo' })
  await card.send()
  expect(sent).toHaveLength(1)
})

test.for(['discardDraft', 'send'] as const)(
  'a draft that the agent writes again with the same text is open again after %s',
  async end => {
    const { card, project, openAgain } = await openCard()
    await card[end]()
    // `FILE` lacks the mark that the end has left in the file. An end remembered for this path
    // must therefore not outlive the text it belonged to, even though path and words are the same
    // as before.
    project.text = FILE
    expect(openAgain().end).toBeNull()
  },
)

test('a draft is not sent if the accepted suggestion contains a recipient without an address', async () => {
  const { card, sent } = await openCard()
  let hasOpenName = false
  // The open name appears only when `commitForSend` accepts the suggestion. A card that asked
  // `stopAtOpenName` first would get false and send the message.
  Object.assign(card.composer ?? {}, {
    commitForSend() {
      hasOpenName = true
      return true
    },
    stopAtOpenName: () => hasOpenName,
  })
  await card.send()
  expect(sent).toEqual([])
})

test('a draft that its composer holds back is not sent, and only the composer says why', async () => {
  const { card, sent } = await openCard()
  let reason = ''
  Object.assign(card.composer ?? {}, {
    commitForSend() {
      reason = 'Still writing'
      return false
    },
    // Asking for open names clears the reason, so this test fails if the card goes on to ask after
    // `commitForSend` has already refused.
    stopAtOpenName() {
      reason = ''
      return false
    },
  })
  await card.send()
  expect([sent, toasts(), reason]).toEqual([[], [], 'Still writing'])
})

test('a sent draft does not reveal the account of a pasted picture, while the saved one still refers to it', async () => {
  const { card, written, sent, saved } = await openCard()
  // The address of the picture contains the id of the account it came from. The saved draft needs
  // it to show the picture again, whereas the sent message keeps only the alternative text.
  const address = buildInlineAttachmentUrl('imap-private@mail.test', 'm', '2')
  written.body = `<p>See <img src="${address}" alt="Plan"></p>`
  await card.saveDraft()
  await card.send()
  expect(saved).toMatchObject([{ body: written.body }])
  expect(sent).toMatchObject([{ body: '<p>See <img alt="Plan"></p>' }])
})

// The code decides the wording. With `send_outcome_unknown` the message may have left, so the user
// is sent to the Sent folder first; without a code, trying again is the right advice.
test.for([
  [{ code: 'send_outcome_unknown' }, '“Samples” may have been sent. Check Sent before you send it again.'],
  [
    { code: 'send_outcome_unknown', reason: 'recipients_refused' },
    '“Samples” did not reach everybody. Check Sent before you send it again.',
  ],
  [{}, 'The message was not sent. Try again.'],
] as const)(
  'a send that fails with %j is told, never repeated, and keeps the draft',
  async ([failure, text]) => {
    const { card, errors, sent, saved, files, close } = await openCard()
    errors.send = { message: 'refused', ...failure }
    await card.send()
    // One toast, one attempt, no save and no write to the file: a failed send must not repeat
    // itself or change what is stored.
    expect([toasts(), sent.length, saved.length, files.length]).toEqual([[text], 1, 0, 0])
    expect([card.end, endInList()]).toEqual([null, undefined])
    // The server may have removed its draft, so closing the card saves the text again.
    card.saveBeforeLeaving()
    await expect.poll(() => saved).toHaveLength(1)
    close()
  },
)

test('an earlier error of a draft disappears when another card of it has sent or saved it', async () => {
  const { card, errors, openAgain } = await openCard()
  errors.send = { message: 'refused' }
  errors.save = { message: 'refused' }
  await card.send()
  await card.send()
  await card.saveDraft()
  // Three failures leave two toasts. The second failed send replaces the toast of the first,
  // because a failure is kept per draft and kind.
  expect(toasts()).toEqual([
    'The draft could not be saved. Try again.',
    'The message was not sent. Try again.',
  ])
  const next = openAgain()
  await next.setUp()
  next.composer = card.composer
  delete errors.save
  await next.saveDraft()
  // The save of the second card withdraws the save failure of the first and leaves the send
  // failure alone. `withdrawFailure` goes by the scope, which both cards share, and not by the
  // card.
  expect(toasts()).toEqual(['Draft saved', 'The message was not sent. Try again.'])
  delete errors.send
  await next.send()
  expect(toasts()).toEqual(['“Samples” was sent', 'Draft saved'])
})

test('a file that cannot be written neither prevents a send nor makes the draft look open', async () => {
  const { card, errors, sent } = await openCard()
  errors.file = { message: 'full' }
  await card.saveDraft()
  // The mailbox has accepted the text at this point. A save counts as done only when the agent's
  // file has it too, because the agent reads nothing else.
  expect(toasts()[0]).toBe('The draft could not be saved. Try again.')
  await card.send()
  expect([sent.length, card.end?.kind]).toEqual([1, 'sent'])
  await expect.poll(() => toasts()[0]).toMatch(/file could not be updated/)
  // Otherwise all messages to the agent would be held back.
  expect(draftSaveGateForTurn('p1')).toEqual({ path: PATH })
  // The new bridge starts with the original `FILE`, which has no mark of a send. That the card
  // still opens as sent shows that the end is also remembered outside the file.
  const again = await openCard()
  expect(again.card.end?.kind).toBe('sent')
})

test('the user is told which files are missing from a sent message', async () => {
  const { card, server } = await openCard()
  // The second file has no name. The comma after `Offer.pdf` shows that it still gets an entry in
  // the list and is not dropped.
  server.missingFiles = ['Offer.pdf', '']
  await card.send()
  expect(useAppToast().toasts.value[0]).toMatchObject({
    tone: 'warn',
    text: '“Samples” was sent',
    subtext: expect.stringContaining('Offer.pdf, '),
  })
})

test('nothing is sent without a recipient, an account or the checked text', async () => {
  const { card, written, sent } = await openCard({ isSendCheckPassed: false })
  await card.sendNow(true)
  written.to = []
  await card.sendNow(false)
  written.accountId = 'gone'
  await card.sendNow(false)
  // Newest first, so the list starts with the last call. That call still had no recipient either,
  // which shows that the mailbox is checked before the recipients.
  expect(toasts()).toEqual([
    'The mailbox of this message is not connected. Choose another sender.',
    'Add a recipient first.',
    'The message has changed since it was checked. Check it again before you send it.',
  ])
  expect(sent).toEqual([])
})

test('a draft can be scheduled from the earliest time on', async () => {
  // Only the date is frozen, so promises and timers run as usual. The half minute makes the
  // current time fall between two full minutes.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2024-05-06T09:00:30Z') })
  onTestFinished(() => void vi.useRealTimers())
  const departures: string[] = []
  onTestFinished(listenToSentDrafts(emailId => departures.push(emailId)))
  const { card, scheduled, files, errors, openAgain } = await openCard({
    file: `${FILE}<vedovud-forward-from-message-id>m1</vedovud-forward-from-message-id>`,
  })
  const earliest = scheduleSendSlots.earliest(new Date())
  // One millisecond before the earliest time is refused. The next call passes a text that is no
  // date at all, and it must be refused in the same way instead of reaching the server.
  await card.scheduleSend(new Date(earliest.getTime() - 1).toISOString())
  await card.scheduleSend('soon')
  expect([toasts()[0], scheduled.length]).toEqual(['This time has passed. Pick a later one.', 0])
  // A timeout says nothing about whether the server got the message. The draft stays open, and the
  // next attempt with unchanged text has to reuse the id of this one.
  errors.schedule = { message: 'Timeout after 15000ms', code: 'ETIMEDOUT' }
  await card.scheduleSend(earliest.toISOString())
  expect(toasts()[0]).toContain('may be scheduled already')
  delete errors.schedule
  await card.scheduleSend(earliest.toISOString())
  expect(scheduled.slice(1)).toMatchObject([
    { forwardFromMessageId: 'm1', includeOriginal: true, scheduledTime: earliest.toISOString() },
  ])
  // With this id, the server recognises a message that it may already have.
  expect(scheduled[1]?.clientSendId).toBe(scheduled[0]?.clientSendId)
  expect(card.end).toMatchObject({ kind: 'scheduled', at: earliest.toISOString() })
  expect(endInList()).toBe('scheduled')
  expect(parseVedovudFile(files[0] ?? '')).toMatchObject({ scheduledActionId: 'action<1>' })
  // The composer in Drafts closes.
  expect(departures).toHaveLength(1)

  // The user cancels the message in the folder "Scheduled".
  useReturnedSends().add('action<1>')
  // The open card and a newly opened one agree, so the return is looked up by the id of the
  // scheduled action and not only told to cards that happen to be open.
  expect([card.end, openAgain().end]).toEqual([{ kind: 'returned' }, { kind: 'returned' }])
})

test('a draft that was edited after a lost answer is sent neither with its old text nor twice', async () => {
  const { card, type, server, errors, scheduled } = await openCard()
  const at = scheduleSendSlots.earliest(new Date(Date.now() + 3_600_000)).toISOString()
  errors.schedule = { message: 'Timeout after 15000ms', code: 'ETIMEDOUT' }
  await card.scheduleSend(at)
  delete errors.schedule
  useAppToast().dismissAll()
  type('<p>They are ready on Monday.</p>')
  // This entry has the subject, recipient and time of the lost attempt, so that attempt may well
  // have arrived. The card must not schedule the edited text beside it, and the count stays at 1.
  server.waiting = [{ subject: 'Samples', to: ['bo@x.example'], scheduledAt: at }]
  await card.scheduleSend(at)
  expect([scheduled.length, toasts()[0]]).toEqual([1, expect.stringContaining('may be scheduled already')])
  // Now the list shows that the first attempt did not arrive. The edited text goes out under a new
  // id, since the server could take the old id for a message it already knows; hence two different
  // ids.
  server.waiting = []
  await card.scheduleSend(at)
  expect(new Set(scheduled.map(({ clientSendId }) => clientSendId)).size).toBe(2)
  expect(card.end?.kind).toBe('scheduled')
})

/** Makes the stored records look as if they came from an earlier run. */
const endApplication = (): void => {
  restartStores()
  for (const [key, record] of Object.entries(localStorage))
    if (key.startsWith('vedovud.agentDraftSend:'))
      localStorage.setItem(key, JSON.stringify({ ...JSON.parse(record), run: 0 }))
}

test('a draft shows its state after the application has ended while scheduling it', async () => {
  const { card, server, project, scheduled, openAgain } = await openCard()
  const at = scheduleSendSlots.earliest(new Date()).toISOString()
  server.isSilent = true
  // Not awaited, because the answer will not come. The poll makes sure that the request has been
  // recorded before the application "ends".
  void card.scheduleSend(at)
  await expect.poll(() => scheduled).toHaveLength(1)
  endApplication()

  const outcomes: unknown[] = []
  const openNext = async () => {
    const next = openAgain()
    await next.setUp()
    outcomes.push([next.end?.kind, toasts()[0]])
  }
  // If the list cannot be read, nothing is decided: the card stays open and warns. The next
  // opening asks again.
  server.waiting = null
  await openNext()
  const waiting = {
    scheduledActionId: 'action 7',
    scheduledAt: at,
    subject: 'Samples',
    body: '<p>Ready.</p>',
  }
  const people = { to: ['bo@x.example'], cc: [], bcc: [], attachments: [], accountEmail: 'ada@x.example' }
  const email = { ...waiting, ...people, fromAddress: null, contentType: 'html' } as const
  // Has the same subject and time but another recipient, and comes first in the list. A match that
  // ignored recipients would pick `action 6`.
  const toAnother = { ...email, scheduledActionId: 'action 6', to: ['eve@x.example'] }
  server.waiting = [toAnother, email]
  await openNext()
  const unclear = '“Samples” may be scheduled already. Look into Scheduled before you send it again.'
  expect(outcomes).toEqual([
    [undefined, unclear],
    ['scheduled', undefined],
  ])
  // The file takes over the text of the scheduled message, `<p>Ready.</p>`, and not the text of
  // the card, because the former is what will be sent.
  await expect
    .poll(() => parseVedovudFile(project.text))
    .toMatchObject({ scheduledAt: at, scheduledActionId: 'action 7', html: '<p>Ready.</p>' })
})

test('a draft that never reached the server can be scheduled again after a crash', async () => {
  const { card, server, scheduled, openAgain } = await openCard()
  server.isSilent = true
  void card.scheduleSend(scheduleSendSlots.earliest(new Date()).toISOString())
  await expect.poll(() => scheduled).toHaveLength(1)
  endApplication()
  // The scheduled list is empty, so the message did not arrive and the draft is open again. It
  // opens twice but leaves one toast, so the record of the attempt is used up the first time.
  for (const _ of ['told', 'told once']) {
    const next = openAgain()
    await next.setUp()
    expect(next.end).toBeNull()
  }
  expect(toasts()).toEqual(['The message was not sent. Try again.'])
})

test('a review by the agent receives an unchanged draft, but not one that changes while it is saved', async () => {
  const { card, written, saved } = await openCard()
  const { signal } = new AbortController()
  expect(await card.prepareSendCheckDraft(signal)).toEqual({
    fromAccount: 'ada@x.example',
    messageId: '18c2f0a1b2c3d4e5',
    draftId: 'd1',
  })
  expect(saved).toHaveLength(1)
  // The expectation is attached before the subject changes, so the rejection has a handler from
  // the start. The change itself falls between the reading of the draft and the end of its save.
  const changed = expect(card.prepareSendCheckDraft(signal)).rejects.toThrow('Draft changed while saving')
  written.subject = 'Other samples'
  await changed
})

test('a newer text in the file stays until the draft was sent', async () => {
  const { card, type, project, errors, saved, files } = await openCard()
  await card.saveDraft()
  project.text = `${FILE}<vedovud-cc>eve@x.example</vedovud-cc>`
  type('<p>Not yet.</p>')
  errors.read = { message: 'The storage does not answer' }
  await card.saveDraft({ manual: false })
  // The mailbox has the second text, but the file was not touched because its current content
  // could not be read. Writing blindly would have destroyed the agent's newer text, so the save
  // counts as failed.
  expect([saved.length, files.length, card.state.saveState]).toEqual([2, 1, 'error'])
  delete errors.read
  await card.saveDraft({ manual: false })
  // Now the file can be read and turns out to be newer than the card. The mailbox gets its third
  // save, the file stays at one write, and the card is marked as superseded instead of failed.
  expect([saved.length, files.length, card.state.superseded]).toEqual([3, 1, true])
  await card.send()
  await expect
    .poll(() => parseVedovudFile(project.text))
    .toMatchObject({ sentMessageId: 'm9', html: '<p>Not yet.</p>' })
})

test('text that was written while the agent rewrote the draft stays in Drafts when the new text is edited', async () => {
  const { card, type, project, server, saved, openAgain } = await openCard()
  type('<p>By hand.</p>')
  // The agent replaces the text while the first card still holds typed words. The second card
  // starts from the new text, so its save must name no draft id, or it would overwrite the words
  // in Drafts.
  project.text = FILE.replace('ready', 'on their way')
  await card.saveDraft()
  server.inDrafts = { to: ['Bo <bo@x.example>'], subject: 'Samples', htmlBody: '<p>By hand.</p>' }
  const next = openAgain()
  await next.setUp()
  next.composer = card.composer
  await next.saveDraft()
  expect(saved.map(({ draftId }) => draftId)).toEqual([null, null])
})

test('a text that the agent writes between the last check of the file and the save is kept', async () => {
  const { card, project, server, saved, files } = await openCard()
  const newer = `${FILE}<vedovud-cc>eve@x.example</vedovud-cc>`
  server.beforeSave = () => {
    project.text = newer
  }
  await card.saveDraft()
  // The write was refused because the digest no longer matched. The text is in the mailbox all the
  // same, so the state is `saved` and no failure is shown.
  expect([project.text, saved.length, files.length]).toEqual([newer, 1, 0])
  expect([card.state.superseded, card.state.saveState]).toEqual([true, 'saved'])
})

test('a save whose answer was lost does not count as failed, and is not repeated', async () => {
  const { card, written, server, files } = await openCard()
  server.losesAnswers = true
  written.body = '<p>Not yet.</p>'
  await card.saveDraft()
  // The answer reported a failure, so only the content of the file shows that the write took
  // effect. A single entry in `files` means that the card did not write a second time.
  expect([card.state.saveState, files.length, toasts()]).toEqual(['saved', 1, ['Draft saved']])
})

test.for(['file', 'conversation'])('a draft is saved in the mailbox even if its %s is gone', async gone => {
  const { card, errors, project, saved, type } = await openCard()
  if (gone === 'file') project.isFileDeleted = true
  else errors.project = { message: 'There is no such project', status: 404 }
  // With the file or its project gone for good, there is nothing left to write to. Counting that
  // as a failed save would have the card try forever, so the mailbox alone decides here.
  type('<p>Still here.</p>')
  card.saveBeforeLeaving()
  await card.waitForSaves()
  expect([saved.length, card.state.saveState, toasts()]).toEqual([1, 'saved', []])
})

test('text that could not be saved when the card closed reaches the mailbox later, even if the agent has rewritten the file', async () => {
  const { card, close, errors, saved, project, leaveUnsaved } = await openCard()
  leaveUnsaved('<p>By hand.</p>')
  close()
  await expect.poll(() => card.state.saveState).toBe('error')
  project.text = FILE.replace('ready', 'on their way')
  // The first new attempt comes within 15 seconds and is refused again, which makes two entries.
  // The next one follows within another 30 seconds and succeeds. A further minute adds nothing, so
  // the total stays at three.
  await vi.advanceTimersByTimeAsync(15_000)
  await expect.poll(() => saved).toHaveLength(2)
  errors.save = undefined
  // Waits until the refused attempt has ended completely. Only then has the timer for the next one
  // been set, and advancing the clock earlier would miss it.
  await expect.poll(() => card.state.saveRequests).toBe(0)
  await vi.advanceTimersByTimeAsync(30_000)
  await expect.poll(() => card.state.saveState).toBe('saved')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(saved).toMatchObject(Array(3).fill({ body: '<p>By hand.</p>' }))
  expect(toasts()).toEqual([])
})

test('a save that fails during a sign-out is not repeated for the next user', async () => {
  const { card, close, saved, signOut, leaveUnsaved } = await openCard()
  leaveUnsaved('<p>By hand.</p>')
  close()
  signOut()
  await expect.poll(() => card.state.saveState).toBe('error')
  await vi.advanceTimersByTimeAsync(15_000)
  // The one entry is the attempt made on leaving. Once the user has signed out, no further attempt
  // may run, as it would use the session of somebody else.
  expect(saved).toHaveLength(1)
})

test('unsaved text becomes only one draft if its card opens again during the next attempt', async () => {
  const { card, errors, saved, server, openAgain, leaveUnsaved } = await openCard()
  leaveUnsaved('<p>By hand.</p>')
  await expect.poll(() => card.state.saveState).toBe('error')
  errors.save = undefined
  const listing = Promise.withResolvers<void>()
  server.whileListing = () => listing.promise
  const next = openAgain()
  const opening = next.setUp()
  // The time for the next attempt passes while the new card is still waiting for the list of
  // accounts. Either of the two may save the text, but not both: one refused and one successful
  // save make two entries.
  await vi.advanceTimersByTimeAsync(15_000)
  listing.resolve()
  await opening
  next.composer = card.composer
  next.onBaselineReady()
  await expect.poll(() => next.state.saveState).toBe('saved')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(saved.map(({ draftId }) => draftId)).toEqual([null, null])
})

test('text that is saved late does not replace a newer text that has its own card by then', async () => {
  const { card, type, errors, saved, server, project, openAgain, leaveUnsaved } = await openCard()
  type('<p>Begun.</p>')
  await card.saveDraft()
  server.inDrafts = { to: ['Bo <bo@x.example>'], subject: 'Samples', htmlBody: '<p>Begun.</p>' }
  leaveUnsaved('<p>Begun by hand.</p>')
  await expect.poll(() => card.state.saveState).toBe('error')
  errors.save = undefined
  project.text = FILE.replace('ready', 'on their way')
  const next = openAgain()
  await next.setUp()
  await vi.advanceTimersByTimeAsync(15_000)
  await expect.poll(() => card.state.saveState).toBe('saved')
  // `d1` belongs to the newer text by now, so the late text goes into a draft of its own. The loop
  // below checks that cards for the newer text still hold on to `d1`.
  expect(saved.at(-1)).toMatchObject({ body: '<p>Begun by hand.</p>', draftId: null })
  const last = openAgain()
  await last.setUp()
  for (const { draftPersistence } of [next, last]) expect(draftPersistence.identity()?.draftId).toBe('d1')
})

test('text that is saved late does not replace what the user has written in Drafts since', async () => {
  const { card, type, close, errors, saved, server, leaveUnsaved } = await openCard()
  type('<p>Begun.</p>')
  await card.saveDraft()
  leaveUnsaved('<p>Begun by hand.</p>')
  close()
  await expect.poll(() => card.state.saveState).toBe('error')
  errors.save = undefined
  // Drafts no longer holds what the card saved last. Naming `d1` would overwrite the user's newer
  // words, so the late save creates a separate draft.
  server.inDrafts = { to: ['Bo <bo@x.example>'], subject: 'Samples', htmlBody: '<p>Gone on there.</p>' }
  await vi.advanceTimersByTimeAsync(15_000)
  await expect.poll(() => card.state.saveState).toBe('saved')
  expect(saved.at(-1)).toMatchObject({ body: '<p>Begun by hand.</p>', draftId: null })
})

test('discarding the old text of a draft keeps the newer one', async () => {
  const { card, project } = await openCard()
  const newer = `${FILE}<vedovud-cc>eve@x.example</vedovud-cc>`
  project.text = newer
  await card.discardDraft()
  // `discardDraft` first marks the path as discarded and takes the mark back once `superseded` is
  // set. The card has ended, yet the list shows the file as open.
  expect([card.end?.kind, project.text, endInList()]).toEqual(['discarded', newer, undefined])
})

test('a draft that was sent during a sign-out is not offered again', async () => {
  const { card, server, signOut, openAgain, files } = await openCard()
  server.whileSending = async () => signOut()
  await card.send()
  // The message has left, so its end must be remembered even though nobody is signed in any more.
  // Without that, the same draft could be sent a second time.
  expect(openAgain().end).toMatchObject({ kind: 'sent', messageId: 'm9' })
  // The next user has no access to the file.
  expect(files).toEqual([])
})

test('the next user is not told about a file that could not be updated for the previous one', async () => {
  const { card, server, errors, signOut, files } = await openCard()
  server.beforeSave = signOut
  errors.file = { message: 'not_authenticated' }
  await card.discardDraft()
  // The one entry is the refused write, which the handler records before it answers. `showFailure`
  // and similar messages must stay silent after the sign-out.
  expect([toasts(), files.length]).toEqual([[], 1])
})

test('a draft that is open in two places can be sent from only one of them', async () => {
  const { card, openAgain, sent } = await openCard()
  const other = openAgain()
  await other.setUp()
  other.composer = card.composer
  // Both sends start before either has an answer. The second card has to wait for the first and
  // adopt its outcome, including the message id `m9`.
  await Promise.all([card.send(), other.send()])
  expect(other.end).toMatchObject({ kind: 'sent', messageId: 'm9' })
  await other.send()
  expect(sent).toHaveLength(1)
})

test('a draft that opens again while it is being sent waits for the outcome, and keeps the latest text', async () => {
  const { card, type, server, errors, openAgain } = await openCard()
  const words = '<p>They are ready on Monday.</p>'
  type(words)
  const opened: unknown[] = []
  server.whileSending = async () => {
    const next = openAgain()
    // The opening is not awaited here: it waits for the send, and the send waits for this
    // function, so both would hang. The 50 milliseconds only give the card time to become ready
    // too early.
    const opening = next.setUp()
    await new Promise(resolve => setTimeout(resolve, 50))
    const wasReady = next.state.ready
    void opening.then(() => opened.push([wasReady, next.end?.kind, next.parsed?.html]))
  }
  errors.send = { message: 'refused' }
  await card.send()
  // After the refused send the card opens with the typed words, although they were not saved
  // before. After the successful one it opens with the same words as sent.
  await expect.poll(() => opened).toEqual([[false, undefined, words]])
  delete errors.send
  await card.send()
  await expect.poll(() => opened.slice(1)).toEqual([[false, 'sent', words]])
})

test('unsaved text is restored after a crash, until newer text is saved', async () => {
  const { card, type, errors, project, openAgain } = await openCard()
  const write = (body: string) => {
    type(body)
    return card.saveDraft({ manual: false })
  }
  await write('<p>One.</p>')
  errors.save = { message: 'offline' }
  await write('<p>Two.</p>')
  expect(openAgain().parsed?.html).toBe('<p>Two.</p>')
  delete errors.save
  // The last text equals the first one, which was saved before the failure. Going by the text
  // alone could mistake it for an old state and bring back "Two", which must be forgotten after
  // the later saves.
  for (const body of ['<p>Three.</p>', '<p>One.</p>']) await write(body)
  expect([parseVedovudFile(project.text)?.html, openAgain().parsed?.html]).toEqual([
    '<p>One.</p>',
    '<p>One.</p>',
  ])
})

test('each save refers to the first one until the mailbox has answered, because that one may have created a draft', async () => {
  const { card, type, errors, saved } = await openCard()
  errors.save = { message: 'no answer' }
  for (const body of ['<p>One.</p>', '<p>Two.</p>', '<p>Three.</p>', '<p>Four.</p>']) {
    type(body)
    await card.saveDraft({ manual: false })
    // Lets the first two saves fail. The third still refers to "One", since that was the first
    // without an answer, and gets through; the fourth has nothing to refer to any more.
    if (saved.length === 2) delete errors.save
  }
  expect(saved.map(({ unansweredSave }) => unansweredSave?.draft.body)).toEqual([
    undefined,
    '<p>One.</p>',
    '<p>One.</p>',
    undefined,
  ])
})

test('a draft for an address with accounts at two providers is not sent from another address', async () => {
  const otherMailboxes = [
    { id: 'gmail-home@x.example', email: 'home@x.example', platform: 'gmail', isGlobalDefault: true },
    { id: 'outlook-ada@x.example', email: 'ada@x.example', platform: 'outlook' },
  ] as Account[]
  // The address of the file matches a Gmail and an Outlook account, and a third account is the
  // default. The ambiguity must not make the card fall back to that default.
  const { card } = await openCard({ otherMailboxes })
  expect(card.state.activeAccountId).toBe('gmail-ada@x.example')
})

test('text from before the first account was connected is saved in that account', async () => {
  const { card, type, saved, connectMailbox } = await openCard({ hasMailbox: false })
  type('<p>Early.</p>')
  // Without an account, `readUnsaved` only keeps the words on this device and returns null.
  // `isEdited` stays true, so the later automatic save still regards them as unsaved.
  await card.saveDraft()
  expect(saved).toEqual([])
  connectMailbox()
  await expect.poll(() => card.state.accounts).toHaveLength(1)
  await card.saveDraft({ manual: false })
  expect(saved).toMatchObject([{ accountId: 'gmail-ada@x.example', body: '<p>Early.</p>' }])
})

test('a draft that was opened while its server did not answer can be scheduled later', async () => {
  const { card, errors, openAgain, scheduled } = await openCard()
  await card.saveDraft()
  errors.draft = { message: 'offline' }
  const next = openAgain()
  await next.setUp()
  delete errors.draft
  next.composer = card.composer
  next.state.canSend = true
  await next.scheduleSend(scheduleSendSlots.earliest(new Date(Date.now() + 3_600_000)).toISOString())
  expect(scheduled).toHaveLength(1)
})

test('a saved draft is requested only once, even if the accounts are updated while its card opens', async () => {
  const { card, type, server, openAgain, tellOfMailboxes, saved } = await openCard()
  type('<p>One.</p>')
  await card.saveDraft()
  const next = openAgain()
  const late = Promise.withResolvers<void>()
  // The first listing swaps the hook and then reports new accounts, so a second listing starts
  // during the first and stays open until `late` resolves. The card therefore handles the accounts
  // twice during one opening.
  server.whileListing = async () => {
    server.whileListing = () => late.promise
    tellOfMailboxes()
  }
  await next.setUp()
  next.composer = card.composer
  late.resolve()
  await next.saveDraft()
  await next.saveDraft()
  expect([saved.length, server.draftReads]).toEqual([3, 1])
})

test('a message to the agent first saves what was typed just now', async () => {
  const { type, errors, saved, files } = await openCard()
  type('<p>Just now.</p>')
  errors.save = { message: 'offline' }
  // The test saves nothing itself: asking for the gate starts the save of the typed text and
  // returns it as `pending`. The next call reports the error at once, and a further attempt
  // follows without another request from here.
  await draftSaveGateForTurn('p1').pending
  const { error, pending } = draftSaveGateForTurn('p1')
  expect([error, pending]).toEqual([expect.any(Error), undefined])
  delete errors.save
  await expect.poll(() => saved).toHaveLength(2)
  await draftSaveGateForTurn('p1').pending
  await expect.poll(() => draftSaveGateForTurn('p1')).toEqual({ path: PATH })
  expect(files.at(-1)).toContain('Just now.')
})

test('a draft whose save has failed stops holding back messages once it can be saved, even without changes', async () => {
  const { card, errors, saved } = await openCard()
  errors.save = { message: 'offline' }
  await card.saveDraft()
  delete errors.save
  expect(draftSaveGateForTurn('p1').error).toEqual(expect.any(Error))
  // The text is the same as in the failed save. It is sent again because `saveParams` sets
  // `saveBaseline` to null on failure, so the draft no longer counts as unchanged.
  expect([await waitForDraftSave('p1'), saved.length]).toEqual([true, 2])
})

test("changes in Drafts replace the text of the card and of the agent's file", async () => {
  const { card, type, written, writeInDrafts, project, saved, openAgain } = await openCard()
  type('<p>Of the card.</p>')
  await card.saveDraft({ manual: false })
  // The server has rewritten the HTML.
  writeInDrafts('<div>Of the  card.</div>\n')
  await card.waitForSaves()
  writeInDrafts('<p>Of Drafts.</p>')
  await expect.poll(() => card.state.mailboxDraft?.htmlBody).toBe('<p>Of Drafts.</p>')
  written.body = '<p>Of Drafts.</p>'
  // The test plays the part of the composer, which has just loaded the text from Drafts. With
  // `mailboxDraft` set, this call writes the text to the agent's file only, so the mailbox still
  // has a single save at the end.
  card.onBaselineReady()
  await expect.poll(() => parseVedovudFile(project.text)?.html).toBe(written.body)
  await card.saveDraft({ manual: false })
  expect(saved).toHaveLength(1)

  card.saveBeforeLeaving()
  writeInDrafts('<p>Later, without a card.</p>')
  const next = openAgain()
  await next.setUp()
  expect([next.state.mailboxDraft?.htmlBody, next.draftPersistence.identity()?.draftId]).toEqual([
    '<p>Later, without a card.</p>',
    'd1',
  ])
})

test('the card shows text that the user has removed in Drafts, but ignores late reports of its own earlier text', async () => {
  const { card, type, server, written, writeInDrafts } = await openCard()
  for (const body of ['<p>One.</p>', '<p>One, two.</p>']) {
    type(body)
    await card.saveDraft({ manual: false })
  }
  const shown: unknown[] = []
  // With synchronous flushing each value is noted on its own, even if two of them arrive within
  // the same tick.
  watch(
    () => card.state.mailboxDraft,
    draft => shown.push(draft?.htmlBody),
    { flush: 'sync' },
  )
  // The card saved this text itself before the current one, so it is taken for a delayed report.
  // The poll makes sure the card has looked at it before the next change arrives.
  writeInDrafts('<p>One.</p>')
  await expect.poll(() => server.cacheReads).toBe(1)
  writeInDrafts('<p>One, two, three.</p>')
  await expect.poll(() => shown).toEqual(['<p>One, two, three.</p>'])
  written.body = '<p>One, two, three.</p>'
  card.onBaselineReady()
  await card.waitForSaves()
  // The next text is again one that the card once saved. This time a change made in Drafts is
  // waiting to be uploaded, which shows that the user went back to it there, so the card must show
  // it.
  server.isWaiting = true
  writeInDrafts('<p>One, two.</p>')
  await expect.poll(() => shown).toEqual(['<p>One, two, three.</p>', '<p>One, two.</p>'])
})

test("the card still shows changes from Drafts while the agent's file cannot be written, for example offline", async () => {
  const { card, type, written, writeInDrafts, errors } = await openCard()
  type('<p>One.</p>')
  await card.saveDraft({ manual: false })
  errors.project = { message: 'offline' }
  for (const body of ['<p>One, two.</p>', '<p>One, two, three.</p>']) {
    writeInDrafts(body)
    await expect.poll(() => card.state.mailboxDraft?.htmlBody).toBe(body)
    written.body = body
    // The write to the file fails, and `recordMailboxText` marks the draft as edited so that a
    // later save tries again. It also notes the key, so `hasUnsavedChanges` does not take the text
    // for the user's own. Otherwise the next change from Drafts would look like a conflict.
    card.onBaselineReady()
    await card.waitForSaves()
  }
  expect(card.draftPersistence.identity()?.draftId).toBe('d1')
})

test('the card shows changes from Drafts even if the draft gets a new id meanwhile', async () => {
  const { card, type, writeInDrafts, renameDraft } = await openCard()
  type('<p>One.</p>')
  await card.saveDraft({ manual: false })
  writeInDrafts('<p>Of Drafts.</p>')
  // Follows without a pause, so the id changes while the card is still reading the draft under its
  // former id.
  renameDraft('18c2f0a1b2c3d4e6')
  await expect.poll(() => card.state.mailboxDraft?.htmlBody).toBe('<p>Of Drafts.</p>')
})

test('a message keeps its text during a review, and shows changes from Drafts afterwards', async () => {
  const { card, type, writeInDrafts, openAgain } = await openCard()
  type('<p>One.</p>')
  await card.saveDraft({ manual: false })
  const { composer } = card
  const other = openAgain()
  await other.setUp()
  other.composer = composer
  if (composer) card.composer = { ...composer, sendCheckBusy: true }
  writeInDrafts('<p>Newer.</p>')
  // The other card shows the change first, which proves that the event has been handled. Only then
  // does it mean something that the card under review still has no new text.
  await expect.poll(() => other.state.mailboxDraft?.htmlBody).toBe('<p>Newer.</p>')
  expect(card.state.mailboxDraft).toBeNull()
  // No second event is pushed. The card has to remember the change it held back and show it once
  // the review is over.
  card.composer = composer
  await expect.poll(() => card.state.mailboxDraft?.htmlBody).toBe('<p>Newer.</p>')
})

test('a file that was attached in Drafts is there when the card opens again', async () => {
  const { card, type, server, openAgain } = await openCard()
  type('<p>One.</p>')
  await card.saveDraft({ manual: false })
  const offer = {
    id: 'a1',
    filename: 'Offer.pdf',
    mimeType: 'application/pdf',
    size: 9,
    isInlineFromApi: false,
  }
  const attachments = [{ ...offer, contentId: null }]
  server.inDrafts = { to: ['bo@x.example'], subject: 'Samples', htmlBody: '<p>One.</p>', attachments }
  // At the first opening the agent's file lacks what Drafts has, and `onBaselineReady` brings it
  // up to date. At the second it is level, and the attachment must still be read from the mailbox.
  for (const isFileBehind of [true, false]) {
    const next = openAgain()
    await next.setUp()
    expect(next.state).toMatchObject({ mailboxDraft: { attachments }, isFileBehind })
    next.composer = card.composer
    next.onBaselineReady()
    await next.waitForSaves()
  }
})

test('a file that exists only in Drafts stays there when a card that was opened offline gets another file', async () => {
  const { card, type, written, server, errors, saved, openAgain } = await openCard()
  type('<p>One.</p>')
  await card.saveDraft({ manual: false })
  const pdf = { id: 'a1', mimeType: 'application/pdf', size: 9, contentId: null }
  const inDrafts = (filename: string): Partial<EmailRow> => ({
    to: ['bo@x.example'],
    subject: 'Samples',
    htmlBody: '<p>One.</p>',
    attachments: [{ ...pdf, filename, isInlineFromApi: false }],
  })
  server.inDrafts = inDrafts('Offer.pdf')
  const openNext = async () => {
    const next = openAgain()
    await next.setUp()
    next.composer = card.composer
    next.onBaselineReady()
    await next.waitForSaves()
    return next
  }
  // The agent's file gets the text, but cannot list the attachment.
  await openNext()
  errors.draft = { message: 'offline' }
  const next = await openNext()
  delete errors.draft
  // This card could not read the draft, so it does not know about `Offer.pdf`. Saving into `d1`
  // would replace the attachments there and lose that file, hence the second save without a draft
  // id.
  written.attachments = [{ ...pdf, filename: 'Plan.pdf', storageUrl: 'https://x.example/plan' }]
  await next.saveDraft()
  expect(saved.map(({ draftId }) => draftId)).toEqual([null, null])
  // By now the card has its own draft with exactly the text on screen.
  server.inDrafts = inDrafts('Plan.pdf')
  errors.draft = { message: 'offline' }
  const last = await openNext()
  delete errors.draft
  await last.saveDraft()
  // Again the draft could not be read at opening. This time the content on screen matches what
  // Drafts holds, so nothing can get lost and no further draft is needed.
  expect(saved.at(-1)?.draftId).toBe('d1')
})

test('removing a file before a failed save leaves no second draft behind', async () => {
  const { card, type, written, server, errors, saved, openAgain } = await openCard()
  const plan = { id: 'a1', filename: 'Plan.pdf', mimeType: 'application/pdf', size: 9, contentId: null }
  written.attachments = [{ ...plan, storageUrl: 'private://plan' }]
  type('<p>One.</p>')
  await card.saveDraft({ manual: false })
  const attachments = [{ ...plan, isInlineFromApi: false }]
  server.inDrafts = { to: ['bo@x.example'], subject: 'Samples', htmlBody: '<p>One.</p>', attachments }
  errors.save = { message: 'offline' }
  written.attachments = []
  await card.saveDraft()
  delete errors.save
  const next = openAgain()
  await next.setUp()
  next.composer = card.composer
  next.onBaselineReady()
  await next.waitForSaves()
  // Drafts still lists `Plan.pdf`, but only because the removal did not get through. The card put
  // that file there itself, so it must not count as an addition from Drafts that would call for a
  // separate draft.
  expect(saved.at(-1)).toMatchObject({ draftId: 'd1', attachments: [] })
})

test('if both Drafts and the card have changes that the other lacks, they stay in two drafts', async () => {
  const { card, type, writeInDrafts, saved } = await openCard()
  type('<p>One.</p>')
  await card.saveDraft({ manual: false })
  type('<p>One, and more.</p>')
  writeInDrafts('<p>Of Drafts.</p>')
  // The card lets go of its draft as soon as it sees that both sides have changed. Its next save
  // therefore names no draft id and leaves the text from Drafts as it is.
  await expect.poll(() => card.draftPersistence.identity()).toBeNull()
  await card.saveDraft({ manual: false })
  expect(saved.map(({ body, draftId }) => [body, draftId])).toEqual([
    ['<p>One.</p>', null],
    ['<p>One, and more.</p>', null],
  ])
})

test('a quoted message that the server has added to the draft does not count as text of the user', async () => {
  const { card, type, server, saved, writeInDrafts } = await openCard({
    file: `${FILE}<vedovud-forward-from-message-id>m1</vedovud-forward-from-message-id>`,
  })
  const stored = {
    to: ['bo@x.example'],
    subject: 'Samples',
    htmlBody: '<p>One.</p><blockquote>Plan</blockquote>',
  }
  type('<p>One.</p>')
  server.inDrafts = stored
  await card.saveDraft({ manual: false })
  type('<p>One, and more.</p>')
  // Earlier steps may already have read from the cache, so the test compares with the count at
  // this moment to know that the card has examined the event.
  const reads = server.cacheReads
  writeInDrafts(stored.htmlBody)
  await expect.poll(() => server.cacheReads).toBeGreaterThan(reads)
  await card.saveDraft({ manual: false })
  // Drafts holds "One." plus the quotation, while the card has typed on. If the quotation counted
  // as a change by the user, this would be a conflict and the second id would be null.
  expect(saved.map(({ draftId }) => draftId)).toEqual([null, 'd1'])
})

test('a draft that another device has sent is not sent again without a warning', async () => {
  const { card, project, sent } = await openCard()
  project.text = `${FILE}<vedovud-sent-at>2024-05-06T09:00:00Z</vedovud-sent-at>`
  await card.send()
  // The first click only warns. The second one counts as the user's decision and sends the
  // message.
  expect([sent.length, toasts()]).toEqual([0, [expect.stringContaining('may have been sent')]])
  await card.send()
  expect(sent).toHaveLength(1)
})

test.each([
  'while its card was open',
  'while its card was open, and was changed since,',
  'before its card opened',
  'before its card opened, and was changed since,',
  'while its card was open, was changed since, and opened again,',
])('a draft that was sent from Drafts %s is not sent again without a warning', async when => {
  // The wording of each case selects the steps: "before" opens a new card after the draft has
  // gone, "since," types and saves once more, and "again," opens yet another card at the end.
  const { card: first, type, server, sent, openAgain } = await openCard()
  type('<p>One.</p>')
  await first.saveDraft()
  useAppToast().dismissAll()
  server.inDrafts = null
  const openNext = async () => {
    const next = openAgain()
    await next.setUp()
    next.composer = first.composer
    return next
  }
  let card = when.startsWith('before') ? await openNext() : first
  if (when.includes('since,')) {
    type('<p>One, and more.</p>')
    // `type` marks only the first card as edited, and here `card` may be the second one. Without
    // the mark, the automatic save would find nothing to do.
    card.state.isEdited = true
    await card.saveDraft({ manual: false })
    // Drafts now contains the draft made by the save above. The card finds a draft there again,
    // but the suspicion that the former one was sent must survive that.
    server.inDrafts = {}
  }
  if (when.endsWith('again,')) card = await openNext()
  await card.send()
  expect([sent.length, toasts()]).toEqual([
    0,
    ['“Samples” may have been sent. Check Sent before you send it again.'],
  ])
  await card.send()
  expect(sent).toHaveLength(1)
})

test("a draft can be saved and sent even if the device's storage is full", async () => {
  const { card, saved, sent } = await openCard()
  // Replaced only after the card has opened, so the failure hits the records made while saving and
  // sending. Keeping a copy on the device is an extra that must not stop either of them.
  const store = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  onTestFinished(() => store.mockRestore())
  await card.saveDraft()
  await card.send()
  expect([saved.length, sent.length, card.end?.kind]).toEqual([1, 1, 'sent'])
})
