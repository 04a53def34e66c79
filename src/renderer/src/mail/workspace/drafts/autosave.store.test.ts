/*
 * Checks that written words end up in exactly one draft, in the right account, when saves overlap
 * with typing, closing, a quit, a failure, the loss of an account or an upload. The tests drive a
 * whole workspace and compare the saves that were requested, the drafts on the server and the
 * toasts. Where the timing matters, the answer to a save is held back until `release`, so that
 * something can happen while the composer still waits for it.
 */
import { expect, test, vi } from 'vitest'
import { callMain } from '#renderer/core/bridge.ts'
import { dismissToast, useAppToast } from '#renderer/core/toasts.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import { openComposing } from '#tests/support/store/open-composing.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { findOpenNames } from '../../open-names.ts'

type Composing = Awaited<ReturnType<typeof openComposing>>

/** Writes in a message while its first or a later save is running. */
const writeDuringSave = async (save: 'first' | 'later') => {
  const composing = await openComposing()
  const { main, workspace, compose, write } = composing
  await compose('new')
  write('one')
  // For a later save the draft has to exist already, so one save is completed first and the held
  // one is the second.
  if (save === 'later') {
    await workspace.triggerSave()
    write('two')
  }
  // Set before the save starts, because it catches the next call.
  const held = main.holdNext('upsertDraft')
  // Not awaited here, as it cannot end before the release. The caller gets the promise.
  const saved = workspace.triggerSave()
  await held.answered
  // The held save carries "one" or "two", so these words are in no save yet.
  write('last')
  return { ...composing, held, saved }
}

const WAYS_OUT: Readonly<Record<string, (composing: Composing) => unknown>> = {
  'another message': ({ workspace }) => workspace.openComposer('new'),
  'the close button': ({ workspace }) => workspace.onComposerClose(),
  'another folder': ({ store }) => {
    // Nothing closes the composer directly here; it has to follow the change of folder.
    store.activeFolderKey = 'sent'
  },
}

test.each(Object.keys(WAYS_OUT).flatMap(way => [[way, 'first'] as const, [way, 'later'] as const]))(
  'the last changes are saved in one draft when the composer closes by %s during the %s save',
  async (way, save) => {
    const composing = await writeDuringSave(save)
    const { main, workspace, held, onServer } = composing
    const { session } = workspace.state
    await WAYS_OUT[way]?.(composing)
    // A new composer brings another session, so comparing the session covers a replaced composer
    // as well as a closed one.
    await waitFor('the composer to go', () => workspace.state.session !== session)
    held.release()
    await expect.poll(() => onServer('drafts')).toEqual(['last'])
    // The first save and the one with "last" make two; "one", "two" and "last" make three.
    expect(main.callsOf('upsertDraft')).toHaveLength(save === 'first' ? 2 : 3)
  },
)

// With the empty string the text equals the last save. The draft must move even though nothing has
// changed since.
test.each(['', ', two'])(
  'a reply becomes a draft of another account when its account was removed on another device, with the changes since its last save: "%s"',
  async lastWords => {
    const { world, main, workspace, store, gmail, outlook, receive, compose, write } = await openComposing()
    store.activeAccountId = gmail.accountId
    const origin = await receive('Plan')
    await compose('reply', { origin })
    // The workspace does not know of this until the accounts are refreshed below, so the next save
    // still goes to the lost account and is refused.
    world.mail.disconnect(gmail.accountId)
    write('Re: Plan', { body: '<p>One</p>' })
    await workspace.triggerSave()
    await expect.poll(main.toastTexts).toEqual(['A draft could not be saved on the server.'])
    const body = `<p>One${lastWords}</p>`
    write('Re: Plan', { body })
    await world.service.refreshAccountsFromServer({ force: true })
    await waitFor('the composer to go', () => workspace.state.composer === null)
    const drafts = () =>
      outlook.messages.filter(({ folderIds }) => folderIds.includes(outlook.folderId('drafts')))
    await expect.poll(() => drafts().map(({ written }) => written?.html)).toEqual([body])
    await expect.poll(() => main.callsOf('clearPendingDraft')).toHaveLength(1)
    // Further refreshes find the account still missing and must not make a second copy.
    await world.service.refreshAccountsFromServer({ force: true })
    await world.service.refreshAccountsFromServer({ force: true })
    expect(drafts()).toHaveLength(1)
    // The refusal of a save can also come late.
    const groups = [{ opType: 'draft-upsert', errorClass: 'reject', count: 1 } as const]
    // The toast that names the new account has to remain the only one. The refusal concerns a
    // draft that is already kept elsewhere.
    main.push('onOpsDrainErrors', { accountId: gmail.accountId, groups, sendFailures: [] })
    await expect.poll(main.toastTexts).toEqual([expect.stringContaining(outlook.owner.address)])
  },
)

test('a reply stays open and is saved in another account when its account is removed while another one is shown', async () => {
  const { world, main, workspace, store, outlook, gmail, ...composing } = await openComposing()
  const { receive, compose, write, settle, untilQueueRests } = composing
  const { state } = workspace
  const drafts = () =>
    outlook.messages
      .filter(({ folderIds }) => folderIds.includes(outlook.folderId('drafts')))
      .map(({ written }) => written?.html)
  const origin = await receive('Plan')
  // The account in view differs from that of the reply, so its removal need not close the
  // composer.
  store.activeAccountId = outlook.accountId
  await settle()
  await compose('reply', { origin })
  write('Re: Plan', { body: '<p>One</p>' })
  await workspace.triggerSave()
  // The draft has to reach the first account before that is removed.
  await untilQueueRests()
  const { session } = state
  world.mail.disconnect(gmail.accountId)
  await world.service.refreshAccountsFromServer({ force: true })
  await waitFor('the mailbox to go', () => store.accounts.every(({ id }) => id !== gmail.accountId))
  // The first round creates the draft in the other account and the second has to update it. Two
  // drafts would fail the comparison with a single body.
  for (const body of ['<p>One, two</p>', '<p>One, two, three</p>']) {
    write('Re: Plan', { body })
    await workspace.triggerSave()
    await expect.poll(drafts).toEqual([body])
  }
  // The same session object shows that the composer was kept and not opened again.
  expect(state.session).toBe(session)
  expect(main.toastTexts()).toEqual([expect.stringContaining(outlook.owner.address)])
  await workspace.onComposerDiscard()
  await expect.poll(drafts).toEqual([])
  // That toast would be about a draft that no longer exists.
  expect(main.toastTexts()).not.toContainEqual(expect.stringContaining(outlook.owner.address))
})

test('a message whose account is missing from one list is saved in an account of the user, not in the shared one in view', async () => {
  const { world, main, workspace, store, outlook, gmail, ...composing } = await openComposing()
  const { receive, compose, write, settle, untilQueueRests } = composing
  const imap = world.mail.of('imap')
  // Looks for copies outside the original account, whose own row may still exist.
  const listDraftAccounts = () =>
    world.query(
      "SELECT account_id FROM emails WHERE subject = 'Re: Plan' AND account_id <> ?",
      gmail.accountId,
    )
  const refresh = () => world.service.refreshAccountsFromServer({ force: true })
  const origin = await receive('Plan')
  // This makes the account in view a shared one. The draft must pass it over and go to the
  // remaining account of the user.
  Object.assign(outlook, { sharedThrough: 'team@post.example' })
  await refresh()
  store.activeAccountId = outlook.accountId
  await settle()
  await compose('reply', { origin })
  write('Re: Plan', { body: '<p>One</p>' })
  await workspace.triggerSave()
  await untilQueueRests()

  world.mail.disconnect(gmail.accountId)
  await refresh()
  await waitFor('the mailbox to go', () => store.accounts.every(({ id }) => id !== gmail.accountId))
  write('Re: Plan', { body: '<p>One, two</p>' })
  await workspace.triggerSave()
  await expect.poll(listDraftAccounts).toEqual([imap.accountId])
  await expect.poll(main.toastTexts).toEqual([expect.stringContaining(imap.owner.address)])

  // Once the account is back the copy goes, the newest text returns to the original mailbox, and
  // the toast about the other account has no more reason to stay.
  world.mail.reconnect(gmail.accountId)
  await refresh()
  await expect.poll(listDraftAccounts).toEqual([])
  await untilQueueRests()
  expect(gmail.messages.map(({ written }) => written?.html)).toContain('<p>One, two</p>')
  expect(main.toastTexts()).toEqual([])
})

// The number is how often a pending draft is to be cleared: not when the account returns, once
// when the message is discarded.
test.each([
  ['its account is back', 0],
  ['the message was discarded', 1],
])(
  'no toast names a draft in another account whose first save ends when %s',
  async (event, clearedDrafts) => {
    const { world, main, workspace, store, gmail, outlook, compose, write, settle } = await openComposing()
    const refresh = () => world.service.refreshAccountsFromServer({ force: true })
    store.activeAccountId = outlook.accountId
    await settle()
    await compose('new', { accountId: gmail.accountId })
    write('Plan')
    await workspace.triggerSave()
    world.mail.disconnect(gmail.accountId)
    await refresh()
    await waitFor('the mailbox to go', () => store.accounts.every(({ id }) => id !== gmail.accountId))
    write('Plan', { body: '<p>One</p>' })
    // This save is the first one in the other account. Its answer is kept until the event has made
    // that draft pointless.
    const held = main.holdNext('upsertDraft')
    const saved = workspace.triggerSave()
    await held.answered
    if (event === 'its account is back') {
      world.mail.reconnect(gmail.accountId)
      await refresh()
      // The save before the removal, the held one and the one after the return.
      await expect.poll(() => main.callsOf('upsertDraft')).toHaveLength(3)
      await expect.poll(() => workspace.state.composerSaveStatus).toBe('saved')
    } else void workspace.onComposerDiscard()
    // The late answer now meets a message that has moved back or is gone, and must not announce
    // the other account.
    held.release()
    await saved
    expect(main.toastTexts()).not.toContainEqual(expect.stringContaining(outlook.owner.address))
    expect(main.callsOf('clearPendingDraft')).toHaveLength(clearedDrafts)
  },
)

test('a reply in a shared mailbox becomes a draft of the account behind it when the access ends', async () => {
  const { world, main, workspace, store, gmail, outlook, receive, compose, write } = await openComposing()
  const sharedOwnerEmail = outlook.owner.address
  // The shared mailbox is reached through the second account, which therefore has to receive the
  // draft when the access ends.
  Object.assign(gmail, { sharedThrough: sharedOwnerEmail })
  await world.service.refreshAccountsFromServer({ force: true })
  // The workspace must know the mailbox as shared before the reply is opened.
  await waitFor('the shared mailbox', () => store.accounts.some(({ isShared }) => isShared))
  await compose('reply', { origin: await receive('Plan') })
  write('Re: Plan')
  await workspace.triggerSave()
  await expect.poll(() => workspace.state.composerSaveStatus).toBe('saved')
  world.mail.disconnect(gmail.accountId)
  await world.service.refreshAccountsFromServer({ force: true })
  await expect
    .poll(() => outlook.messages.filter(({ folderIds }) => folderIds.includes(outlook.folderId('drafts'))))
    .toMatchObject([{ subject: 'Re: Plan' }])
  expect(main.toastTexts()).toEqual([expect.stringContaining(sharedOwnerEmail)])
})

test('a name without an address is stored with the first save of its message, also when no other save follows', async () => {
  const { workspace, compose, write } = await openComposing()
  await compose('new')
  const openNames = { to: ['Mira'], cc: [], bcc: [] }
  write('Plan', { openNames })
  await workspace.triggerSave()
  // The names are found by the id of the draft, which a new message gets with its first save. They
  // have to be stored when that save answers, as no later one comes here.
  expect(findOpenNames(workspace.state.composerEmailId ?? '')).toEqual(openNames)
})

test('changes during a save are saved once after it, also when they are reverted', async () => {
  const { main, workspace, held, saved, write, untilQueueRests, onServer } = await writeDuringSave('later')
  // While a save runs, a further request returns false at once. Both together lead to one save
  // afterwards.
  expect([await workspace.triggerSave(), await workspace.triggerSave()]).toEqual([false, false])
  // Back to the text of the first save, but the held one carries "two". Without another save the
  // server would keep "two".
  write('one')
  held.release()
  expect(await saved).toBe(true)
  // "one", "two" and again "one".
  await expect.poll(() => main.callsOf('upsertDraft').length).toBe(3)
  await untilQueueRests()
  expect(onServer('drafts')).toEqual(['one'])
  // Nothing has changed since, so the count stays at three.
  await workspace.triggerSave()
  expect(main.callsOf('upsertDraft')).toHaveLength(3)
})

/**
 * The toast appears some time after the composer has closed, so it is waited for.
 */
const findNotice = () =>
  waitFor('the notice', () =>
    useAppToast().toasts.value.find(({ text }) => text === 'Your draft could not be saved.'),
  )

test('a last save that fails can be repeated from its toast, and a quit is warned about it', async () => {
  const { main, workspace, compose, write, onServer } = await openComposing()
  // Every save fails until `stop` is called.
  const stop = main.intercept('upsertDraft', () => ({ success: false, error: { message: 'disk full' } }))
  await compose('new')
  write('one')
  expect([await workspace.triggerSave(), workspace.state.composerSaveStatus]).toEqual([false, 'failed'])
  expect(await main.wouldQuitLoseWords()).toBe(true)
  workspace.onComposerClose()
  const firstNotice = await findNotice()
  dismissToast(firstNotice.id)
  // The repeated save fails too. The words must still count as unsaved, and a new notice has to
  // offer another try.
  void firstNotice.action?.onClick()
  expect(await main.wouldQuitLoseWords()).toBe(true)
  const secondNotice = await findNotice()
  stop()
  // Now the save can succeed, and the same words no longer hold up a quit.
  await secondNotice.action?.onClick()
  await expect.poll(() => onServer('drafts')).toEqual(['one'])
  expect(await main.wouldQuitLoseWords()).toBe(false)
})

test('a draft that could not be saved is kept when its toast closes, and is saved once with the next draft', async () => {
  const { main, workspace, compose, write, onServer, untilQueueRests } = await openComposing()
  const stop = main.intercept('upsertDraft', () => ({ success: false, error: { message: 'disk full' } }))
  await compose('new')
  write('one')
  workspace.onComposerClose()
  // Closing the toast does not give up the draft; it goes on waiting for a save that works.
  dismissToast((await findNotice()).id)
  await compose('new')
  write('two')
  expect(await workspace.triggerSave()).toBe(false)
  stop()
  // The save of "two" takes the waiting "one" along.
  expect(await workspace.triggerSave()).toBe(true)
  await expect.poll(() => onServer('drafts').toSorted()).toEqual(['one', 'two'])
  // One more save shows that "one" is no longer waiting: sent again, it could appear as a second
  // draft.
  write('three')
  await workspace.triggerSave()
  await untilQueueRests()
  expect(onServer('drafts').toSorted()).toEqual(['one', 'three'])
})

test('a quit also saves a draft that could not be saved when its composer closed', async () => {
  const { main, workspace, compose, write, untilQueueRests, onServer } = await openComposing()
  const stop = main.intercept('upsertDraft', () => ({ success: false, error: { message: 'disk full' } }))
  await compose('new')
  write('one')
  workspace.onComposerClose()
  await expect.poll(main.toastTexts).toEqual(['Your draft could not be saved.'])
  expect(await main.wouldQuitLoseWords()).toBe(true)
  stop()
  // The application asks before it quits and again while it does, also when the disk is slow.
  const held = main.holdNext('upsertDraft')
  // Left running on purpose, so that the second question comes while the first is still saving.
  // Both have to share that save, or "one" would be stored twice.
  void main.wouldQuitLoseWords()
  await held.answered
  const losesWords = main.wouldQuitLoseWords()
  held.release()
  expect(await losesWords).toBe(false)
  await untilQueueRests()
  // The toast goes as well, since its draft has been saved after all.
  expect([onServer('drafts'), main.toastTexts()]).toEqual([['one'], []])
})

test('a quit that asks twice records an unfinished upload only once', async () => {
  const { main, workspace, compose, write, upload } = await openComposing()
  // Collects keys, so a second note under a key of its own would raise the size to two.
  const notes = new Set<string>()
  vi.stubGlobal('localStorage', {
    getItem: () => null,
    setItem: (key: string) => notes.add(key),
    removeItem: (key: string) => notes.delete(key),
  })
  await compose('new')
  write('one')
  await workspace.triggerSave()
  const finish = upload(await uploadPlan())
  void main.wouldQuitLoseWords()
  const losesWords = main.wouldQuitLoseWords()
  // Checked without waiting: the note has to be there while the upload still runs, in case the
  // quit goes ahead.
  expect(notes.size).toBe(1)
  finish()
  expect(await losesWords).toBe(false)
  // A finished upload needs no note any more.
  await expect.poll(() => notes.size).toBe(0)
})

test('the status follows the queue, also when the server is faster than the answer to the save', async () => {
  const { workspace, held, untilQueueRests, main, gmail, onServer } = await writeDuringSave('first')
  const { state } = workspace
  // The queue is done while the composer still waits for the answer to its first save. The status
  // must stay at saving until then, and must not miss the result that came early.
  await untilQueueRests()
  expect(state.composerSaveStatus).toBe('saving')
  held.release()
  await waitFor('the status', () => state.composerSaveStatus === 'saved')

  await workspace.triggerSave()
  await waitFor('the upload', () => onServer('drafts').includes('last'))
  await waitFor('the status', () => state.composerSaveStatus === 'saved')
  const { accountId } = gmail
  // News about another draft leaves the status of this one alone.
  main.push('onDraftSyncState', { accountId, emailId: 'another', state: 'failed' })
  expect(state.composerSaveStatus).toBe('saved')
  main.push('onDraftSyncState', { accountId, emailId: state.composerEmailId ?? '', state: 'failed' })
  expect(state.composerSaveStatus).toBe('failed')
})

test('an untouched message is never saved as a draft', async () => {
  const { main, workspace, compose, write, receive } = await openComposing()
  await compose('reply', { origin: await receive('Question') })
  // A reply starts with a subject and the sender as recipient. These values come from opening it
  // and do not count as words of the user, even in a slightly different form.
  write('RE: Question', { to: ['Ada <ada@post.example>'] })
  await workspace.triggerSave()
  workspace.onComposerClose()
  await compose('new', { prefillTo: ['ada@post.example'] })
  write('', { to: ['ada@post.example'] })
  // Leaving the composer by this way must not save the prefilled recipient either.
  workspace.stashComposer()
  expect(main.callsOf('upsertDraft')).toEqual([])
})

test('a reply in a group conversation is sent as a mail once a recipient is added, also after its draft was closed', async () => {
  const { workspace, store, compose, write, receive, gmail, untilQueueRests } = await openComposing()
  const origin = { ...(await receive('Question')), groupId: 'group' }
  await compose('reply', { origin })
  // Saves and closes the reply, opens its draft from the list and returns the group that the draft
  // still belongs to. Null means that it will go out as a mail.
  const reopen = async (subject: string, to: readonly string[]) => {
    write(subject, { to, body: '<p>Yes</p>' })
    await workspace.triggerSave()
    workspace.onComposerClose()
    await untilQueueRests()
    // The row can be found only in the folder of drafts, and only after the queue has brought the
    // draft there.
    workspace.navigateToView(gmail.accountId, gmail.folderId('drafts'))
    await workspace.selectEmail(
      await waitFor('the draft', () => store.emails.find(row => row.subject === subject)),
    )
    return workspace.state.composer?.originMail?.groupId ?? null
  }
  const [sender, added] = ['Ada <ada@post.example>', 'eve@post.example']
  expect(await reopen('Post', [sender])).toBe('group')
  await compose('reply', { origin })
  // One recipient besides the sender is enough to leave the group, and the draft has to remember
  // that.
  expect(await reopen('Mail', [sender, added])).toBeNull()
})

const uploadPlan = async (): Promise<ComposeAttachmentRef> => {
  const file = { filename: 'plan.txt', mimeType: 'text/plain' }
  const fileBytes = new TextEncoder().encode('plan')
  // A real upload, so that the reference in the draft belongs to bytes that exist. The size of 4
  // is the length of "plan".
  const result = await callMain(main => main.mail?.uploadAttachment({ ...file, fileBytes }))
  if (!result.success) throw new Error(result.error.message)
  return { ...file, ...result.data, clientId: 'plan', size: 4, status: 'uploaded' }
}

test('a file that is uploading when the composer closes is added to the draft, also when that is open again', async () => {
  const { main, workspace, store, compose, write, upload, mount, untilQueueRests, onServer } =
    await openComposing()
  const plan = await uploadPlan()
  const lastSave = () => main.callsOf('upsertDraft').at(-1)
  await compose('new')
  write('one')
  const finishFirst = upload(plan)
  // Closing does not wait for the file: the text is saved at once without it, and a second save
  // adds it to the same draft.
  workspace.onComposerClose()
  await expect.poll(() => onServer('drafts')).toEqual(['one'])
  expect(lastSave()).toMatchObject({ subject: 'one' })
  finishFirst()
  await expect.poll(lastSave).toMatchObject({ subject: 'one', attachments: [plan] })
  await untilQueueRests()
  expect(onServer('drafts')).toEqual(['one'])

  await compose('new')
  write('two')
  // This draft is saved before the upload starts, because its id is needed to find its row again.
  await workspace.triggerSave()
  await untilQueueRests()
  const finishSecond = upload(plan)
  const id = workspace.state.composerEmailId
  workspace.onComposerClose()
  store.activeFolderKey = 'drafts'
  const row = await waitFor('the row', () => store.emails.find(email => email.id === id))
  await workspace.selectEmail(row)
  await waitFor('the draft', () => workspace.state.composer)
  mount()
  const notes = { ...(await uploadPlan()), clientId: 'notes' }
  write('two', { attachments: [notes] })
  workspace.onBaselineReady()
  // The reopened composer shows the file of its predecessor as still uploading, beside the one
  // that was added since.
  expect(workspace.composerRef?.snapshot().attachments).toMatchObject([notes, { status: 'uploading' }])
  // Written after the reopening, so the late file has to join this text and not the one from the
  // time of closing.
  write('newer')
  finishSecond()
  await expect.poll(lastSave).toMatchObject({ subject: 'newer', attachments: [notes, plan] })
  await untilQueueRests()
  expect(onServer('drafts').toSorted()).toEqual(['newer', 'one'])
})

test('a file that comes too late does not bring a deleted draft back', async () => {
  const { main, workspace, store, compose, write, upload, untilQueueRests, onServer } = await openComposing()
  await compose('new')
  write('one')
  await workspace.triggerSave()
  await untilQueueRests()
  const finish = upload(await uploadPlan())
  const id = workspace.state.composerEmailId
  workspace.onComposerClose()
  store.activeFolderKey = 'drafts'
  const row = await waitFor('the row', () => store.emails.find(email => email.id === id))
  store.markSelectedById(row.id, row.threadId)
  // The draft is deleted while its file is still uploading.
  await store.removeSelected()
  finish()
  // Without this wait the checks below could pass before the late file has been dealt with.
  await waitFor('the check', () => main.callsOf('isEmailInOwnDrafts').length > 0)
  await untilQueueRests()
  expect(onServer('drafts')).toEqual([])
  // The one save is that from before the closing.
  expect(main.callsOf('upsertDraft')).toHaveLength(1)
})
