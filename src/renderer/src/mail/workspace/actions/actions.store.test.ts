/*
 * These tests run the mail workspace's actions, such as archive, delete, spam and move, against
 * simulated Gmail and Outlook servers, and check what opens next, what the toasts say and what an
 * undo restores. Mail is delivered on a server, reaches the store by a sync, is opened or passed
 * by id to an action, and is then looked up on the server again. The selection and the toasts are
 * mostly checked as soon as the action resolves, while lists and server folders are polled,
 * because they follow later. Calls to the main process can be held, refused or counted, which lets
 * a test act in the middle of a change.
 */
import { expect, test, vi } from 'vitest'
import { watch } from 'vue'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { type ToastAction, useAppToast } from '#renderer/core/toasts.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import type { MessageRef } from '#shared/types/mail-changes.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { failureOf } from '#tests/support/store/open-list.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import { resolveDropFolderId } from '../../drag/drop-rules.ts'
import type { MailListApi } from '../../list/list-types.ts'
import { describeMailCommands } from '../mail-commands.ts'

/** Opens a folder of the Gmail account with the unread messages A, B and C, the newest first. */
const openFolder = async (folderKey: FolderKey = 'inbox') => {
  const opened = await openWorkspace()
  const { gmail, store, workspace, sync, settle } = opened
  const folderId = gmail.folderId(folderKey)
  // The extra fields come last, so they override the defaults: a test can put a message into other
  // folders, make it read, or link it to a conversation with `previous`. An age of 0 places it
  // above A in the list.
  const deliver = (subject: string, ageMinutes: number, fields = {}) =>
    gmail.deliver({
      subject,
      date: Date.now() - ageMinutes * 60_000,
      folderIds: [folderId],
      unread: true,
      ...fields,
    })
  // Ages of 1, 2 and 3 minutes give the listing "A B C", on which the expected next messages in
  // the tests below rest.
  const [a, b, c] = [deliver('A', 1), deliver('B', 2), deliver('C', 3)]
  await settle()
  workspace.navigateToView(gmail.accountId, folderId)
  await settle()
  await sync(gmail, folderId)

  // Kept, so that a slow machine does not lose them with their toast.
  let lastUndo: ToastAction | undefined
  let lastLink: ToastAction | undefined
  // The watcher runs synchronously, so it sees a toast even if that is replaced within the same
  // tick.
  afterUse(
    watch(
      useAppToast().toasts,
      ([toast]) => {
        // The newest toast comes first. One without an action leaves the earlier undo in place, so
        // `undo` belongs to the latest toast that offered one, which need not be the latest toast.
        lastUndo = toast?.action ?? lastUndo
        lastLink = toast?.secondaryAction ?? lastLink
      },
      { flush: 'sync' },
    ),
  )

  const open = async (subject: string): Promise<void> => {
    // The search covers the loaded rows of the present view. A message of the conversation that
    // lies in another folder cannot be opened this way.
    const row = store.emails.find(email => email.subject === subject)
    if (!row) throw new Error(`${subject} is not listed`)
    await workspace.selectEmail(row)
  }
  return {
    ...opened,
    a,
    b,
    c,
    deliver,
    open,
    subjects: () => store.emails.map(({ subject }) => subject).join(' '),
    // Asks the simulated Gmail server and not the store, so a result here proves that the change
    // has really been sent. It is undefined for an id that the server does not have.
    foldersOf: ({ id }: Readonly<{ id: string }>) => gmail.find(id)?.folderIds,
    // Without any undo offered so far this does nothing, and the test then fails at its next check
    // of the folders.
    undo: () => lastUndo?.onClick(),
    followToast: () => lastLink?.onClick(),
  }
}

test.each([
  ['onPrimaryArchive', 'Message archived'],
  ['onPrimaryDelete', 'Message deleted'],
  ['onPrimarySpam', 'Message marked as spam'],
] as const)('%s opens the next message, and its undo brings the first back', async (action, toast) => {
  const { workspace, store, main, b, open, subjects, foldersOf, undo } = await openFolder()
  await open('B')
  await workspace[action]()
  // C is the row below B. It must be selected when the action resolves, whether or not the list
  // has been read again.
  expect([store.selection?.subject, main.toastTexts()]).toEqual(['C', [toast]])
  await expect.poll(subjects).toBe('A C')
  await expect.poll(() => foldersOf(b)).not.toContain('INBOX')
  await undo()
  await expect.poll(subjects).toBe('A B C')
  await expect.poll(() => foldersOf(b)).toContain('INBOX')
})

test('the next message is read once, while the present one is being archived', async () => {
  const { workspace, store, main, c, open } = await openFolder()
  await open('B')
  // Stops the clock: a message that was read more than a second ago is read again, and a busy machine can take that
  // long.
  vi.useFakeTimers({ toFake: ['performance'] })
  afterUse(() => void vi.useRealTimers())
  // Holds the answer to the next archive call, so that the action stays pending until `release`.
  const archive = main.holdNext('archive')
  const archived = workspace.onPrimaryArchive()
  await archive.answered
  // B is still selected, yet the latest read is already that of C: the next message is fetched
  // while the archive runs.
  expect([store.selection?.subject, main.callsOf('openEmail').at(-1)]).toMatchObject(['B', { emailId: c.id }])
  archive.release()
  await archived
  await expect.poll(() => store.detail?.id).toBe(c.id)
  // One read for B and one for C. Opening C after the release has to use the read that was started
  // during the archive.
  expect(main.callsOf('openEmail')).toHaveLength(2)
})

test('a message that was just archived does not open again when the one below it goes too', async () => {
  const { workspace, store, open } = await openFolder()
  await open('B')
  await workspace.onPrimaryArchive()
  expect(store.selection?.subject).toBe('C')
  // Before the list is read again.
  await workspace.onPrimaryDelete()
  // Nothing is listed below C, so the choice goes upwards. The rows may still contain B, which has
  // to be passed over because it was archived a moment ago.
  expect(store.selection?.subject).toBe('A')
})

test('a message that is archived while the server is still removing the open one does not open next', async () => {
  const { workspace, store, main, b, open } = await openFolder()
  await open('A')
  const removal = main.holdNext('archive')
  const removed = workspace.onPrimaryArchive()
  await removal.answered
  // B is the row after A, and it goes while the removal of A is pending. A choice made when that
  // removal began would now open a message that is gone.
  await workspace.onBulkArchive([b.id])
  removal.release()
  await removed
  expect(store.selection?.subject).toBe('C')
})

test('a message that could not be reported as spam opens next', async () => {
  const { workspace, store, main, b, c, open, subjects } = await openFolder()
  await open('A')
  // Refuses the report for B alone; the others get their normal answer through `answer()`.
  main.intercept('markSpam', (answer, message) =>
    (message as MessageRef).emailId === b.id ? failureOf('refused') : answer(),
  )
  await workspace.onBulkSpam([b.id, c.id])
  await expect.poll(subjects).toBe('A B')
  await workspace.onPrimaryArchive()
  // The refusal has to take B off the messages that are passed over as removed. Otherwise C or
  // nothing would be the next choice.
  expect(store.selection?.subject).toBe('B')
})

test('the open message stays when only the others could be reported as spam, and none of them opens next', async () => {
  const { workspace, store, main, a, b, open } = await openFolder()
  await open('A')
  main.intercept('markSpam', (answer, message) =>
    (message as MessageRef).emailId === a.id ? failureOf('refused') : answer(),
  )
  await workspace.onBulkSpam([a.id, b.id])
  expect(store.selection?.subject).toBe('A')
  await workspace.onPrimaryArchive()
  // B was reported successfully and is passed over, so the archive of A leads from A to C.
  expect(store.selection?.subject).toBe('C')
})

test.each(['onPrimarySpam', 'onPrimaryMove'] as const)(
  'a message opens next when its %s is undone before the list is read again',
  async action => {
    const { workspace, store, main, open, undo } = await openFolder()
    await open('B')
    // While this read is held, the list keeps its old rows, so what opens next depends on what the
    // workspace itself remembers about B.
    const nextRead = main.holdNext('listWindowRead')
    await (action === 'onPrimaryMove' ? workspace[action]('TRASH') : workspace[action]())
    await undo()
    await open('A')
    await workspace.onPrimaryArchive()
    // The undo must make the workspace forget that B was removed. If it did not, the archive of A
    // would skip B and open C.
    expect(store.selection?.subject).toBe('B')
    nextRead.release()
  },
)

test('each key press archives one message, first in the open conversation and then from its former place in the list', async () => {
  const { workspace, store, gmail, deliver, sync, open, subjects } = await openFolder()
  let previous = deliver('Oldest', 90)
  // The ages give the rows Newest (0), A (1), B (2), Older (2.5), C (3), Oldest (90), so the
  // conversation is spread over the whole list.
  previous = deliver('Older', 2.5, { previous })
  deliver('Newest', 0, { previous })
  await sync(gmail, 'INBOX')
  await open('Newest')
  // Waits for the whole conversation to be cached. Before that, its older messages might not be
  // known as the next ones to open.
  await expect.poll(() => store.threadMessagesCache.get(previous.threadId)?.length).toBe(3)
  const listedAtScroll: string[] = []
  const list: Partial<MailListApi> = {
    actOnChosenLine: () => false,
    selectedThreadContext: () => null,
    openThread() {},
    clearSelection() {},
    scrollSelectedIntoView: () => void listedAtScroll.push(`${store.selection?.subject} in ${subjects()}`),
  }
  workspace.list = list as MailListApi

  const archive = describeMailCommands(workspace).find(({ id }) => id === CommandId.MailArchive)
  const opened: unknown[] = []
  // Ends when the archive of the last message leaves nothing selected.
  while (store.selection) {
    const { subject } = store.selection
    opened.push(subject)
    await archive?.run()
    // Each round waits for the row to disappear, so the next key press starts from a list that has
    // been read again.
    await expect.poll(subjects).not.toContain(subject)
  }
  // The rest of the conversation goes first, from newer to older. Then the walk resumes below the
  // place that Newest had, which is at A, and not below Oldest, where nothing would follow.
  expect(opened).toEqual(['Newest', 'Older', 'Oldest', 'A', 'B', 'C'])
  // The line of its conversation has moved by then.
  expect(listedAtScroll).toContainEqual(expect.stringMatching(/^Oldest in A B C/))
})

test("after the last message of a conversation the next one of the folder opens, not the user's own reply in Sent", async () => {
  const { workspace, store, gmail, b, deliver, sync, open, foldersOf } = await openFolder()
  const answer = deliver('Re: B', 0, { previous: b, folderIds: ['SENT'] })
  await sync(gmail, 'SENT')
  await open('B')
  // The reply has to be known to the conversation first, or the test would pass without the choice
  // ever having to rule it out.
  await expect.poll(() => store.threadMessagesCache.get(b.threadId)?.length).toBe(2)
  await workspace.onPrimaryDelete()
  expect(store.selection?.subject).toBe('C')
  await expect.poll(() => foldersOf(b)).toEqual(['TRASH'])
  // Deleting B in the open conversation concerns B alone, so the reply keeps its place.
  expect(foldersOf(answer)).toEqual(['SENT'])
})

test('under the filter “Starred” the next starred message opens, not another one of the same conversation', async () => {
  const { workspace, store, gmail, b, deliver, sync, open, subjects } = await openFolder()
  // B itself has no star, so the filter hides it although it belongs to the same conversation.
  deliver('Re: B', 0.5, { previous: b, starred: true })
  deliver('D', 0, { starred: true })
  await sync(gmail, 'INBOX')
  workspace.onFlaggedFilterChange(true)
  await expect.poll(subjects).toBe('D Re: B')
  await open('Re: B')
  await expect.poll(() => store.threadMessagesCache.get(b.threadId)?.length).toBe(2)
  await workspace.onPrimaryDelete()
  // The cached conversation still offers B, but B does not match the filter. Nothing is listed
  // below "Re: B", so the row above it is chosen.
  expect(store.selection?.subject).toBe('D')
})

test('between a removed message and the next one the pane is never drawn empty', async () => {
  const { workspace, store, open } = await openFolder()
  await open('A')
  const drawn: unknown[] = []
  // With the flush "post" the callback runs after rendering, so it records what would be drawn. A
  // selection that is emptied and filled again within one tick leaves no entry.
  afterUse(
    watch(
      () => store.selection?.subject,
      subject => drawn.push(subject),
      { flush: 'post' },
    ),
  )
  await workspace.onPrimaryArchive()
  await open('C')
  await workspace.onPrimaryDelete()
  // The first A is missing because the watcher reports changes only. After C the choice goes up to
  // B, as A is already archived; an empty pane would appear as undefined between the subjects.
  expect(drawn).toEqual(['B', 'C', 'B'])
})

test('a closed conversation is flagged, read and moved as a whole', async () => {
  const { workspace, store, main, gmail, c, deliver, sync, open, foldersOf, undo } = await openFolder()
  const reply = deliver('Re: C', 0, { previous: c })
  await sync(gmail, 'INBOX')
  await open('Re: C')
  // Opening "Re: C" has marked that message as read, so C is the unread member.
  const members = [reply, c].map(({ id }) => ({
    id,
    accountId: gmail.accountId,
    marked: false,
    unread: id === c.id,
  }))
  const thread = { threadId: c.threadId, accountId: gmail.accountId, members, representativeId: reply.id }
  // A context from the list means that a closed conversation is selected, and the primary actions
  // then apply to its members and not just to the open message.
  const list: Partial<MailListApi> = {
    selectedThreadContext: () => ({ ...thread, aggregateUnread: true, aggregateMarked: false }),
    openThread() {},
    scrollSelectedIntoView() {},
  }
  workspace.list = list as MailListApi

  await workspace.onPrimarySetMark(false)
  await workspace.onPrimaryToggleRead()
  // The star goes to the reply alone, which is the representative of the conversation, while
  // reading covers both members. C was the unread one, and it makes the whole conversation count
  // as unread.
  await expect
    .poll(() => [reply, c].map(({ id }) => gmail.find(id)))
    .toMatchObject([
      { starred: true, unread: false },
      { starred: false, unread: false },
    ])

  await workspace.onPrimaryMove('TRASH')
  // The toast counts both members. The rows were "Re: C A B C", so A follows the place of the
  // conversation's line.
  expect([store.selection?.subject, main.toastTexts()]).toEqual(['A', ['2 messages moved to Trash']])
  await expect.poll(() => [reply, c].map(foldersOf)).toEqual([['TRASH'], ['TRASH']])
  await undo()
  await expect.poll(() => [reply, c].map(foldersOf)).toEqual([['INBOX'], ['INBOX']])
})

test('a checked conversation is deleted without its archived messages', async () => {
  const { world, workspace, store, gmail, b, deliver, foldersOf } = await openFolder()
  // It has no label at all, and comes into the cache with its conversation.
  const archived = deliver('Re: B', 60, { previous: b, folderIds: [], unread: false })
  await store.fetchThreadMembers(b.threadId, gmail.accountId)
  // The archived message is passed along on purpose: a conversation can be checked with members
  // that lie outside the folder shown.
  await workspace.onBulkDelete([b.id, archived.id])
  await expect.poll(() => foldersOf(b)).toEqual(['TRASH'])
  // The archived message should not change, so a poll would succeed at once. Waiting until
  // everything is settled gives an unwanted deletion time to reach the server.
  await world.untilSettled()
  expect(foldersOf(archived)).toEqual([])
})

test("a conversation that returns from a label to Gmail's inbox loses that label, also on its messages in other folders", async () => {
  const { world, workspace, store, gmail, b, deliver, sync, foldersOf, undo } = await openFolder()
  for (const name of ['trip', 'work'])
    gmail.addFolder({ id: `Label_${name}`, name, wellKnownName: null, parentId: null })
  const answerTo = (folderIds: readonly string[]) => deliver('Re: B', 0, { previous: b, folderIds })
  // One message for each kind of place: inbox, sent mail, no label, another label, and B as the
  // start of the conversation.
  const members = [answerTo(['INBOX']), answerTo(['SENT']), answerTo([]), answerTo(['Label_work']), b]
  // Taken before the move, as the state that the undo has to restore for each message. Later
  // members add their place by hand, in the same order.
  const places = members.map(foldersOf)
  for (const folderId of ['INBOX', 'SENT', 'Label_work', GMAIL_SYNTHETIC_ARCHIVE_ID])
    await sync(gmail, folderId)
  const thread = { threadId: b.threadId, accountId: gmail.accountId, sourceFolderId: 'INBOX' }
  // It has no label at all, and comes into the cache with its conversation.
  members.push(deliver('Re: B', 0, { previous: b, folderIds: [], unread: false }))
  places.push([])
  await useMail().listThreadMessages(thread)
  // This message is known to the store from the inbox and loses that label through the store's own
  // archive, so the undo must not return it to the inbox.
  const archived = answerTo(['INBOX'])
  await sync(gmail, 'INBOX')
  await store.bulkArchive([archived.id])
  await world.untilSettled()
  members.push(archived)
  places.push([])
  // No member ids are passed, so the move has to find the messages of the conversation itself.
  await workspace.onThreadMove({ ...thread, targetFolderId: 'Label_trip' })
  const isMoved = () => members.every(member => foldersOf(member)?.includes('Label_trip'))
  await expect.poll(isMoved).toBe(true)
  await undo()
  // The label "trip" has to go from each message, also from those that were never in the inbox,
  // and a message without labels ends without labels again.
  await expect.poll(() => members.map(foldersOf)).toEqual(places)
})

test.each([
  ["the user's own reply", ['SENT']],
  ['archived mail without any label', []],
])("%s does not come into Gmail's inbox when its move is undone", async (_, folderIds) => {
  const { workspace, store, gmail, b, deliver, sync, open, foldersOf, undo } = await openFolder()
  gmail.addFolder({ id: 'Label_trip', name: 'trip', wellKnownName: null, parentId: null })
  const answer = deliver('Re: B', 0, { previous: b, folderIds, unread: false })
  await sync(gmail, 'SENT')
  await open('B')
  // The answer is not in the inbox list, so `open` could not find it. It is taken from the cached
  // conversation of B.
  const findMember = () => store.threadMessagesCache.get(b.threadId)?.find(({ id }) => id === answer.id)
  await expect.poll(findMember).toBeDefined()
  const member = findMember()
  if (member) await workspace.selectEmail(member)
  await workspace.onPrimaryMove('Label_trip')
  await expect.poll(() => foldersOf(answer)).toContain('Label_trip')
  await undo()
  // The move started while the inbox was on view, but that folder is not where the message came
  // from, so the undo must not add it.
  await expect.poll(() => foldersOf(answer)).toEqual(folderIds)
})

test.each(['gmail', 'outlook'] as const)(
  "the undo of a conversation's move does not move messages that were deleted or have arrived since: %s",
  async provider => {
    const opened = await openWorkspace()
    const { workspace, sync, settle } = opened
    const server = opened[provider]
    const { accountId } = server
    const [inbox, trash] = [server.folderId('inbox'), server.folderId('trash')]
    // Both stand for a place outside the inbox: a label in Gmail, the archive folder in Outlook.
    const filed = provider === 'gmail' ? 'Label_1' : server.folderId('archive')
    const question = server.deliver({ subject: 'Q', folderIds: [filed], date: Date.now() - 60_000 })
    const answer = server.deliver({ subject: 'Re: Q', folderIds: [filed], previous: question })
    await settle()
    workspace.navigateToView(accountId, filed)
    await settle()
    await sync(server, filed)
    const foldersOf = ({ id }: typeof question) => server.find(id)?.folderIds

    const thread = { threadId: question.threadId, accountId, sourceFolderId: filed }
    await workspace.onThreadMove({ ...thread, targetFolderId: inbox })
    // This test does without `openFolder` and its watcher, so it keeps the undo from the newest
    // toast before anything else happens.
    const undo = useAppToast().toasts.value[0]?.action
    await expect.poll(() => [question, answer].every(one => foldersOf(one)?.includes(inbox))).toBe(true)
    // Joins the conversation after the move, directly in the inbox. An undo for the conversation
    // as a whole would drag it into the old folder as well.
    const later = server.deliver({ subject: 'Re: Q', folderIds: [inbox], previous: answer })
    await sync(server, inbox)
    await useMail().remove({ accountId, emailId: answer.id, folderId: inbox })
    await expect.poll(() => foldersOf(answer)).toEqual([trash])
    await undo?.onClick()
    await expect.poll(() => foldersOf(question)).toEqual([filed])
    // Of the three messages just the question goes back: the answer was deleted since, and the
    // later one was not part of the move.
    expect([answer, later].map(foldersOf)).toEqual([[trash], [inbox]])
  },
)

test.each([
  ['onThreadArchive', '2 messages archived', []],
  ['onThreadTrash', '2 messages deleted', ['TRASH']],
  ['onThreadMove', '2 messages moved to Trash', ['TRASH']],
] as const)('%s changes the whole conversation, and so does its undo', async (action, toast, folderIds) => {
  const { workspace, main, gmail, b, deliver, sync, subjects, foldersOf, undo } = await openFolder()
  const members = [deliver('Re: B', 0, { previous: b }), b]
  await sync(gmail, 'INBOX')
  const thread = { threadId: b.threadId, accountId: gmail.accountId, sourceFolderId: 'INBOX' }
  // One argument serves all three actions. The expected folders show that the target counts for
  // the move alone: the archive ends without labels although TRASH is passed.
  const target = { targetFolderId: 'TRASH', memberIds: members.map(({ id }) => id) }
  await workspace[action]({ ...thread, ...target })
  expect(main.toastTexts()).toEqual([toast])
  await expect.poll(subjects).toBe('A C')
  await expect.poll(() => members.map(foldersOf)).toEqual([folderIds, folderIds])
  await undo()
  await expect.poll(() => members.map(foldersOf)).toEqual([['INBOX'], ['INBOX']])
  await expect.poll(subjects).toBe('Re: B A B C')
})

test.each([
  ['inbox', 'move', ['Label_1']],
  ['starred', 'move', ['Label_1']],
  ['starred', 'archive', []],
  ['starred', 'delete', ['TRASH']],
] as const)("the undo in Gmail's %s of a %s leaves the labels as they were", async (view, action, left) => {
  const { workspace, gmail, deliver, sync, open, subjects, foldersOf, undo } = await openFolder(view)
  // The message lies in the inbox and has a star, so under "starred" the folder on view is not one
  // of its labels.
  const mail = deliver('D', 0, { folderIds: ['INBOX'], starred: true })
  await sync(gmail, gmail.folderId(view))
  await open('D')
  if (action === 'move') await workspace.onPrimaryMove('Label_1')
  else await (action === 'archive' ? workspace.onPrimaryArchive() : workspace.onPrimaryDelete())
  await expect.poll(() => foldersOf(mail)).toEqual(left)
  await undo()
  // An exact comparison: the undo must restore INBOX and must not add the folder of the view as a
  // label.
  await expect.poll(() => foldersOf(mail)).toEqual(['INBOX'])
  // If the move has ended already, only the server knows that the star has stayed.
  await sync(gmail, gmail.folderId(view))
  await expect.poll(subjects).toContain('D')
})

test.each([
  ['inbox', 'mail there under its label', ['INBOX', 'Label_2']],
  ['inbox', 'mail that was filed under its own label', ['INBOX', 'Label_1']],
  ['starred', 'mail in the inbox under its label', ['INBOX', 'Label_2']],
  ['sent', 'mail to oneself in the inbox', ['INBOX', 'SENT']],
  ['sent', 'a reply under its label', ['Label_2', 'SENT']],
  ['starred', 'filed mail under its label', ['Label_2']],
  ['starred', 'archived mail in the archive', []],
] as const)("the undo of a move from Gmail's %s mail leaves %s", async (view, _, folderIds) => {
  const { workspace, gmail, deliver, sync, open, foldersOf, undo } = await openFolder(view)
  // Take mail with INBOX and Label_1 that is moved to Label_1. The move merely removes INBOX, so
  // an undo that simply took the target label away would lose a label the mail had before.
  const mail = deliver('D', 0, { folderIds, starred: true })
  await sync(gmail, gmail.folderId(view))
  await open('D')
  await workspace.onPrimaryMove('Label_1')
  // Gmail keeps SENT on sent mail through a move, so it is left out of the comparison.
  await expect.poll(() => foldersOf(mail)?.filter(id => id !== 'SENT')).toEqual(['Label_1'])
  await undo()
  // The order of the labels does not matter here, so they are sorted. The label lists in the table
  // must therefore be written in sorted order, with INBOX before Label and SENT.
  await expect.poll(() => foldersOf(mail)?.toSorted()).toEqual(folderIds)
})

test.each([
  ['message', 'Label_1'],
  ['conversation', 'Label_1'],
  ['message', 'TRASH'],
] as const)(
  "the undo of a move from a Gmail label's list also returns a %s to the inbox: from %s",
  async (scope, targetFolderId) => {
    const { workspace, gmail, deliver, sync, settle, open, subjects, foldersOf, undo } = await openFolder()
    const mail = deliver('D', 0, { folderIds: ['INBOX', 'Label_2'] })
    workspace.navigateToView(gmail.accountId, 'Label_2')
    await settle()
    await sync(gmail, 'Label_2')
    await open('D')
    const thread = { threadId: mail.threadId, accountId: gmail.accountId, sourceFolderId: 'Label_2' }
    if (scope === 'message') await workspace.onPrimaryMove(targetFolderId)
    else await workspace.onThreadMove({ ...thread, targetFolderId })
    // The move also takes away INBOX, although the mail was moved from the list of Label_2. The
    // undo has to know both labels, not just the folder that was open.
    await expect.poll(() => foldersOf(mail)).toEqual([targetFolderId])
    await undo()
    await expect.poll(() => foldersOf(mail)?.toSorted()).toEqual(['INBOX', 'Label_2'])
    // For mail from the trash only the server still knows the label, and a sync before the end of the undo misses it.
    const readAnew = async () => {
      await sync(gmail, 'Label_2')
      return subjects()
    }
    await expect.poll(readAnew).toContain('D')
  },
)

test('the undo of a move says so when the mail was deleted since, also if it had a label in the inbox', async () => {
  const { workspace, main, gmail, deliver, sync, open, foldersOf, undo } = await openFolder()
  const mail = deliver('D', 0, { folderIds: ['INBOX', 'Label_2'] })
  await sync(gmail, 'INBOX')
  await open('D')
  await workspace.onPrimaryMove('Label_1')
  await expect.poll(() => foldersOf(mail)).toEqual(['Label_1'])
  // This deletion does not go through the workspace, and the undo that was kept remains that of
  // the move.
  await useMail().remove({ accountId: gmail.accountId, emailId: mail.id, folderId: 'Label_1' })
  await expect.poll(() => foldersOf(mail)).toEqual(['TRASH'])
  await undo()
  expect(main.toastTexts()).toContain('The move could not be undone.')
  // A failed undo must not bring back the label or the inbox on its own; the mail stays in the
  // trash.
  expect(foldersOf(mail)).toEqual(['TRASH'])
})

test('a removal opens nothing when it fails, or when the user has moved on meanwhile', async () => {
  const { workspace, store, main, gmail, deliver, sync, open, settle } = await openFolder()
  deliver('D', 0)
  await sync(gmail, 'INBOX')
  await open('A')
  const stop = main.intercept('archive', () => failureOf('refused'))
  await workspace.onPrimaryArchive()
  expect([store.selection?.subject, main.toastTexts()]).toEqual(['A', []])
  // Ends the refusal, as the archive calls below need their normal answer.
  stop()

  const archive = main.holdNext('archive')
  const archiving = workspace.onPrimaryArchive()
  await open('C')
  archive.release()
  await archiving
  // A was open when the archive began. Its end must not replace C, which the user chose meanwhile,
  // with the message next to A.
  expect(store.selection?.subject).toBe('C')

  // The order matters. B has not been opened so far and is still unread, so it stays listed under
  // the filter that the second step sets, and the step that leaves the inbox comes last.
  const moves = [
    ['D', () => void workspace.openComposer('new')],
    ['C', () => workspace.onFilterChange('unread')],
    ['B', () => workspace.navigateToView(gmail.accountId, 'SENT')],
  ] as const
  for (const [subject, moveOn] of moves) {
    await open(subject)
    const remove = main.holdNext('remove')
    const deleting = workspace.onPrimaryDelete()
    moveOn()
    await settle()
    remove.release()
    await deleting
    // Each of these steps leaves the message behind while its deletion is held, so its end must
    // not open another one.
    expect(store.selectedEmailId).toBeNull()
  }
})

test('only the removed messages of a batch are counted, and an open message that was not removed stays open', async () => {
  const { workspace, store, main, a, b, open } = await openFolder()
  await open('A')
  // A made-up answer in which B succeeds and A fails. It is returned without calling the real
  // handler, so the counts can come from nowhere but this data.
  const data = { success: [b.id], failed: [{ emailId: a.id }], opIds: ['op'] }
  main.intercept('archiveBatch', () => ({ success: true, data }))
  await workspace.onBulkArchive([a.id, b.id])
  expect([store.selection?.subject, main.toastTexts()]).toEqual(['A', ['Message archived']])
})

test('a move that partly fails counts only the moved messages, and its undo returns only these', async () => {
  const { workspace, store, main, a, b, open, undo } = await openFolder()
  await open('A')
  const data = { success: [b.id], failed: [{ emailId: a.id }] }
  // The interception stays in force for the undo, which is the second call of the same kind.
  main.intercept('moveToFolderBatch', () => ({ success: true, data }))
  await workspace.onBulkMove({ ids: [a.id, b.id], targetFolderId: 'TRASH' })
  expect([store.selection?.subject, main.toastTexts()]).toEqual(['A', ['Message moved to Trash']])
  await undo()
  // The items must match in number too, so A among them would fail the test although B is there.
  expect(main.callsOf('moveToFolderBatch')[1]).toMatchObject({ items: [{ emailId: b.id }] })
})

test('a move from the menu of a row in another account names the folder of that account, and its toast opens the folder, also from the calendar', async () => {
  const { workspace, store, main, shell, outlook, sync, settle, open, followToast } = await openFolder()
  const { id } = outlook.deliver({ subject: 'D' })
  await sync(outlook, outlook.folderId('inbox'))
  // Without an account scope the list shows the mail of both accounts, so a Gmail message can be
  // open while an Outlook row is acted on.
  store.setAccountScope(null)
  await settle()
  await expect.poll(() => store.emails.map(({ subject }) => subject)).toContain('D')
  await open('A')
  await workspace.onBulkMove({ ids: [id], targetFolderId: outlook.folderId('archive') })
  expect(main.toastTexts()).toEqual(['Message moved to Archive'])
  shell.activeMode.value = 'calendar'
  followToast()
  // The link has to change the mode, the account and the folder together, because the user may be
  // in the calendar or in another account when clicking it.
  expect([shell.activeMode.value, store.activeAccountId, store.activeFolderKey]).toEqual([
    'mail',
    outlook.accountId,
    'archive',
  ])

  await settle()
  await sync(outlook, outlook.folderId('archive'))
  await expect.poll(() => store.emails.map(({ subject }) => subject)).toContain('D')
  // Leaves the inbox with the category "other" chosen. The link to the inbox must switch to "all",
  // or the moved message could be hidden by that category.
  store.activeFolderKey = 'inbox'
  store.activeCategory = 'other'
  store.activeFolderKey = 'archive'
  await workspace.onBulkMove({ ids: [id], targetFolderId: outlook.folderId('inbox') })
  followToast()
  expect([store.activeFolderKey, store.activeCategory]).toEqual(['inbox', 'all'])
})

test('mail with several labels is shown in the folder to which it was moved as soon as the user opens that', async () => {
  const { world, workspace, deliver, gmail, sync, open, subjects, foldersOf, followToast } =
    await openFolder()
  const folderIds = ['INBOX', 'Label_1', 'Label_2']
  const [, other] = [deliver('D', 0, { folderIds }), deliver('E', 0, { folderIds })]
  await sync(gmail, 'INBOX')
  // D is moved last, so the link that is kept belongs to its toast and opens the trash.
  for (const [subject, folderId] of [
    ['E', 'SPAM'],
    ['D', 'TRASH'],
  ] as const) {
    await open(subject)
    await workspace.onPrimaryMove(folderId)
    // Otherwise the change would be sent by itself, once the undo is no longer offered.
    world.query('UPDATE op_queue SET next_retry_at = next_retry_at + 600000')
  }
  followToast()
  await expect.poll(subjects).toBe('D')
  // The other move must wait: its toast still offers an undo, which could not restore all labels after that.
  expect(foldersOf(other)).toEqual(folderIds)
})

/** Selects A, and then scrolls until the list's window begins with C. */
const selectAboveWindow = async (folderKey: FolderKey, folderIds: readonly string[]) => {
  const opened = await openFolder(folderKey)
  const { workspace, store, gmail, a, sync, subjects } = opened
  // Changes the labels on the server, and the sync then brings them into the app before the row
  // leaves the window.
  gmail.update(a.id, { folderIds })
  await sync(gmail, gmail.folderId(folderKey))
  const list: Partial<MailListApi> = { clearSelection: () => store.syncSelectedEmails(new Set()) }
  workspace.list = list as MailListApi
  store.syncSelectedEmails(new Set([a.id]))
  // The index counts from 0, so with the rows A, B and C the window now begins at C. A stays
  // selected, but its row is no longer loaded, and its labels must be found elsewhere.
  await store.jumpToWindowIndex(2)
  expect(subjects()).toBe('C')
  return opened
}

test('mail that was selected far above the loaded rows gets its label back when its move is undone', async () => {
  const folderIds = ['INBOX', 'Label_1']
  const { workspace, a, foldersOf, undo } = await selectAboveWindow('inbox', folderIds)
  await workspace.onBulkMove({ ids: [a.id], targetFolderId: 'Label_2' })
  await expect.poll(() => foldersOf(a)).toEqual(['Label_2'])
  await undo()
  await expect.poll(() => foldersOf(a)?.toSorted()).toEqual(folderIds)
})

test.each([
  ['inbox', 'INBOX', 'SPAM'],
  ['spam', 'SPAM', 'INBOX'],
] as const)('the spam button of the %s changes mail that was selected far above', async (key, from, to) => {
  const { workspace, a, foldersOf } = await selectAboveWindow(key, [from])
  // The same call works in both directions: the folder on view decides whether mail goes to spam
  // or back to the inbox, even if the row is not loaded.
  await workspace.onBulkSpam([a.id])
  await expect.poll(() => foldersOf(a)).toEqual([to])
})

test('a phishing report can be undone, and one that finds no message says so', async () => {
  const { workspace, main, a, foldersOf, undo } = await openFolder()
  await workspace.onBulkReportPhishing([a.id])
  await workspace.onBulkReportPhishing(['unknown'])
  // The newest toast comes first, so the failure for the unknown id precedes the report of A.
  expect(main.toastTexts()).toEqual([expect.stringMatching(/could not/), expect.stringMatching(/phishing/)])
  await expect.poll(() => foldersOf(a)).toEqual(['SPAM'])
  // The failure toast offers no action, so this is still the undo of the report of A.
  await undo()
  await expect.poll(() => foldersOf(a)).toEqual(['INBOX'])
})

test('the palette marks a folder as read once after its question, and a failure is reported', async () => {
  const { workspace, main, gmail, a } = await openFolder()
  workspace.paletteMarkAllReadPending = { kind: 'folder', accountId: gmail.accountId, folderId: 'INBOX' }
  await workspace.onPaletteMarkAllReadConfirm()
  // The first confirmation has used up the pending question, so this one must not send a second
  // call.
  await workspace.onPaletteMarkAllReadConfirm()
  expect(main.callsOf('markFolderRead')).toHaveLength(1)
  await expect.poll(() => gmail.find(a.id)?.unread).toBe(false)
  // An account that does not exist makes the call fail, which has to end in a toast and not in
  // silence.
  workspace.paletteMarkAllReadPending = { kind: 'folder', accountId: 'gmail-removed', folderId: 'INBOX' }
  await workspace.onPaletteMarkAllReadConfirm()
  expect(main.toastTexts()).toContainEqual(expect.stringMatching(/could not be marked/))
})

test('in the trash of a Gmail or Outlook account nothing is deleted, archived or reported', async () => {
  const { workspace, main, gmail, a, open } = await openFolder('trash')
  await open('A')
  const thread = {
    threadId: a.threadId,
    accountId: gmail.accountId,
    sourceFolderId: 'TRASH',
    memberIds: [a.id],
  }
  await workspace.onPrimaryDelete()
  await workspace.onBulkDelete([a.id])
  await workspace.onThreadTrash(thread)
  await workspace.onPrimaryArchive()
  await workspace.onThreadArchive(thread)
  await workspace.onPrimarySpam()
  await workspace.onBulkReportPhishing([a.id])
  const changes = [
    'remove',
    'deleteBatch',
    'threadTrash',
    'archive',
    'threadArchive',
    'markSpam',
    'reportPhishing',
  ] as const
  // No call must leave for the main process at all; a server that merely refused the change would
  // not be enough.
  expect(changes.flatMap(main.callsOf)).toEqual([])
  // Deleting in the trash must not raise the question about permanent deletion either.
  expect(workspace.permanentDeletePending).toBeNull()
})

test.each(['inbox', 'spam'] as const)(
  'messages that are selected stay selected when the spam action moves others out of the %s folder',
  async folder => {
    const { workspace, a, foldersOf } = await openFolder(folder)
    let isSelected = true
    // The flag falls if the action clears the selection. A is passed by id and was not selected,
    // so the user's selection has to survive.
    const list: Partial<MailListApi> = {
      clearSelection() {
        isSelected = false
      },
    }
    workspace.list = list as MailListApi
    const before = foldersOf(a)
    await workspace.onBulkSpam([a.id])
    // Waits for the change to arrive, so that the check of the flag is not made before the action
    // has taken effect.
    await expect.poll(() => foldersOf(a)).not.toEqual(before)
    expect(isSelected).toBe(true)
  },
)

test('the undo of a spam report puts the message back into the folder that was open', async () => {
  const { workspace, store, main, outlook, settle, sync } = await openWorkspace()
  const folderId = outlook.folderId('archive')
  const { id } = outlook.deliver({ subject: 'Filed', folderIds: [folderId] })
  await settle()
  workspace.navigateToView(outlook.accountId, folderId)
  await settle()
  await sync(outlook, folderId)
  const [row] = store.emails
  if (row) await workspace.selectEmail(row)
  await workspace.onPrimarySpam()
  // Finds the toast by its text, as this test does not use the watcher in `openFolder`.
  const undo = useAppToast().toasts.value.find(({ text }) => text === 'Message marked as spam')?.action
  await expect.poll(() => outlook.find(id)?.folderIds).toEqual([outlook.folderId('spam')])
  await undo?.onClick()
  // The message came from the archive, and the undo has to return it there and not to the inbox,
  // which is where leaving spam leads in the Gmail tests.
  await expect.poll(() => outlook.find(id)?.folderIds).toEqual([folderId])
  expect(main.callsOf('markNotSpam')).toHaveLength(1)
})

test('in the spam folder the spam action moves mail out, without an undo', async () => {
  const { workspace, a, b, c, open, foldersOf } = await openFolder('spam')
  await open('A')
  // Reporting mail that is already in spam has no effect here. A leaves through the next call.
  await workspace.onBulkReportPhishing([a.id])
  await workspace.onPrimarySpam()
  await workspace.onBulkSpam([c.id])
  // B opens after A has left but is not acted on, so it stays in spam.
  await expect.poll(() => [a, b, c].map(foldersOf)).toEqual([['INBOX'], ['SPAM'], ['INBOX']])
  expect(useAppToast().toasts.value.filter(({ action }) => action)).toEqual([])
})

test('a conversation leaves the spam folder with its older messages below the loaded rows, and its reply stays in Sent', async () => {
  const { workspace, store, gmail, c, deliver, sync, open, foldersOf } = await openFolder('spam')
  const newer = deliver('Re: C', 0, { previous: c })
  const answer = deliver('Re: Re: C', 0, { previous: newer, folderIds: ['SENT'] })
  await sync(gmail, 'SENT')
  await sync(gmail, 'SPAM')
  await open('Re: C')
  const memberIds = () => store.threadMessagesCache.get(c.threadId)?.map(({ id }) => id) ?? []
  await expect.poll(memberIds).toHaveLength(3)
  // Removes the row of C as if it were below the loaded part of the list. The folder of C can then
  // no longer be taken from the rows.
  store.emails = store.emails.filter(({ id }) => id !== c.id)
  // The ids include the reply in Sent, which has to be left out because it does not lie in the
  // spam folder.
  await workspace.onBulkSpam(memberIds())
  await expect.poll(() => [newer, c, answer].map(foldersOf)).toEqual([['INBOX'], ['INBOX'], ['SENT']])
})

test('dropped mail moves and can be moved back; the same drop twice counts as failed', async () => {
  const { workspace, main, gmail, a, b, foldersOf, undo } = await openFolder()
  const drag = {
    accountId: gmail.accountId,
    sourceFolderId: 'INBOX',
    emailIds: [a.id, b.id],
    thread: null,
  }
  const drop = { drag, targetFolderId: 'TRASH' }
  // Both drops start before either has ended, so the second meets the first one still under way.
  await Promise.all([workspace.onSidebarEmailDrop(drop), workspace.onSidebarEmailDrop(drop)])
  expect(main.toastTexts()).toEqual(['2 messages moved to Trash'])
  await expect
    .poll(() => main.usageEvents().filter(([name]) => String(name).startsWith('mail_drag')))
    .toMatchObject([
      ['mail_drag_move_failed', { count: 2, scope: 'bulk' }],
      ['mail_drag_move_succeeded', { count: 2, scope: 'bulk' }],
    ])
  await expect.poll(() => [a, b].map(foldersOf)).toEqual([['TRASH'], ['TRASH']])
  await undo()
  await expect.poll(() => [a, b].map(foldersOf)).toEqual([['INBOX'], ['INBOX']])
})

test("mail that is dropped on Gmail's archive is archived, with its labels, and comes back", async () => {
  const { workspace, main, gmail, a, b, foldersOf, undo } = await openFolder()
  // The last check compares the order too: the archive takes INBOX away, and the undo puts it back
  // behind Label_1.
  const labelled = ['Label_1', 'INBOX']
  gmail.update(a.id, { folderIds: labelled })
  const { accountId } = gmail
  const drag = { accountId, sourceFolderId: 'INBOX', emailIds: [a.id, b.id], thread: null }
  const row = { accountId, folderId: GMAIL_SYNTHETIC_ARCHIVE_ID, key: 'archive' } as const
  // Translates the archive row into a target that the drop can use, in the same way as for a real
  // drag. A null result would mean that the row refuses the mail.
  const targetFolderId = resolveDropFolderId(drag, row, () => null)
  if (!targetFolderId) throw new Error('The archive refuses the mail')
  await workspace.onSidebarEmailDrop({ drag, targetFolderId })
  expect(main.toastTexts()).toEqual(['2 messages archived'])
  // Archiving removes INBOX and nothing else: A keeps Label_1, and B is left without labels.
  await expect.poll(() => [a, b].map(foldersOf)).toEqual([['Label_1'], []])
  await undo()
  await expect.poll(() => [a, b].map(foldersOf)).toEqual([labelled, ['INBOX']])
})

test('an opened message turns read once, and stays listed under the unread filter', async () => {
  const { store, main, gmail, b, open, settle, subjects } = await openFolder()
  store.activeFilter = 'unread'
  await settle()
  await open('B')
  // The selection turns read at once, while the server learns of it later and is polled.
  expect(store.selection?.unread).toBe(false)
  await expect.poll(() => gmail.find(b.id)?.unread).toBe(false)
  // A list that was read before the change may still arrive until then.
  await store.reloadListFromCache()
  // B no longer matches the filter after the reload, but it has to stay listed so that it does not
  // vanish while it is being read.
  expect(subjects()).toBe('A B C')
  await open('B')
  // The list must match in length, so opening B a second time may not send another call.
  expect(main.callsOf('markRead')).toMatchObject([{ emailId: b.id, isRead: true, source: 'auto_read' }])
})
