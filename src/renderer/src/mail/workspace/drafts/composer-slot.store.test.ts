/*
 * Drives the workspace without a page, from opening a composer to saving, replacing, moving and
 * deleting its draft, with a simulated mail server behind it. Tests hold back or replace single
 * answers of the main process, so that a save, a read or an upload is still running when the next
 * step happens. Results are read from the state of the composer, from the store and from the
 * drafts that the server holds in the end. For a stored draft the order is selectEmail, mount,
 * write and onBaselineReady: what is written before the last call counts as unchanged, and what
 * follows as the user's own words.
 */
import { expect, test } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { refusal } from '#local-backend/answers.ts'
import { saveDraft } from '#local-backend/mail/sending/drafts.ts'
import { SILENT_REFRESH_SETTLE_MS } from '#main/mail/mailbox/reading/silent-refresh.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { areShortcutsSuspended } from '#renderer/core/keymap/suspension.ts'
import {
  announceNewText,
  announceSentDraft,
  markDraftSending,
  markSavedByCard,
} from '#renderer/mail/draft-coordination.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { recordOf } from '#shared/outside-values.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { SAVE_ROUTE } from '#tests/support/queue/open-composer.ts'
import { openComposing } from '#tests/support/store/open-composing.ts'
import { FAILURE } from '#tests/support/store/open-reading-store.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { findOpenNames, keepOpenNames, moveOpenNames } from '../../open-names.ts'
import { describeMailCommands } from '../mail-commands.ts'
import { createWorkspace } from '../workspace.ts'

/** Opens Drafts with a draft that another mail program has written. */
const openWithDraft = async (from?: Readonly<{ name: string; address: string }>) => {
  // The draft is delivered before the folder is synced, and the folder is the active one by then,
  // so that its row can appear in store.emails. Without `from` the owner of the account is the
  // author, which makes it the user's own draft.
  const composing = await openComposing()
  const { gmail, store, sync, settle } = composing
  const folderIds = [gmail.folderId('drafts')]
  gmail.deliver({ subject: 'Stored', folderIds, unread: false, from: from ?? gmail.owner, attachments: [] })
  store.activeAccountId = gmail.accountId
  store.activeFolderKey = 'drafts'
  await settle()
  await sync(gmail, folderIds[0] as string)
  const draft = await waitFor('the draft', () => store.emails.find(({ subject }) => subject === 'Stored'))
  return {
    ...composing,
    draft,
    async writeElsewhere(html: string, changes?: Parameters<typeof gmail.deliver>[0]): Promise<void> {
      // The stored message is delivered again with its id, so the draft changes in place. Tests in
      // which the id changes too use saveDraft instead. `changes` comes last and can therefore
      // override anything, such as the files.
      const stored = gmail.find(draft.id)
      gmail.deliver({ ...stored, written: { html, text: html }, ...changes })
      // As when the window has the focus again.
      await useMail().readEmail({ emailId: draft.id, accountId: gmail.accountId })
      // The refresh waits on a clock of the test world. Moving that clock by the settle time lets
      // it run without real waiting.
      await composing.world.silentRefreshClock.advance(SILENT_REFRESH_SETTLE_MS)
    },
  }
}

test('of two forwards that wait for files the later one opens, with the files of its conversation', async () => {
  const { workspace, store, receive, main } = await openComposing()
  // The message has no files of its own, so what the forward waits for can only be the files of
  // its conversation.
  const origin = { ...(await receive('Plan')), hasAttachments: false, attachments: [] }
  const released = Promise.withResolvers<void>()
  // The real answer is fetched first and then held back, so the data is genuine and only its
  // arrival is late.
  main.intercept('getLocalThreadMembers', async answer => {
    const members = await answer()
    await released.promise
    return members
  })
  await workspace.selectEmail(origin)
  await waitFor('the files to load', () => store.threadAttachmentsLoading)
  // Both forwards start in the same tick and wait for the same answer. Their subjects "1" and "2"
  // tell them apart afterwards.
  const opened = [1, 2].map(time => workspace.openComposer('forward', { origin, prefillSubject: `${time}` }))
  expect([workspace.state.composer, areShortcutsSuspended.value]).toEqual([null, true])
  released.resolve()
  await Promise.all(opened)
  // The first forward opens nothing, but it must end its suspension as well. If it kept it, the
  // shortcuts would stay off although the second composer is open.
  expect(areShortcutsSuspended.value).toBe(false)
  expect(workspace.state.composer).toMatchObject({
    prefillSubject: '2',
    originMail: { id: origin.id },
    threadAttachmentsSettled: true,
  })
})

// Each row gives the mode, the text and the attachment id that is expected in the composer. A
// forward sends the file along, so its empty id becomes "a1". A reply does so only if its text
// shows the picture: "cid:shown" matches the contentId "shown". In the last row nothing refers to
// the picture, and the id stays empty.
test.each([
  ['forward', '<p>Text</p>', 'a1'],
  ['reply', '<img src="cid:shown">', 'a1'],
  ['reply', '<p>Text</p>', ''],
] as const)(
  'a %s of %s asks the server for missing ids if files are sent with it',
  async (mode, htmlBody, id) => {
    const { workspace, receive, main } = await openComposing()
    const listed = await receive('Plan')
    const picture = { filename: 'plan', mimeType: 'image/png', size: 5, contentId: 'shown' }
    const withFile = (id: string) => ({
      ...listed,
      attachments: [{ ...picture, id, isInlineFromApi: false }],
    })
    // The id is empty here and "a1" in the answer of readEmail, so the id in the composer tells
    // whether the server was asked. The text must still be the one of this origin.
    const origin = { ...withFile(''), htmlBody }
    main.intercept('readEmail', () => ({ success: true, data: withFile('a1') }))
    await workspace.openComposer(mode, { origin })
    expect(workspace.state.composer?.originMail).toMatchObject({ htmlBody, attachments: [{ id }] })
  },
)

test('a forward that waits for its files does not open when the user opens something else meanwhile', async () => {
  const { workspace, store, gmail, receive, main } = await openComposing()
  gmail.deliver({ subject: 'Lunch' })
  const plan = await receive('Plan')
  const lunch = await waitFor('the row', () => store.emails.find(({ subject }) => subject === 'Lunch'))
  await workspace.selectEmail(plan)
  const files = Promise.withResolvers<void>()
  // Only the reads of "Plan" wait. "Lunch" is answered at once, so it can open completely while
  // the forward is still held.
  main.intercept('readEmail', async (answer, query) => {
    if (recordOf(query).emailId !== plan.id) return answer()
    await files.promise
    return { success: true, data: plan }
  })
  const opened = workspace.openComposer('forward', { origin: { ...plan, hasAttachments: true } })
  // This selection is finished before the files arrive. The forward then continues with another
  // message selected, and has to give up without an error, since its promise is awaited below.
  await workspace.selectEmail(lunch)
  files.resolve()
  await opened
  expect([workspace.state.composer, store.detail?.subject]).toEqual([null, 'Lunch'])
})

test('a composer that opens before the accounts are known stays open when they arrive', async () => {
  // This opens the workspace before its accounts are loaded, which the empty list below confirms.
  // settle() lets them arrive, and an account becomes active. That change must not be taken for
  // the user going elsewhere, which would close the composer.
  const { workspace, store, settle } = await openWorkspace()
  await workspace.openComposer('new', { prefillTo: ['cy@mail.test'] })
  expect(store.accounts).toEqual([])
  await settle()
  expect(store.activeAccountId).not.toBeNull()
  expect(workspace.state.composer?.prefillTo).toEqual(['cy@mail.test'])
})

test('a composer that another screen requests is shown', async () => {
  const { workspace, store, shell, receive } = await openComposing()
  const origin = await receive('Plan')
  shell.activeMode.value = 'calendar'
  // The request is only put into the store. The watcher in createComposeRequests takes it, clears
  // it, and calls showMail before it opens the composer. Starting in the calendar makes that
  // switch visible.
  store.pendingReply = { mode: 'reply', origin }
  await expect.poll(() => workspace.state.composer).toMatchObject({ originMail: { id: origin.id } })
  expect(shell.activeMode.value).toBe('mail')
})

test('no shortcut runs between the key that starts a reply and the opening of the composer', async () => {
  const { workspace, receive, main } = await openComposing()
  const origin = await receive('Plan')
  const held = main.holdNext('openEmail')
  // Neither the selection nor the command below is awaited, since neither can finish before the
  // held answer is released.
  void workspace.selectEmail(origin)
  await held.answered
  void describeMailCommands(workspace)
    .find(({ id }) => id === CommandId.MailReply)
    ?.run()
  // This is checked directly after the command has started, without any waiting. A key that is
  // typed right after the reply key would otherwise still run as a shortcut.
  expect([areShortcutsSuspended.value, workspace.state.composer]).toEqual([true, null])
  held.release()
  await waitFor('the composer', () => workspace.state.composer)
  await waitFor('the shortcuts', () => !areShortcutsSuspended.value)
})

test('shortcuts work again when the user opens another message while a reply is being prepared', async () => {
  const { workspace, store, gmail, receive, main } = await openComposing()
  gmail.deliver({ subject: 'Lunch' })
  const plan = await receive('Plan')
  const lunch = await waitFor('the row', () => store.emails.find(({ subject }) => subject === 'Lunch'))
  const held = main.holdNext('openEmail')
  void workspace.selectEmail(plan)
  await held.answered
  void describeMailCommands(workspace)
    .find(({ id }) => id === CommandId.MailReply)
    ?.run()
  expect(areShortcutsSuspended.value).toBe(true)
  // The second message is held too. When the shortcuts return, neither message has loaded, so it
  // must be the change of the selection that ends the suspension, and not the end of loading.
  const heldToo = main.holdNext('openEmail')
  const opened = workspace.selectEmail(lunch)
  await expect.poll(() => areShortcutsSuspended.value).toBe(false)
  // Now both answers arrive, also the one that the reply has waited for. No composer may open from
  // it, and "Lunch" stays the open message.
  for (const { release } of [held, heldToo]) release()
  await opened
  expect([workspace.state.composer, store.detail?.subject]).toEqual([null, 'Lunch'])
})

test('a scheduled message can be neither replied to nor forwarded', async () => {
  const { workspace, store, receive } = await openComposing()
  const origin = await receive('Plan')
  store.activeFolderKey = null
  store.activeFolderId = '__vedovud_scheduled'
  const scheduledMeta = { status: null, hasError: false, needsReauth: false, errorReason: null }
  // The scheduled state is added to this copy only. The reply is refused, while a new message can
  // be written in the same folder.
  await workspace.openComposer('reply', { origin: { ...origin, scheduledMeta } })
  expect(workspace.state.composer).toBeNull()
  await workspace.openComposer('new')
  expect(workspace.state.composer?.mode).toBe('new')

  // A message of another folder can be replied to from its own window.
  const { id: emailId, accountId } = origin
  // Only ids are handed over here. The message is read again, and the origin that reaches
  // pendingReply is without the scheduledMeta that was added above. The poll is needed because a
  // watcher opens the composer after this promise has resolved.
  await workspace.replyFromDetachedWindow({ mode: 'reply', emailId, accountId })
  await expect.poll(() => workspace.state.composer?.originMail?.id).toBe(emailId)
})

test('a draft that loads slowly does not replace what the user opens meanwhile', async () => {
  const { workspace, draft, compose, write, main, untilQueueRests, onServer } = await openWithDraft()
  await compose('new')
  write('Written')
  const held = main.holdNext('readEmail')
  const opening = workspace.selectEmail(draft)
  await held.answered
  // The open message can still be written in.
  expect(workspace.state.composer?.mode).toBe('new')
  write('Written on')
  // A second new message is opened while the draft is still loading. When the draft arrives after
  // that, it is outdated and must not take the place of this composer.
  await workspace.openComposer('new')
  held.release()
  await opening
  expect(workspace.state.composer?.mode).toBe('new')

  // The same draft opens now that nothing else is chosen meanwhile, so it was the later choice
  // that kept it closed before.
  await workspace.selectEmail(draft)
  expect(workspace.state.composer).toMatchObject({ mode: 'draft', originMail: { subject: 'Stored' } })
  await untilQueueRests()
  // The first message was saved with the words that were typed during the loading. It exists once,
  // as "Written on", and not a second time as "Written".
  expect(onServer('drafts').toSorted()).toEqual(['Stored', 'Written on'])
})

test('loading ends when the user returns to the message that is being written', async () => {
  const { workspace, store, draft, compose, write, main, settle } = await openWithDraft()
  await compose('new')
  write('Written')
  await workspace.triggerSave()
  const written = await waitFor('the row', () => store.emails.find(({ subject }) => subject === 'Written'))
  const held = main.holdNext('readEmail')
  const opening = workspace.selectEmail(draft)
  await held.answered
  // The row belongs to the message that is still open in the composer. Returning to it must keep
  // that composer, whose mode stays "new", and must not open the row as a stored draft.
  await workspace.selectEmail(written)
  held.release()
  await opening
  await settle()
  expect(workspace.state.composer?.mode).toBe('new')
  // The outdated answer neither selects the other draft nor leaves the loading state behind.
  expect([store.selectedEmailId, store.detailLoading]).toEqual([workspace.state.composerEmailId, false])
})

test('a chosen draft also opens when the previous message is saved for the first time meanwhile', async () => {
  const { workspace, draft, compose, write, main } = await openWithDraft()
  await compose('new')
  write('Written')
  const held = main.holdNext('getPendingDraft')
  const opening = workspace.selectEmail(draft)
  // The message being written has no id until its first save. Waiting for the id puts that save
  // inside the time in which the draft is held back. The id changes from null to a value without
  // any action of the user, so the opening must not stop because of it.
  await expect.poll(() => workspace.state.composerEmailId).not.toBeNull()
  held.release()
  await opening
  expect(workspace.state.composer).toMatchObject({ mode: 'draft', originMail: { subject: 'Stored' } })
})

test('the message that is being written is selected again when a chosen draft cannot be read', async () => {
  const { workspace, store, draft, compose, write, main } = await openWithDraft()
  await compose('new')
  write('Written')
  main.intercept('readEmail', () => FAILURE)
  const held = main.holdNext('getPendingDraft')
  const opening = workspace.selectEmail(draft)
  await expect.poll(() => workspace.state.composerEmailId).not.toBeNull()
  // The chosen draft is marked at once, before it is read. Only when the read fails does the
  // selection go back, to the row that the first save has created meanwhile.
  expect(store.selectedEmailId).toBe(draft.id)
  held.release()
  await opening
  await expect.poll(() => store.selectedEmailId).toBe(workspace.state.composerEmailId)
})

test('nothing is selected beside a message that is still empty when a chosen draft cannot be read', async () => {
  const { workspace, store, draft, compose, main } = await openWithDraft()
  await compose('new')
  main.intercept('readEmail', () => FAILURE)
  await workspace.selectEmail(draft)
  // An empty message is not saved and has no row. There is nothing to go back to, so the selection
  // ends up as null and does not stay on the draft that failed.
  await expect.poll(() => store.selectedEmailId).toBeNull()
  expect(workspace.state.composer?.mode).toBe('new')
})

test('a draft that is opened again at once is sent from the address that was chosen last', async () => {
  const { workspace, store, compose, write, gmail } = await openComposing()
  await compose('new')
  write('Saved')
  await workspace.triggerSave()
  workspace.navigateToView(gmail.accountId, gmail.folderId('drafts'), { preserveComposer: true })
  const listed = await waitFor('the row', () => store.emails.find(({ subject }) => subject === 'Saved'))
  // The sender changes after the row was read from the list, and stashComposer is not awaited.
  // `listed` therefore still has the former address when it is opened, and the composer must take
  // the newer one from the save that has just begun.
  write('Saved', { fromAddress: 'studio@post.example' })
  workspace.stashComposer()
  await workspace.selectEmail(listed)
  expect(workspace.state.composer?.originMail?.from).toBe('studio@post.example')
})

test('recipients without an address are still in the draft when it is opened again', async () => {
  const { workspace, store, draft, gmail, compose, write, mount, untilQueueRests } = await openWithDraft()
  const { state } = workspace
  const openNames = { to: ['Mira'], cc: [], bcc: ['Ode'] }
  await compose('new')
  write('Written', { openNames })
  // The draft is saved for the first time while the user reads on, and gets an id of its server after that.
  await workspace.selectEmail(draft)
  // The names belong to the message that was left, and must not appear at the draft that has taken
  // its place.
  expect(findOpenNames(draft.id)).toBeUndefined()
  mount()
  // The second draft gets a name of its own. If the names were kept for the open composer and not
  // for each draft, "Bo" would turn up in the first message below.
  write('Stored', { openNames: { to: ['Bo'], cc: [], bcc: [] } })
  await untilQueueRests()
  // A subject alone would also match the row under its first, local id. gmail.find accepts only a
  // row whose id the server knows, so the names must have moved to that id.
  const written = await waitFor('the row', () =>
    store.emails.find(({ id, subject }) => subject === 'Written' && gmail.find(id)),
  )
  await workspace.selectEmail(written)
  expect(findOpenNames(state.composer?.originMail?.id ?? '')).toEqual(openNames)
  mount()
  workspace.onBaselineReady()
  // A save without such names has to remove the entry. Otherwise recipients that the user has
  // deleted would return at the next opening.
  write('Written to Mira', { openNames: { to: [], cc: [], bcc: [] } })
  await workspace.triggerSave()
  expect(findOpenNames(state.session?.emailId ?? '')).toBeUndefined()
  // The same when nothing else has changed.
  write('Written to Mira', { openNames })
  await workspace.triggerSave()
  expect(findOpenNames(state.session?.emailId ?? '')).toEqual(openNames)
})

test('recipients without an address are kept while the server still processes an earlier save', async () => {
  const { workspace, world, store, gmail, compose, write } = await openWithDraft()
  const { state } = workspace
  const openNames = { to: ['Mira'], cc: [], bcc: [] }
  const upload = Promise.withResolvers<void>()
  world.backend.faults.plan(SAVE_ROUTE, { heldUntil: upload.promise })
  await compose('new')
  write('Written')
  await workspace.triggerSave()
  // The test goes on only when the request of the first save has reached the server, where it is
  // held until `upload` resolves. The second text is then written while the first save is being
  // processed.
  await world.backend.requests.waitFor(SAVE_ROUTE)
  workspace.navigateToView(gmail.accountId, gmail.folderId('drafts'), { preserveComposer: true })
  const listed = await waitFor('the row', () => store.emails.find(({ subject }) => subject === 'Written'))
  write('Written on', { openNames })
  workspace.stashComposer()
  await workspace.selectEmail(listed)
  // The row was listed with the subject "Written". The composer must show the later text that
  // waits locally, together with the names that were added with it.
  expect(state.composer?.originMail?.subject).toBe('Written on')
  expect(findOpenNames(state.composer?.originMail?.id ?? '')).toEqual(openNames)
  // The held request is released at the end, so that the queue is not left waiting when the test
  // is over.
  upload.resolve()
})

test('recipients without an address are kept when a quit saves a new message for the first time', async () => {
  const { workspace, main, store, gmail, compose, write, untilQueueRests } = await openWithDraft()
  const openNames = { to: ['Mira'], cc: [], bcc: [] }
  await compose('new')
  write('Written', { openNames })
  // The message has no id yet. The question whether a quit would lose words makes the window save
  // it, and the names must be stored with the id that this save gives.
  await main.wouldQuitLoseWords()
  await untilQueueRests()
  // The next start shows no composer.
  Object.assign(workspace.state, { composer: null, session: null })
  workspace.composerRef = null
  const written = await waitFor('the row', () =>
    store.emails.find(({ id, subject }) => subject === 'Written' && gmail.find(id)),
  )
  expect(findOpenNames(written.id)).toEqual(openNames)
})

test('recipients without an address are kept when the draft was uploaded before the window listened', async () => {
  const { workspace, world, shell, intents, store, gmail, ...composing } = await openWithDraft()
  const { compose, write, untilQueueRests } = composing
  const openNames = { to: ['Mira'], cc: [], bcc: [] }
  const upload = Promise.withResolvers<void>()
  world.backend.faults.plan(SAVE_ROUTE, { heldUntil: upload.promise })
  await compose('new')
  write('Written', { openNames })
  await workspace.triggerSave()
  // This is the id from before the upload, under which the names were kept first. It is noted now
  // because the composer is stashed in the next step.
  const firstId = workspace.state.session?.emailId ?? ''
  workspace.stashComposer()
  upload.resolve()
  await untilQueueRests()
  const written = await waitFor('the row', () =>
    store.emails.find(({ id, subject }) => subject === 'Written' && gmail.find(id)),
  )
  // The state that the last run of the application has left.
  moveOpenNames(written.id, firstId)
  // A second workspace is created on the same stored data, as at the next start. It gets a scope
  // of its own, so that its watchers can be stopped after the test. No event tells it of the new
  // id, so it has to find out itself that the names under the first id belong to the uploaded
  // draft.
  const nextStart = effectScope()
  afterUse(() => nextStart.stop())
  nextStart.run(() => createWorkspace({ shell, intents, dock: null, agentAttach: null }))
  await expect.poll(() => findOpenNames(written.id)).toEqual(openNames)
})

test('a draft with a recipient without an address is not read again with each count of unread mail', async () => {
  const { main, store } = await openComposing()
  // The names are kept under an id that belongs to no known draft, so a check of the accounts
  // would have a reason to look for it.
  keepOpenNames(crypto.randomUUID(), { to: ['Mira'], cc: [], bcc: [] })
  // New account objects with only another count of unread mail trigger the watchers of the
  // accounts. nextTick lets these run, and the following call to the main process gives a read
  // time to show up before the calls are counted.
  store.accounts = store.accounts.map(account => ({ ...account, unreadCount: account.unreadCount + 1 }))
  await nextTick()
  await useMail().opsListOutbox()
  expect(main.callsOf('readEmail')).toEqual([])
})

test('a message that could not be sent stays in the outbox when its draft was opened but not changed', async () => {
  const composing = await openComposing()
  const { workspace, world, store, gmail, compose, write, send, mount, untilQueueRests } = composing
  // Without the delay for undoing, the message goes to the server at once. The refusal is marked
  // as not retryable, so the operation ends as "dead" and is not tried again.
  await world.config.setUndoSendDelaySeconds(0)
  const answer = refusal(422, 'refused', 'No', { retryable: false })
  world.backend.faults.plan('POST /api/vu-zodar/emails/send', { answer })
  await compose('new')
  write('Refused')
  await send()
  workspace.navigateToView(gmail.accountId, gmail.folderId('drafts'))
  const draft = await waitFor('the failed draft', () =>
    store.emails.find(({ draftState }) => draftState === 'send_failed'),
  )
  await workspace.selectEmail(draft)
  mount()
  // The text is the same as in the failed message and is written before onBaselineReady, so
  // closing finds no change. The failed operation must then still be in the outbox, where the user
  // can see it.
  write('Refused')
  workspace.onBaselineReady()
  workspace.onComposerClose()
  await untilQueueRests()
  expect(await useMail().opsListOutbox()).toMatchObject([{ opType: 'send', status: 'dead' }])
})

test('a draft that cannot be read is reported, and leaves the open message in its place', async () => {
  const { workspace, draft, compose, main } = await openWithDraft()
  await compose('new')
  main.intercept('readEmail', () => ({ success: false, error: { message: 'offline' } }))
  await workspace.selectEmail(draft)
  expect([workspace.state.composer?.mode, main.toastTexts()]).toEqual([
    'new',
    ['This message could not be loaded.'],
  ])
})

// Goes through the ways in which a newer text can meet an open draft. Without own changes the text
// is shown, during the check before sending it waits, a change of files alone counts too, and own
// words are saved as a draft of their own.
test('an unchanged draft shows a newer text of another device, and a changed one becomes a separate draft', async () => {
  const { workspace, draft, gmail, mount, write, writeElsewhere, main, onServer } = await openWithDraft()
  const { state } = workspace
  await workspace.selectEmail(draft)
  mount()
  workspace.onBaselineReady()
  const shownText = () => state.composer?.originMail?.htmlBody
  await writeElsewhere('<p>In the evening</p>')
  await expect.poll(shownText).toBe('<p>In the evening</p>')

  // The message is being checked before it is sent.
  mount()
  workspace.onBaselineReady()
  const open = workspace.composerRef
  // The ref is replaced by a copy that reports a running check. Text that changed now would be
  // sent without having been checked.
  workspace.composerRef = open && { ...open, sendCheckBusy: true }
  await writeElsewhere('<p>Late</p>')
  // Waiting until the main process is idle gives the new text its chance to arrive. Without this
  // the next line could pass only because it runs too early.
  await expect.poll(() => main.isIdle()).toBe(true)
  expect(shownText()).toBe('<p>In the evening</p>')
  // Putting the former ref back is enough to show the text that was held back. No further change
  // on the server is needed.
  workspace.composerRef = open
  await expect.poll(shownText).toBe('<p>Late</p>')

  mount()
  workspace.onBaselineReady()
  const plan = { id: 'plan', filename: 'plan.txt', mimeType: 'text/plain', size: 4 }
  // The text is the same as before and only a file is new, so a comparison of the texts alone
  // would miss it.
  await writeElsewhere('<p>Late</p>', { attachments: [plan] })
  const shownFiles = () => state.composer?.originMail?.attachments?.map(({ filename }) => filename)
  await expect.poll(shownFiles).toEqual(['plan.txt'])

  mount()
  workspace.onBaselineReady()
  write('Written on')
  const { session } = state
  await writeElsewhere('<p>At night</p>')
  await expect.poll(() => onServer('drafts').toSorted()).toEqual(['Stored', 'Written on'])
  // The other device keeps the original id with its text, and the user's words go to the new
  // draft. The session is the same object as before, so the user can write on without the composer
  // being opened anew.
  expect(gmail.find(draft.id)?.written?.html).toBe('<p>At night</p>')
  expect(state.session).toBe(session)
})

test('an open draft follows another device also when the list beside it was filtered meanwhile', async () => {
  const { workspace, draft, mount, settle, writeElsewhere } = await openWithDraft()
  await workspace.selectEmail(draft)
  mount()
  workspace.onBaselineReady()
  // The draft has no files and drops out of this filter. The composer may therefore not depend on
  // its row in the list to hear of the change.
  workspace.onFilterChange('with-attachments')
  await settle()
  await writeElsewhere('<p>In the evening</p>')
  await expect.poll(() => workspace.state.composer?.originMail?.htmlBody).toBe('<p>In the evening</p>')
})

test('text that another device has added to a draft and removed again is removed here too', async () => {
  const { workspace, draft, mount, main, write, writeElsewhere } = await openWithDraft()
  const { state } = workspace
  await workspace.selectEmail(draft)
  // Does what the mounted component would do: it shows the given text with the recipients of the
  // draft and makes that the baseline. Differing recipients would count as a change by the user.
  const show = (body: string) => {
    mount()
    write('Stored', { body, to: draft.to ?? [], cc: draft.cc ?? [] })
    workspace.onBaselineReady()
  }
  show('<p>Bread</p>')
  // The server takes it, and keeps the draft's id.
  main.intercept('upsertDraft', () => ({ success: true, data: { emailId: draft.id, draftId: null } }))
  // Nothing has changed since the baseline, so the save is demanded explicitly. After it "Bread"
  // is the text that was last saved from here.
  Object.assign(state.session ?? expect.fail(), { forceSaveOnce: true })
  expect(await workspace.triggerSave()).toBe(true)
  state.composerSaveStatus = 'saved'
  const shownText = () => state.composer?.originMail?.htmlBody
  // The second text equals the one that was saved from here. Taken for an echo of that own save it
  // would be ignored, and "milk" would stay in the open draft although the other device has
  // removed it.
  for (const body of ['<p>Bread, milk</p>', '<p>Bread</p>']) {
    await writeElsewhere(body)
    await expect.poll(shownText).toBe(body)
    show(body)
  }
})

test('a file that is still uploading does not replace the text that another device has written in the draft', async () => {
  const { workspace, draft, gmail, mount, upload, writeElsewhere, onServer } = await openWithDraft()
  await workspace.selectEmail(draft)
  mount()
  workspace.onBaselineReady()
  // The function that ends the upload is not used, so the file stays unfinished throughout. An
  // unfinished file counts as the user's own change, and the open draft may not simply take over
  // the other text.
  upload({ filename: 'plan.txt', mimeType: 'text/plain', size: 4, clientId: 'plan' })
  await writeElsewhere('<p>At night</p>')
  // Nothing was written into the composer, so its own draft has an empty subject. It lies beside
  // "Stored", which keeps the text of the other device.
  await expect.poll(() => onServer('drafts').toSorted()).toEqual(['', 'Stored'])
  expect(gmail.find(draft.id)?.written?.html).toBe('<p>At night</p>')
})

test('a text that becomes a separate draft keeps the files of the original draft', async () => {
  const { workspace, draft, gmail, mount, write, writeElsewhere } = await openWithDraft()
  const plan = { id: 'plan', filename: 'plan.txt', mimeType: 'text/plain', size: 4 }
  gmail.deliver({ ...gmail.find(draft.id), attachments: [plan] })
  await workspace.selectEmail(draft)
  mount()
  // The file belongs to the baseline, so it is not a change. When the words split off later, it
  // still has to be copied, because it is stored with the original draft only.
  write('Stored', { attachments: [plan] })
  workspace.onBaselineReady()
  write('Written on')
  await writeElsewhere('<p>At night</p>')
  const apart = () => gmail.messages.find(({ subject }) => subject === 'Written on')
  await expect.poll(() => apart()?.attachments).toMatchObject([{ filename: 'plan.txt' }])
})

test('an open Gmail draft shows the new message that another device has replaced it with', async () => {
  const { workspace, draft, gmail, mount, write, world, onServer } = await openWithDraft()
  const { state } = workspace
  const plan = { id: 'plan', filename: 'plan.txt', mimeType: 'text/plain', size: 4 }
  gmail.deliver({ ...gmail.find(draft.id), attachments: [plan] })
  await workspace.selectEmail(draft)
  const saveElsewhere = async (html: string) => {
    // The id is taken from the session each time, since the draft gets another one with each
    // replacement. It is also removed from the content, so that saveDraft can give the new message
    // its own.
    const { id: emailId, ...content } = gmail.find(state.session?.emailId) ?? expect.fail()
    const { id } = saveDraft(gmail, { ...content, written: { html, text: html } }, gmail.find(emailId))
    // As when the window has the focus again.
    await useMail().readEmail({ emailId, accountId: gmail.accountId })
    await world.silentRefreshClock.advance(SILENT_REFRESH_SETTLE_MS)
    return id
  }
  const show = () => {
    mount()
    // The files that the draft already has are part of the baseline. Left out, they would look as
    // if the user had removed them, and the next text would make a separate draft instead of being
    // shown.
    write('Stored', { attachments: state.composer?.originMail?.attachments ?? [] })
    workspace.onBaselineReady()
  }
  show()
  const presentId = await saveElsewhere('<p>In the evening</p>')
  await expect.poll(() => state.composer?.originMail?.htmlBody).toBe('<p>In the evening</p>')
  // The session and the selected row both move to the new id. A session with the former id would
  // save into a message that no longer exists.
  expect([state.session?.emailId, workspace.store.selectedEmailId]).toEqual([presentId, presentId])

  show()
  write('Written on')
  await saveElsewhere('<p>At night</p>')
  await expect.poll(() => onServer('drafts').toSorted()).toEqual(['Stored', 'Written on'])
  // After the split each of the two drafts has the file, also the one that was made from the words
  // in the composer.
  const files = gmail.messages.map(({ subject, attachments }) => [subject, attachments[0]?.filename])
  expect(files.toSorted()).toEqual([
    ['Stored', 'plan.txt'],
    ['Written on', 'plan.txt'],
  ])
})

test.each(['left open', 'opened again'])(
  'a draft that could not be saved does not replace the text that another device has written meanwhile, and exists once: %s',
  async composer => {
    const { workspace, draft, gmail, mount, write, world, untilQueueRests, onServer } = await openWithDraft()
    // The given subject becomes the baseline. The first opening shows "Stored", the second shows
    // "Laptop", since the text that could not be saved is still pending and counts as unchanged
    // then.
    const open = async (subject: string): Promise<void> => {
      await workspace.selectEmail(draft)
      mount()
      write(subject)
      workspace.onBaselineReady()
    }
    await open('Stored')
    world.backend.faults.plan(SAVE_ROUTE, { answer: refusal(400, 'invalid_request') })
    write('Laptop')
    await workspace.triggerSave()
    // The refusal reaches the window later than the end of triggerSave. Only when the pending
    // draft is marked as failed does the situation exist that is tested here.
    await expect.poll(async () => (await useMail().getPendingDraft(draft.id))?.failedAt).toBeTruthy()
    if (composer === 'opened again') {
      workspace.onComposerClose()
      await open('Laptop')
    }
    const { id, ...content } = gmail.find(draft.id) ?? expect.fail()
    saveDraft(gmail, { ...content, subject: 'Phone' }, gmail.find(id))
    const options = { bypassThrottle: true, rerunAfterInFlight: true }
    // A sync of the folder brings the replacement this time, not a read of the message. Throttling
    // is bypassed so that the sync is not skipped.
    await world.stores().syncManager.updateFolder(gmail.accountId, gmail.folderId('drafts'), options)
    await untilQueueRests()
    // The failed text appears as a draft of its own, and exactly once. Both the composer and the
    // failed save know these words, and only one of them may save them.
    expect(onServer('drafts').toSorted()).toEqual(['Laptop', 'Phone'])
    await expect.poll(() => workspace.state.session).toBeNull()
  },
)

/** Closes the composer of a stored draft while a file is uploading. */
const leaveDuringUpload = async () => {
  const opened = await openWithDraft()
  const { workspace, draft, gmail, mount, write, upload } = opened
  const open = async (): Promise<void> => {
    await workspace.selectEmail(draft)
    mount()
    write('Stored')
    workspace.onBaselineReady()
  }
  await open()
  const plan = { filename: 'plan.txt', mimeType: 'text/plain', fileBytes: Buffer.from('plan') }
  // The bytes are really uploaded first, so that the file has a storage address and can be
  // attached when `finish` is called later.
  const { storageUrl } = await dataOf(callMain(main => main.mail?.uploadAttachment(plan)))
  const finish = upload({ ...plan, storageUrl, size: 4, clientId: 'plan' })
  // Closing comes after the upload has begun and before it ends. The file therefore has to be
  // added to a draft that no composer shows any more.
  workspace.onComposerClose()
  const readDrafts = () =>
    gmail.messages.map(({ written, attachments }) => [written?.html, attachments.length]).toSorted()
  return { ...opened, open, finish, readDrafts }
}

test.each([false, true])(
  'a late file does not replace the text of another device in a Gmail draft, open again: %s',
  async isOpenAgain => {
    const { draft, gmail, write, world, onServer, open, finish, readDrafts } = await leaveDuringUpload()
    // The listener is set before the draft is replaced, so the event cannot be missed. The file is
    // finished only after this event, when the former id no longer belongs to the draft.
    const followed = new Promise(resolve => useMail().onDraftIdRewired(resolve))
    if (isOpenAgain) {
      await open()
      write('Written on')
    }
    const { id: _, ...content } = gmail.find(draft.id) ?? expect.fail()
    saveDraft(gmail, { ...content, written: { html: 'At night', text: '' } }, gmail.find(draft.id))
    await useMail().readEmail({ emailId: draft.id, accountId: gmail.accountId })
    await world.silentRefreshClock.advance(SILENT_REFRESH_SETTLE_MS)
    await followed
    if (isOpenAgain) await expect.poll(() => onServer('drafts')).toContain('Written on')
    finish()
    // Each pair is a text and its number of files. In both runs there are two drafts: the other
    // device's text without the file, and one that has the file. If the composer was opened again,
    // the latter is the draft "Written on", so the file does not make a third one.
    await expect.poll(readDrafts).toEqual([
      ['', 1],
      ['At night', 0],
    ])
  },
)

test('a file that is uploaded after its composer has closed does not replace a text that another device has written under the same id', async () => {
  const { draft, gmail, writeElsewhere, finish, readDrafts } = await leaveDuringUpload()
  await writeElsewhere('<p>At night</p>')
  // Only the cache is read, so this waits until the window's own copy has the other text. The id
  // is unchanged here and cannot tell that the draft is a different one, so the late file has to
  // be compared by content.
  const readCached = () =>
    useMail().readEmail({ emailId: draft.id, accountId: gmail.accountId, cacheOnly: true })
  await expect.poll(async () => (await readCached()).htmlBody).toBe('<p>At night</p>')
  finish()
  await expect.poll(readDrafts).toEqual([
    ['', 1],
    ['<p>At night</p>', 0],
  ])
})

test('a draft that could not be saved can be saved from its toast, with its files', async () => {
  const { workspace, draft, gmail, mount, write, main, onServer } = await openWithDraft()
  const plan = { id: 'plan', filename: 'plan.txt', mimeType: 'text/plain', size: 4 }
  gmail.deliver({ ...gmail.find(draft.id), attachments: [plan] })
  await workspace.selectEmail(draft)
  mount()
  write('Written on', { attachments: [plan] })
  workspace.onBaselineReady()
  write('Written on', { body: '<p>Text</p>' })
  // Each save fails until `stop` is called. Closing the composer is the only step in between, so
  // the words are left without a composer and without a stored draft.
  const stop = main.intercept('upsertDraft', () => ({ success: false, error: { message: 'disk full' } }))
  workspace.onComposerClose()
  await expect.poll(main.toastTexts).toEqual(['Your draft could not be saved.'])
  stop()
  // The answer false means that the words can be saved now that the failure has ended. They become
  // a draft of their own beside "Stored", and both have the file.
  expect(await main.wouldQuitLoseWords()).toBe(false)
  await expect.poll(() => onServer('drafts').toSorted()).toEqual(['Stored', 'Written on'])
  expect(gmail.messages.map(({ attachments }) => attachments[0]?.filename)).toEqual(['plan.txt', 'plan.txt'])
})

test('a draft that its server stores slightly differently stays one draft', async () => {
  const { workspace, compose, write, main, untilQueueRests, onServer } = await openComposing()
  // Each read reports a file that the composer does not know, as a server may that changes what it
  // stores. This difference must not be taken for the work of another device, which would split
  // the draft in two.
  main.intercept('readEmail', async answer => {
    const { data, ...rest } = recordOf(await answer())
    return {
      ...rest,
      data: { ...recordOf(data), hasAttachments: true, attachments: [{ filename: 'a_b.pdf' }] },
    }
  })
  await compose('new')
  write('Plan', { body: '<p>Text</p>' })
  await workspace.triggerSave()
  await untilQueueRests()
  write('Plan, written on')
  // Once after the save, and once when newer words of another device are looked for.
  await expect.poll(() => main.callsOf('readEmail').length).toBeGreaterThan(1)
  await untilQueueRests()
  await workspace.triggerSave()
  await untilQueueRests()
  expect(onServer('drafts')).toEqual(['Plan, written on'])
})

test('the open draft shows the text that the user writes in the agent’s card, and its own changes become a separate draft', async () => {
  const { workspace, compose, mount, write, upload, gmail, untilQueueRests, onServer } = await openComposing()
  const { state } = workspace
  // Saves past the composer, directly through the mail facade, as the card does. The id is read
  // again for the announcement, because the save may have given the draft another one while the
  // queue was running.
  const writeInCard = async (subject: string, bcc: readonly string[] = []) => {
    const [emailId, draftId] = [state.composerEmailId ?? '', state.composerDraftId]
    const { accountId } = gmail
    await useMail().upsertDraft(
      composeData({ accountId, emailId, draftId, subject, bcc, body: '<p>Text</p>' }),
    )
    await untilQueueRests()
    announceNewText(state.composerEmailId ?? '')
  }
  const showOpened = () => {
    mount()
    write(state.composer?.originMail?.subject ?? '', {
      body: '<p>Text</p>',
      bcc: state.composer?.originMail?.bcc ?? [],
    })
    workspace.onBaselineReady()
  }
  await compose('new')
  write('One', { body: '<p>Text</p>' })
  await workspace.triggerSave()
  await untilQueueRests()
  // The second step returns to the text that was saved first, and the third changes only the
  // hidden recipients. Both must be shown, although the one looks like an old own save and the
  // other leaves the subject and the text as they were.
  for (const [subject, bcc] of [['One, two'], ['One'], ['One', ['cy@mail.test']]] as const) {
    await writeInCard(subject, bcc)
    await expect.poll(() => state.composer?.originMail).toMatchObject({ subject, bcc: bcc ?? [] })
    showOpened()
  }

  write('Of Drafts')
  await writeInCard('Of the card')
  await expect.poll(() => onServer('drafts').toSorted()).toEqual(['Of Drafts', 'Of the card'])

  await untilQueueRests()
  // The composer now writes in "Of Drafts", and the card saves into this same draft. The
  // unfinished file counts as an own change, so "Of Drafts" is saved apart once more and the
  // card's text takes its former place. That makes three drafts.
  upload({ filename: 'plan.txt', mimeType: 'text/plain', size: 4, clientId: 'plan' })
  await writeInCard('Of the card, later')
  await expect
    .poll(() => onServer('drafts').toSorted())
    .toEqual(['Of Drafts', 'Of the card', 'Of the card, later'])
})

test.each(['goes on', 'leaves'])(
  'both texts are kept when the user writes in Drafts while the agent’s card still saves the same draft, and %s',
  async next => {
    const { workspace, compose, write, untilQueueRests, onServer } = await openComposing()
    const { state } = workspace
    await compose('new')
    write('Of the card')
    await workspace.triggerSave()
    await untilQueueRests()
    // From here until endSave the card is marked as saving this draft. A save from the composer in
    // that time would overwrite the card's text or be overwritten by it, so it has to go to a
    // separate draft.
    const endSave = markSavedByCard({ draftId: state.composerDraftId })
    write('Of Drafts')
    if (next === 'leaves') workspace.onComposerClose()
    else await workspace.triggerSave()
    await expect.poll(() => onServer('drafts').toSorted()).toEqual(['Of Drafts', 'Of the card'])
    endSave()
    if (next === 'leaves') return
    // After the split the composer stays with its own draft. Later words replace "Of Drafts" and
    // leave the card's text alone, and no third draft appears.
    write('Of Drafts, later')
    await workspace.triggerSave()
    await expect.poll(() => onServer('drafts').toSorted()).toEqual(['Of Drafts, later', 'Of the card'])
  },
)

test('the open draft of an IMAP account shows the text of the agent’s card, whose save still waits in the queue', async () => {
  const { workspace, compose, write, store, untilQueueRests } = await openComposing()
  const { state } = workspace
  const accountId = store.accounts.find(({ platform }) => platform === 'imap')?.id ?? ''
  await compose('new')
  write('One', { accountId })
  await workspace.triggerSave()
  await untilQueueRests()
  const emailId = state.composerEmailId ?? ''
  // The queue is not awaited after this save. The announcement comes while the text is known only
  // locally, and the composer must show it without asking the server.
  await useMail().upsertDraft(composeData({ accountId, emailId, subject: 'One, two', body: '<p>Text</p>' }))
  announceNewText(emailId)
  await expect.poll(() => state.composer?.originMail?.subject).toBe('One, two')
})

test('the draft of another person is opened for reading, unless it lies in the user’s own Drafts', async () => {
  const stranger = { name: 'Ada', address: 'ada@post.example' }
  const { workspace, store, draft, main, gmail } = await openWithDraft(stranger)
  // The account can send only from the owner's address, so the author "Ada" is certainly somebody
  // else. What decides is then whether the draft lies in the user's own Drafts: it opens for
  // writing first, and for reading once that answer is false.
  store.accounts = store.accounts.map(account => ({
    ...account,
    sendAs: [{ address: gmail.owner.address, displayName: '', source: 'primary', verified: true }],
  }))
  await workspace.selectEmail(draft)
  expect(workspace.state.composer?.mode).toBe('draft')

  main.intercept('isEmailInOwnDrafts', () => ({ success: true, data: false }))
  await workspace.openComposer('new')
  await workspace.selectEmail(draft)
  expect([workspace.state.composer, store.detail?.subject, store.detailLoading]).toEqual([
    null,
    'Stored',
    false,
  ])
})

test('a message that is discarded during its first save leaves no draft, and an unsaved one sends no request', async () => {
  const { workspace, compose, write, main, untilQueueRests, onServer } = await openComposing()
  await compose('new')
  write('Never mind')
  await workspace.onComposerDiscard()
  // The message was never saved and has no id, so there is nothing that a request could delete.
  expect(main.callsOf('deleteDraft')).toEqual([])

  await compose('new')
  write('Never mind')
  const held = main.holdNext('upsertDraft')
  void workspace.triggerSave()
  await held.answered
  // The discard begins while the save has reached the main process but its answer, with the id, is
  // still held. It has to wait for that answer and delete the draft then. Otherwise the draft
  // would remain on the server.
  const discarded = workspace.onComposerDiscard()
  held.release()
  await discarded
  await untilQueueRests()
  expect([workspace.state.composer, onServer('drafts')]).toEqual([null, []])
})

test('“Delete” asks before it removes the message that is being written', async () => {
  const { workspace, store, gmail, compose, write, untilQueueRests, onServer } = await openComposing()
  await compose('new')
  write('Plan')
  await workspace.triggerSave()
  await untilQueueRests()
  workspace.navigateToView(gmail.accountId, gmail.folderId('drafts'), { preserveComposer: true })
  await waitFor('the row', () => store.selection?.subject === 'Plan')
  // The component is not mounted, so a copy of the ref answers the question in its place. With
  // false the composer and the draft both stay, with true both are gone.
  const answerWith = (isConfirmed: boolean) => {
    const open = workspace.composerRef
    workspace.composerRef = open && { ...open, confirmDiscard: async () => isConfirmed }
  }
  answerWith(false)
  await workspace.onPrimaryDelete()
  await untilQueueRests()
  expect([workspace.state.composer?.mode, onServer('drafts')]).toEqual(['new', ['Plan']])
  answerWith(true)
  await workspace.onPrimaryDelete()
  await untilQueueRests()
  expect([workspace.state.composer, onServer('drafts')]).toEqual([null, []])
})

test('changing the sender moves the draft to the new account, once its files are read, and shows it there', async () => {
  const opened = await openComposing()
  const { workspace, store, compose, write, upload, gmail, outlook, main, untilQueueRests } = opened
  await compose('new')
  write('Moved')
  await workspace.triggerSave()
  await untilQueueRests()
  const composer = workspace.state.composer
  const plan = { filename: 'plan.txt', mimeType: 'text/plain', size: 4, clientId: 'plan' }
  const endReading = upload(plan)
  const originMessageId = workspace.state.composerEmailId
  // The file names the Gmail draft as its origin. As long as it is being read that draft is still
  // needed, so changing the sender may not delete it yet.
  const attachments = [{ ...plan, originMessageId, status: 'uploading' as const }]
  write('Moved', { accountId: outlook.accountId, attachments })
  // The change is reported twice at once, and still only one draft may appear in the new account.
  await Promise.all([
    workspace.onComposerSenderChange(outlook.accountId),
    workspace.onComposerSenderChange(outlook.accountId),
  ])
  await untilQueueRests()
  const listSubjects = () => [gmail, outlook].map(({ messages }) => messages.map(({ subject }) => subject))
  // Both accounts have the draft while the file is being read. Only after endReading does the
  // Gmail one disappear.
  expect(listSubjects()).toEqual([['Moved'], ['Moved']])
  endReading()
  await expect.poll(listSubjects).toEqual([[], ['Moved']])
  await untilQueueRests()
  expect([store.activeAccountId, store.activeFolderKey]).toEqual([outlook.accountId, 'drafts'])
  expect(workspace.state.composer).toBe(composer)
  // In particular no toast that a draft was deleted.
  expect(main.toastTexts()).toEqual([])
})

test('a draft is removed from its former account also when the user removes a file that is still being read', async () => {
  const { workspace, compose, write, upload, gmail, outlook, untilQueueRests } = await openComposing()
  await compose('new')
  write('Moved')
  await workspace.triggerSave()
  await untilQueueRests()
  const plan = { filename: 'plan.txt', mimeType: 'text/plain', size: 4, clientId: 'plan' }
  const endReading = upload(plan)
  const originMessageId = workspace.state.composerEmailId
  const attachments = [{ ...plan, originMessageId, status: 'uploading' as const }]
  write('Moved', { accountId: outlook.accountId, attachments })
  await workspace.onComposerSenderChange(outlook.accountId)
  endReading()
  // The user removes the file directly after its reading has ended. No file holds back the former
  // draft then, and it has to be deleted although the file that it was kept for is no longer in
  // the message.
  write('Moved', { attachments: [] })
  await expect.poll(() => [gmail, outlook].map(({ messages }) => messages.length)).toEqual([0, 1])
})

test('the draft of the former sender is kept when one of its files could not be read', async () => {
  const { workspace, compose, write, gmail, outlook, untilQueueRests } = await openComposing()
  await compose('new')
  write('Moved')
  await workspace.triggerSave()
  await untilQueueRests()
  const photo = { filename: 'photo.jpg', mimeType: 'image/jpeg', size: 5, originAttachmentId: 'photo' }
  const originMessageId = workspace.state.composerEmailId
  // The file has failed, so its content exists only in the former draft. Deleting that draft would
  // lose the file, and therefore both accounts keep one.
  const attachments = [{ ...photo, originMessageId, status: 'failed' as const }]
  write('Moved', { accountId: outlook.accountId, attachments })
  await workspace.onComposerSenderChange(outlook.accountId)
  await untilQueueRests()
  expect([gmail, outlook].map(({ messages }) => messages.length)).toEqual([1, 1])
})

test('when a draft is deleted elsewhere its composer closes, and the user is told', async () => {
  const { workspace, compose, write, gmail, main } = await openComposing()
  await compose('new')
  write('Saved')
  await workspace.triggerSave()
  const emailId = workspace.state.composerEmailId ?? ''
  // The same id is reported for another account. Only account and id together name a message, so
  // the composer has to stay open.
  main.push('onEmailRemoved', { accountId: 'gmail-unknown', emailId })
  expect(workspace.state.composer).not.toBeNull()
  main.push('onEmailRemoved', { accountId: gmail.accountId, emailId })
  expect([workspace.state.composer, main.toastTexts()]).toEqual([null, [expect.stringContaining('deleted')]])
  // The one save is the user's own from the start. Closing must not save again, as this would
  // bring the deleted draft back.
  expect(main.callsOf('upsertDraft')).toHaveLength(1)
})

test.each(['sends', 'schedules'])(
  'a draft that the agent’s card %s closes its composer, and is not reported as deleted',
  async how => {
    const { workspace, compose, write, gmail, main, untilQueueRests } = await openComposing()
    await compose('new')
    write('Saved')
    await workspace.triggerSave()
    const emailId = workspace.state.composerEmailId ?? ''
    // While the draft is marked, its removal is expected and must not lead to a toast. When the
    // card sends, the removal arrives inside this time.
    const endLeaving = markDraftSending(emailId)
    if (how === 'sends') main.push('onEmailRemoved', { accountId: gmail.accountId, emailId })
    endLeaving()
    if (how === 'schedules') {
      // Gmail has given the draft another id by then.
      await untilQueueRests()
      // The card still uses the id from before the save was uploaded. The composer has to
      // recognise its draft by the former id as well, and closes without a toast.
      announceSentDraft(emailId)
    }
    expect([workspace.state.composer, main.toastTexts()]).toEqual([null, []])
  },
)

test('text since the last save is kept when another device has replaced the draft', async () => {
  const { workspace, compose, write, gmail, main, untilQueueRests, onServer } = await openComposing()
  await compose('new')
  write('Saved')
  await workspace.triggerSave()
  await untilQueueRests()
  write('Saved and changed')
  const { composer, composerEmailId: emailId } = workspace.state
  // The message is taken from the server too, so the words can only survive as a new draft. The
  // composer stays the same object and merely gets another id.
  gmail.remove(gmail.messages[0]?.id ?? '')
  main.push('onEmailRemoved', { accountId: gmail.accountId, emailId: emailId ?? '' })
  await expect.poll(() => onServer('drafts')).toEqual(['Saved and changed'])
  expect(workspace.state.composer).toBe(composer)
  expect(workspace.state.composerEmailId).not.toBe(emailId)
})

test('the open draft can be deleted during a save, and stays deleted', async () => {
  const { workspace, store, compose, write, gmail, main, untilQueueRests, onServer } = await openComposing()
  await compose('new')
  write('Saved')
  await workspace.triggerSave()
  await untilQueueRests()
  workspace.navigateToView(gmail.accountId, gmail.folderId('drafts'), { preserveComposer: true })
  await waitFor('the row', () => store.selection?.subject === 'Saved')
  write('Changed')
  const held = main.holdNext('upsertDraft')
  void workspace.triggerSave()
  await held.answered
  // These words are written after the running save was started. Neither the end of that save nor
  // the closing of the composer may save them, since the draft is being deleted.
  write('Changed once more')
  const deleted = workspace.onPrimaryDelete()
  // The composer closes while the answer of the save is still held. That answer comes later, and
  // must not bring the draft back.
  await expect.poll(() => workspace.state.composer).toBeNull()
  held.release()
  await deleted
  await untilQueueRests()
  expect(onServer('drafts')).toEqual([])
})

// The last column is what the server still has. The button discards the message that is being
// written, so nothing is left. The menu of the row deletes it like any other message, and it lies
// in the trash with its last words.
test.each([
  ['with its button', 'while the last words are being saved', []],
  ['with its button', 'right after a save', []],
  ['from the menu of its row', 'while the last words are being saved', [['Last words', ['TRASH']]]],
  ['from the menu of its row', 'right after a save', [['Last words', ['TRASH']]]],
])('a Gmail draft, which gets a new id with each save, can be deleted %s %s', async (how, when, left) => {
  const { workspace, store, draft, gmail, mount, write, main, untilQueueRests } = await openWithDraft()
  await workspace.selectEmail(draft)
  mount()
  write('Stored')
  workspace.onBaselineReady()
  write('Last words')
  if (when === 'right after a save') {
    await workspace.triggerSave()
    // The new id shows that the upload has replaced the message. The deletion then has to find the
    // draft although it was opened under another id.
    await expect.poll(() => workspace.state.composerEmailId).not.toBe(draft.id)
  }
  const held = main.holdNext('upsertDraft')
  const [row] = store.emails
  const deleted =
    how === 'with its button' ? workspace.onPrimaryDelete() : workspace.onBulkDelete([row?.id ?? ''])
  await expect.poll(() => gmail.find(draft.id)).toBeUndefined()
  held.release()
  await deleted
  await untilQueueRests()
  expect(store.selectedEmailId).toBeNull()
  expect(gmail.messages.map(({ subject, folderIds }) => [subject, folderIds])).toEqual(left)
})

/** Opens a reply whose draft is saved and cached with its conversation. */
const openSavedAnswer = async () => {
  const opened = await openComposing()
  const { workspace, compose, write, receive, untilQueueRests } = opened
  const origin = await receive('Plan')
  await compose('reply', { origin })
  write('A better plan')
  await workspace.triggerSave()
  await untilQueueRests()
  const { composer, composerEmailId } = workspace.state
  // The draft of the reply belongs to the conversation, so its id is among the members. An action
  // on the whole conversation thus also names the message that is open in the composer.
  return { ...opened, origin, answerId: composer?.id, memberIds: [origin.id, composerEmailId ?? ''] }
}

test('a reply stays open while its conversation is closed in the list and archived', async () => {
  const { workspace, store, gmail, origin, answerId, memberIds } = await openSavedAnswer()
  const { accountId, threadId } = origin
  workspace.onThreadCollapsed(origin)
  await workspace.onThreadArchive({
    threadId: threadId ?? '',
    accountId,
    sourceFolderId: gmail.folderId('inbox'),
    memberIds,
  })
  await expect.poll(() => store.emails).toEqual([])
  // The same id means that it is still the same composer, and not one that was closed and opened
  // again.
  expect(workspace.state.composer?.id).toBe(answerId)
})

test('a reply stays open while its conversation is dragged into another folder', async () => {
  const { workspace, store, gmail, origin, answerId, memberIds: emailIds } = await openSavedAnswer()
  const targetFolderId = 'Label_9'
  gmail.addFolder({ id: targetFolderId, name: 'Plans', wellKnownName: null, parentId: null })
  const { accountId, threadId } = origin
  const sourceFolderId = gmail.folderId('inbox')
  const thread = { threadId: threadId ?? '', sourceFolderId }
  // Unlike the archive command, the drag names the messages and the conversation in one object.
  // The draft is among the dragged ids here too, and leaves the list with the rest.
  const drag = { accountId, sourceFolderId, emailIds, thread }
  await workspace.onSidebarEmailDrop({ drag, targetFolderId })
  await expect.poll(() => store.emails).toEqual([])
  expect(workspace.state.composer?.id).toBe(answerId)
})

test('a draft that was closed because several messages were selected is not deleted by the next key', async () => {
  const { workspace, store, compose, write, gmail, untilQueueRests, onServer } = await openComposing()
  await compose('new')
  write('Saved')
  await workspace.triggerSave()
  await untilQueueRests()
  workspace.navigateToView(gmail.accountId, gmail.folderId('drafts'), { preserveComposer: true })
  await waitFor('the row', () => store.selection?.subject === 'Saved')
  // Selecting two messages closes the composer, and the count 0 clears the selection again. The
  // draft is no longer open to the user's eyes, so the delete key that follows must not fall back
  // on it.
  for (const count of [2, 0]) workspace.onSelectionChanged({ ...workspace.state.bulkSelection, count })
  expect(workspace.state.composer).toBeNull()
  await workspace.onPrimaryDelete('shortcut')
  await untilQueueRests()
  expect(onServer('drafts')).toEqual(['Saved'])
})

/** An unchanged reply to "Plan", which is not saved as a draft. */
const UNTOUCHED = ['RE: Plan', { to: ['ada@post.example'] }] as const

test("the assistant's panel comes back once with its message, also when a reply has become a draft", async () => {
  const { workspace, store, compose, mount, write, openAssistant, receive, gmail, untilQueueRests } =
    await openComposing()
  const origin = await receive('Plan')
  const promptThere = () => workspace.state.composer?.aiWriteRestore?.panel.prompt

  await compose('reply', { origin })
  write(...UNTOUCHED)
  openAssistant('Decline')
  await compose('reply', { origin })
  // The first reply was unchanged and left no draft, so its panel is kept for the message it
  // answers. It is handed out once: the second reply gets "Decline", and the third gets nothing.
  expect(promptThere()).toBe('Decline')
  await compose('reply', { origin })
  expect(promptThere()).toBeUndefined()

  await compose('reply', { origin: await receive('Invoice') })
  write('Answer')
  openAssistant('Accept')
  // This reply has text of its own, so stashing saves it as a draft. The panel now has to follow
  // the draft and no longer the message that was answered.
  workspace.stashComposer()
  await untilQueueRests()
  workspace.navigateToView(gmail.accountId, gmail.folderId('drafts'))
  const draft = await waitFor('the draft', () => store.emails.find(({ subject }) => subject === 'Answer'))
  await workspace.selectEmail(draft)
  expect(promptThere()).toBe('Accept')

  // Closing the message also ends the use of the assistant.
  mount()
  openAssistant('Never mind')
  workspace.onComposerClose()
  await workspace.selectEmail(draft)
  expect(promptThere()).toBeUndefined()
})

test("the assistant's panel of a new message returns with the draft that is saved when the message closes", async () => {
  const { workspace, store, compose, write, openAssistant, gmail, untilQueueRests } = await openComposing()
  await compose('new')
  write('Invitation')
  openAssistant('Warmer')
  // The message answers nothing and has no id when it is stashed. The panel can be tied to the
  // draft only when the first save has given it one.
  workspace.stashComposer()
  await untilQueueRests()
  workspace.navigateToView(gmail.accountId, gmail.folderId('drafts'))
  const draft = await waitFor('the draft', () => store.emails.find(({ subject }) => subject === 'Invitation'))
  await workspace.selectEmail(draft)
  expect(workspace.state.composer?.aiWriteRestore?.panel.prompt).toBe('Warmer')
})

test('of two quick answers to one message, each keeps its own panel of the assistant', async () => {
  const { workspace, store, compose, write, openAssistant, receive, gmail, main, untilQueueRests } =
    await openComposing()
  const origin = await receive('Plan')
  const promptThere = () => workspace.state.composer?.aiWriteRestore?.panel.prompt
  const findDraft = (subject: string) =>
    waitFor('the draft', () => store.emails.find(row => row.subject === subject))

  // In each round a first answer is saved as a draft while a second one to the same message is
  // opened and left unchanged. In the first round only the first answer has a panel, in the second
  // round only the second has.
  for (const [subject, hasPanel] of [
    ['With', true],
    ['Without', false],
  ] as const) {
    await compose('reply', { origin })
    write(subject)
    if (hasPanel) openAssistant('Of the first')
    // Opening the second answer closes the first and saves it, so the hold is set up before that.
    // The save is answered only after the second answer has been stashed as well. Its result must
    // then go with the first panel and not with the latest one.
    const held = main.holdNext('upsertDraft')
    await compose('reply', { origin })
    expect(promptThere()).toBeUndefined()
    write(...UNTOUCHED)
    if (!hasPanel) openAssistant('Of the second')
    workspace.stashComposer()
    await held.answered
    held.release()
    await untilQueueRests()
  }
  await compose('reply', { origin })
  // The second answer of the last round was left unchanged and became no draft, so its panel waits
  // for the next reply to this message. "With" gets back the panel of its own answer, and
  // "Without" must not inherit one from its neighbour.
  expect(promptThere()).toBe('Of the second')

  workspace.navigateToView(gmail.accountId, gmail.folderId('drafts'))
  await workspace.selectEmail(await findDraft('With'))
  expect(promptThere()).toBe('Of the first')
  await workspace.selectEmail(await findDraft('Without'))
  expect(promptThere()).toBeUndefined()
})
