/*
 * Checks what follows a send: the time to undo it, the delivery, the end of the draft and the
 * archiving of the answered message. The tests get a workspace from openHolding, and most of them
 * compose, write and send there. They then compare the server's folders, the calls that reached
 * main and the toasts. Intercepted calls and held answers on main fix the order of steps that
 * would otherwise race. Several tests also ask main whether a quit would lose words, because a
 * quit has to finish the archiving that waits for the undo time.
 */
import { expect, test, vi } from 'vitest'
import { readFromMain } from '#renderer/core/bridge.ts'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { type ContextKey, snapshotContext } from '#renderer/core/keymap/contexts.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { announceCancelledSend } from '#renderer/mail/draft-coordination.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openComposing } from '#tests/support/store/open-composing.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { describeMailCommands } from '../mail-commands.ts'

type Composing = Awaited<ReturnType<typeof openComposing>>

const RECIPIENT = { to: ['ada@post.example'], body: '<p>Hello</p>' }

/**
 * The delay is set before anything is composed. With 0 a message leaves without a time to undo it,
 * with 30 it is held back.
 */
const openHolding = async (undoSeconds: 0 | 30) => {
  const composing = await openComposing()
  await composing.world.config.setUndoSendDelaySeconds(undoSeconds)
  return composing
}

/**
 * This looks for the subject on the server, so it is also true when no “Question” was ever
 * delivered. Call receive('Question') first.
 */
const isArchived = ({ onServer }: Composing): boolean => !onServer('inbox').includes('Question')
/**
 * This takes the first toast, so call it while the toast of the send is in front. Without a toast
 * or an action it does nothing.
 */
const clickUndo = () => useAppToast().toasts.value[0]?.action?.onClick()

/** Closes the reply, and opens its draft. */
const reopenDraft = async (composing: Composing, accountId: string): Promise<void> => {
  const { workspace, store, mount, untilQueueRests } = composing
  // The draft needs an id before it can be opened again, so the save and the queue have to end
  // before the composer closes.
  await workspace.triggerSave()
  await untilQueueRests()
  // The id is read while the composer is still open, because the draft is requested by it
  // afterwards.
  const emailId = workspace.state.composerEmailId ?? ''
  workspace.onComposerClose()
  store.pendingEditDraft = { emailId, accountId }
  await waitFor('the draft', () => workspace.state.composer?.mode === 'draft')
  mount()
}

test.each(['before the first save has answered', 'during a later save'])(
  'a message that is sent %s arrives once and leaves no draft behind',
  async moment => {
    const composing = await openHolding(0)
    const { main, workspace, compose, write, send, untilQueueRests, onServer } = composing
    await compose('new')
    write('one', RECIPIENT)
    // The later case needs a draft that already has an id. In the other case the held save below
    // is the first one, so the send does not know its draft.
    if (moment.includes('later')) await workspace.triggerSave()
    write('two')
    // The answer to this save is held until after the send has ended, so the two overlap in a
    // fixed order.
    const held = main.holdNext('upsertDraft')
    const saved = workspace.triggerSave()
    await held.answered
    write('sent')
    // This save and the one after send() are not awaited: they compete with the send from both
    // sides, and neither may bring the draft back.
    void workspace.triggerSave()
    const sent = send()
    void workspace.triggerSave()
    await sent
    held.release()
    await saved
    await waitFor('the delivery', () => onServer('sent').length > 0)
    await waitFor('the draft to go', () => onServer('drafts').length === 0)
    await untilQueueRests()
    // A second delivery would add an entry, and a send of an older text would show “one” or “two”.
    expect([onServer('sent'), onServer('drafts')]).toEqual([['sent'], []])
  },
)

test.each(['saved', 'not saved yet'])(
  'a send that is undone becomes a complete draft again: %s',
  async state => {
    const { workspace, compose, write, send, untilQueueRests, onServer, main } = await openHolding(30)
    await compose('new')
    write('one', RECIPIENT)
    // Without this save the undone message has no earlier draft to return to, and still has to end
    // up in Drafts with its last text.
    if (state === 'saved') await workspace.triggerSave()
    write('last words')
    await send()
    expect([workspace.hasPendingSend, workspace.state.composer]).toEqual([true, null])
    expect(useAppToast().toasts.value[0]).toMatchObject({
      subtext: isolate('last words'),
      countdown: expect.any(String),
    })
    // The clock jumps back an hour, as when the user changes it. A countdown based on the date
    // would then show about 3,630 s. The pattern accepts 0 to 29 s, so it also proves that the
    // countdown has moved on from 30. Only Date is faked, so real timers keep running.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 3_600_000 })
    afterUse(() => void vi.useRealTimers())
    await expect.poll(() => useAppToast().toasts.value[0]?.countdown).toMatch(/^[12]?\d s$/)
    vi.useRealTimers()
    await workspace.onUndoSendShortcut()
    expect(main.toastTexts()).toEqual(['Not sent. The message is in Drafts.'])
    await untilQueueRests()
    expect([onServer('drafts'), onServer('sent')]).toEqual([['last words'], []])

    // The first undo used up the pending send, so a second one has to report that it is too late.
    await workspace.onUndoSendShortcut()
    expect(main.toastTexts()[0]).toMatch(/^Too late/)
  },
)

test('the shortcut that undoes a send also works while the next message is written', async () => {
  const { workspace, compose, write, send } = await openHolding(30)
  vi.stubGlobal('HTMLElement', Object)
  // These tests have no document of their own, and a null activeElement means that nothing has the
  // focus.
  vi.stubGlobal('document', { activeElement: null })
  const undoSend = describeMailCommands(workspace).find(({ id }) => id === CommandId.MailUndoSend)
  await compose('new')
  write('one', RECIPIENT)
  // The composer is open in both checks, so the pending send makes the difference between false
  // and true.
  expect(undoSend?.when?.(snapshotContext())).toBe(false)
  await send()
  await compose('new')
  expect(undoSend?.when?.(snapshotContext())).toBe(true)
})

test('the shortcuts that send work in the text below the assistant, and not in the field of the assistant', async () => {
  const { workspace } = await openHolding(0)
  const sending: readonly string[] = [CommandId.ComposeSend, CommandId.ComposeSendAndArchive]
  const commands = describeMailCommands(workspace).filter(({ id }) => sending.includes(id))
  const contexts = new Set<ContextKey>(['mode.mail', 'compose.open', 'aiWrite.open'])
  // Takes the document away again, so that later tests do not inherit its focus.
  afterUse(() => void vi.stubGlobal('document', undefined))
  const areOfferedIn = (...places: readonly string[]) => {
    // Imitates the focused element: closest finds something for the selectors in places and null
    // for others. With both selectors, the focus is in the assistant inside the composer, and the
    // assistant wins.
    const closest = (selector: string) => (places.includes(selector) ? {} : null)
    vi.stubGlobal('document', { activeElement: { closest } })
    return commands.map(({ when }) => when?.(contexts))
  }
  expect(areOfferedIn('.composer-pane')).toEqual([true, true])
  expect(areOfferedIn('.composer-pane', '.ai-panel')).toEqual([false, false])
})

/** Blocks a quit, as a request of the agent can on a bad network. */
const hangAtQuit = () =>
  readFromMain(({ app }) => app?.registerQuitDraftFlush(() => new Promise(() => undefined)))

/** Writes a message that cannot be saved, as on a full disk. */
const writeWhatCannotBeStored = async ({ main, compose, write }: Composing) => {
  // The failure is an answer and not a rejection, and it stays in force for the rest of the test.
  main.intercept('upsertDraft', () => ({ success: false, error: { message: 'disk full' } }))
  await compose('new')
  write('another', RECIPIENT)
}

// A row gives the undo time, what happens once the reply was sent, and whether the original has to
// be archived in the end.
test.each<[when: string, undoSeconds: 0 | 30, act: (composing: Composing) => unknown, archives: boolean]>([
  ['the reply is not held back', 0, () => undefined, true],
  ['the reply is undone', 30, clickUndo, false],
  [
    'the reply is cancelled in the sidebar before the application quits',
    30,
    async ({ main, workspace }) => {
      // The send is discarded through main and then announced, without the workspace's own undo.
      // The workspace has to drop its pending send on the announcement, or the quit that follows
      // would archive the original.
      const changes = await useMail().opsListOutbox()
      const opId = changes.find(({ opType }) => opType === 'send')?.id ?? ''
      expect(await useMail().opsDiscardHeldSend(opId)).toBe(true)
      announceCancelledSend(opId)
      expect(workspace.hasPendingSend).toBe(false)
      await main.wouldQuitLoseWords()
    },
    false,
  ],
  [
    'the undo comes too late',
    30,
    ({ main }) => {
      // The call succeeds, but false says that nothing was discarded. The reply has therefore
      // left, and the original has to be archived.
      main.intercept('opsDiscardHeldSend', () => ({ success: true, data: false }))
      return clickUndo()
    },
    true,
  ],
  [
    'the application quits, and asks twice for what is left to do',
    30,
    async ({ main }) => {
      // A quit may ask more than once, and the second question must not archive the same message
      // again.
      await main.wouldQuitLoseWords()
      await main.wouldQuitLoseWords()
      expect(main.callsOf('archive')).toHaveLength(1)
    },
    true,
  ],
  [
    'the application quits while something else that it waits for hangs',
    30,
    async ({ main, workspace }) => {
      hangAtQuit()
      // This is not awaited because the flush registered above never ends. The archive must not
      // wait for it.
      void main.wouldQuitLoseWords()
      await waitFor('the archive', () => main.callsOf('archive').length > 0)
      // Otherwise the time to undo the send had already ended.
      expect(workspace.hasPendingSend).toBe(true)
    },
    true,
  ],
  [
    'the application asks whether to quit although words would be lost',
    30,
    async composing => {
      hangAtQuit()
      await writeWhatCannotBeStored(composing)
      // A quit that would lose words may still be cancelled, and the reply could then be undone,
      // so nothing is archived yet.
      expect(await composing.main.wouldQuitLoseWords()).toBe(true)
    },
    false,
  ],
  [
    'the application quits although words are lost',
    30,
    async composing => {
      await writeWhatCannotBeStored(composing)
      // With true the quit goes ahead despite the loss. The answer still reports the lost words,
      // but the archive can no longer wait.
      expect(await composing.main.wouldQuitLoseWords(true)).toBe(true)
      expect(composing.main.callsOf('archive')).toHaveLength(1)
    },
    true,
  ],
  [
    'another send takes its place',
    30,
    async ({ compose, write, send }) => {
      // Once a second send is pending, the first can no longer be undone, so its original is
      // archived without waiting for the 30 seconds.
      await compose('new')
      write('another', RECIPIENT)
      await send()
    },
    true,
  ],
])(
  'the original message is archived only when the reply was sent: %s',
  async (_when, seconds, act, archives) => {
    const composing = await openHolding(seconds)
    const { workspace, compose, write, main, receive } = composing
    await compose('reply', { origin: await receive('Question') })
    write('Re: Question', RECIPIENT)
    await workspace.sendAndArchive()
    // While the reply can be undone, nothing may be archived. Without a delay the archive may
    // already have been requested here, so that case is not checked.
    if (seconds > 0) expect(main.callsOf('archive')).toEqual([])
    await act(composing)
    if (archives) await waitFor('the archive', () => isArchived(composing))
    // Checks the request and its effect together: [1, true] when the reply was sent, [0, false]
    // when it was not.
    expect([main.callsOf('archive').length, isArchived(composing)]).toEqual([archives ? 1 : 0, archives])
  },
)

test.each(['message', 'conversation'])(
  'a %s that the user moves before the reply to it was sent is not archived',
  async filed => {
    const { main, workspace, gmail, compose, write, receive } = await openHolding(30)
    const question = await receive('Question')
    await compose('reply', { origin: question })
    write('Re: Question', RECIPIENT)
    await workspace.sendAndArchive()
    const { id, accountId } = question
    const targetFolderId = 'TRASH'
    // Moving a message and moving a conversation take different paths in the workspace, and both
    // have to cancel the archiving that is planned.
    if (filed === 'message') await workspace.onBulkMove({ ids: [id], targetFolderId })
    else {
      const thread = { threadId: question.threadId ?? '', accountId, sourceFolderId: gmail.folderId('inbox') }
      await workspace.onThreadMove({ ...thread, targetFolderId })
    }
    expect(workspace.hasPendingSend).toBe(true)
    // A quit carries out an archive that is still planned, so it shows at once whether the move
    // has cancelled it, without waiting for the undo time.
    await main.wouldQuitLoseWords()
    expect(main.callsOf('archive')).toEqual([])
  },
)

test.each(['in Sent', 'with its conversation', 'before a restart'])(
  "the user's own message, opened %s, stays in Sent when they answer it with “Send and archive”",
  async place => {
    const composing = await openHolding(0)
    const { main, workspace, store, outlook, compose, write, sync, settle, untilQueueRests } = composing
    const [inboxId, sentId] = [outlook.folderId('inbox'), outlook.folderId('sent')]
    const question = outlook.deliver({ subject: 'Question' })
    // The reminder lies in Sent, but belongs to the conversation of the question in the inbox, so
    // it can be opened from either folder.
    const reminder = outlook.deliver({ subject: 'Reminder', folderIds: [sentId], previous: question })
    for (const folderId of [inboxId, sentId]) await sync(outlook, folderId)
    workspace.navigateToView(outlook.accountId, place === 'in Sent' ? sentId : inboxId)
    await settle()
    await workspace.selectEmail(await waitFor('the row', () => store.emails[0]))
    // From Sent the message is a row of the list, while from the inbox it is found among the
    // cached messages of its conversation.
    const findOpen = () => [...store.emails, ...(store.threadMessagesCache.get(question.threadId) ?? [])]
    const origin = await waitFor('the message', () => findOpen().find(({ id }) => id === reminder.id))
    await compose('replyAll', { origin })
    const answer = { ...RECIPIENT, accountId: outlook.accountId }
    write('Re: Reminder', answer)
    if (place === 'before a restart') {
      await reopenDraft(composing, outlook.accountId)
      // An empty cache is what a restart leaves, so the folder of the answered message cannot be
      // looked up there.
      store.threadMessagesCache = new Map()
      write('Re: Reminder', answer)
    }
    await workspace.sendAndArchive()
    await untilQueueRests()
    // The empty composer proves that the send went through, so the missing archive is not merely
    // the result of a failed send.
    expect([workspace.state.composer, main.callsOf('archive')]).toEqual([null, []])
  },
)

// The columns after the name are the provider, the folder whose list is open, the folder of the
// answered message, and whether it has to be archived.
test.each([
  ['archived mail', 'outlook', 'archive', 'archive', false],
  ['inbox mail from the list of the archive', 'outlook', 'archive', 'inbox', true],
  ['archived mail with a Gmail star', 'gmail', 'inbox', 'starred', false],
] as const)(
  '“Send and archive” removes a message from its own folder: %s',
  async (_, provider, listed, place, leaves) => {
    const composing = await openHolding(0)
    const { main, workspace, store, compose, write, sync, settle, untilQueueRests } = composing
    const { [provider]: mailbox } = composing
    const [listedId, folderId] = [mailbox.folderId(listed), mailbox.folderId(place)]
    const first = mailbox.deliver({ subject: 'Question', folderIds: [listedId] })
    // The answered message joins the conversation of the first one but has its own folder. In the
    // second row the list shows the archive and the message lies in the inbox, so the request must
    // name the inbox.
    const { id: emailId } = mailbox.deliver({ subject: 'Reminder', folderIds: [folderId], previous: first })
    for (const folder of [folderId, listedId]) await sync(mailbox, folder)
    workspace.navigateToView(mailbox.accountId, listedId)
    await settle()
    await workspace.selectEmail(await waitFor('the row', () => store.emails[0]))
    const members = () => store.threadMessagesCache.get(first.threadId)
    const origin = await waitFor('the message', () => members()?.find(({ id }) => id === emailId))
    await compose('reply', { origin })
    write('Re: Reminder', { ...RECIPIENT, accountId: mailbox.accountId })
    await workspace.sendAndArchive()
    await untilQueueRests()
    expect(main.callsOf('archive')).toMatchObject(leaves ? [{ emailId, folderId }] : [])
  },
)

test('“Send and archive” also archives Gmail mail that no folder on this device lists yet, such as a search result', async () => {
  const { main, workspace, gmail, compose, write, settle, untilQueueRests } = await openHolding(0)
  workspace.navigateToView(gmail.accountId, gmail.folderId('sent'))
  await settle()
  // It is delivered after the view has settled and is never synced, so openEmail has to fetch it,
  // as it would a search result.
  const { id: emailId } = gmail.deliver({ subject: 'Question' })
  const query = { emailId, accountId: gmail.accountId, conversationView: false }
  const { email: origin } = await useMail().openEmail(query)
  await compose('reply', { origin })
  write('Re: Question', RECIPIENT)
  await workspace.sendAndArchive()
  await untilQueueRests()
  // No local folder is known for the message, so the request has to name the Gmail inbox.
  expect(main.callsOf('archive')).toMatchObject([{ emailId, folderId: gmail.folderId('inbox') }])
})

test('a reply that was closed and opened again also archives the original message', async () => {
  const composing = await openHolding(0)
  const { main, workspace, compose, write, receive } = composing
  const question = await receive('Question')
  await compose('reply', { origin: question })
  write('Re: Question', RECIPIENT)
  await reopenDraft(composing, question.accountId)
  write('Re: Question', RECIPIENT)
  await workspace.sendAndArchive()
  await waitFor('the archive', () => isArchived(composing))
  // The draft has to keep the link to the question, because the composer that knew it was closed
  // in between.
  expect(main.callsOf('archive')).toMatchObject([{ emailId: question.id }])
})

test.each(['succeeds', 'fails'])(
  'a quit asks first while a message still waits for its draft, and after a cancelled quit the user is told once that it %s',
  async end => {
    const { main, workspace, compose, write, receive, settle } = await openHolding(30)
    await compose('reply', { origin: await receive('Question') })
    write('Re: Question', RECIPIENT)
    // The send stays undecided until this promise resolves, which leaves time to ask for a quit in
    // between.
    const answer = Promise.withResolvers<void>()
    main.intercept('send', async ask => {
      await answer.promise
      return end === 'succeeds' ? ask() : { success: false, error: { message: 'disk full' } }
    })
    const sent = workspace.sendAndArchive()
    expect(await main.wouldQuitLoseWords()).toBe(true)
    answer.resolve()
    await sent
    await settle()
    // A successful send is still within its undo time, so even the quit that was asked for must
    // not have archived the original.
    expect([workspace.hasPendingSend, main.callsOf('archive')]).toEqual([end === 'succeeds', []])
    // The open composer itself shows the error.
    if (end === 'fails') expect(main.toastTexts()).toEqual([])
    // Once the outcome is known, nothing is lost by a quit: the message is either accepted or can
    // be saved as a draft.
    expect(await main.wouldQuitLoseWords()).toBe(false)
  },
)

test.each(['succeeds', 'fails'])('a send that %s after its composer has closed is reported', async end => {
  const { main, workspace, compose, write, send, onServer } = await openHolding(30)
  await compose('new')
  write('Left early', RECIPIENT)
  const answer = Promise.withResolvers<void>()
  main.intercept('send', async ask => {
    await answer.promise
    return end === 'succeeds' ? ask() : { success: false, error: { message: 'disk full' } }
  })
  const sent = send()
  // The composer closes while main still holds the answer, so the outcome has to be reported
  // without it.
  workspace.stashComposer()
  answer.resolve()
  await sent
  if (end === 'succeeds') {
    await waitFor('the offer to undo', () => workspace.hasPendingSend)
    // The message was accepted, so saving a draft as well would leave a second copy.
    expect(main.callsOf('upsertDraft')).toEqual([])
    return
  }
  await expect.poll(() => onServer('drafts')).toEqual(['Left early'])
  expect([workspace.hasPendingSend, main.toastTexts()]).toEqual([false, ['“Left early” was not sent']])
})

test('a draft that is chosen while a message is being sent opens once that was sent', async () => {
  const { main, workspace, gmail, compose, write, send, untilQueueRests } = await openHolding(30)
  await compose('new')
  write('Next', RECIPIENT)
  await workspace.triggerSave()
  await untilQueueRests()
  const emailId = workspace.state.composerEmailId ?? ''
  workspace.onComposerClose()
  const next = await useMail().readEmail({ emailId, accountId: gmail.accountId, cacheOnly: true })

  await compose('new')
  write('First', RECIPIENT)
  const sent = send()
  // Holds back the loading of the chosen draft, so that the send ends while the choice is still
  // pending. onDeparture must then empty the composer without leaving the message that was chosen.
  const read = main.holdNext('getPendingDraft')
  void workspace.selectEmail(next)
  await sent
  expect([workspace.hasPendingSend, workspace.state.composer]).toEqual([true, null])
  read.release()
  await waitFor('the draft', () => workspace.state.composer?.originMail?.subject === 'Next')
})

test('a user who closes a message while it is being scheduled is not told that it failed when it may have been scheduled', async () => {
  const { main, workspace, compose, write } = await openHolding(30)
  await compose('new')
  write('Later', RECIPIENT)
  await workspace.triggerSave()
  // Makes the composer say that the message may have been scheduled. followSend asks for this when
  // no departure was reported, and then chooses the cautious text.
  Object.assign(workspace.composerRef ?? {}, { isMaybeScheduled: () => true })
  // Marks a send as running without starting one.
  workspace.state.composerSending = true
  workspace.onComposerClose()
  await expect.poll(main.toastTexts).toEqual([expect.stringContaining('“Later” may be scheduled already')])
})

test('a user who closes a message during the check before a send is told that nothing was sent, and finds the draft', async () => {
  const { main, workspace, compose, write, onServer } = await openHolding(30)
  await compose('new')
  write('Left early', RECIPIENT)
  await workspace.triggerSave()
  const emailId = workspace.state.session?.emailId ?? ''
  // Puts the composer into the check before a send, the state in which reportUnsentReview speaks
  // up.
  Object.assign(workspace.composerRef ?? {}, { isSendUnderReview: true })
  workspace.stashComposer()
  // The toast has to be there as soon as stashComposer returns, while the draft may reach the
  // server later.
  expect(main.toastTexts()).toEqual(['“Left early” was not sent'])
  await expect.poll(() => onServer('drafts')).toEqual(['Left early'])

  // The error is kept under the id of the draft. A later success with the same emailId has to
  // replace it, so one toast remains and the two do not contradict each other.
  const sendSuccesses = [{ opId: 'later', emailId, subject: 'Left early' }]
  main.push('onOpsDrainSuccess', { accountId: 'a', groups: [], sendSuccesses })
  expect(main.toastTexts()).toEqual(['“Left early” was sent'])
})
