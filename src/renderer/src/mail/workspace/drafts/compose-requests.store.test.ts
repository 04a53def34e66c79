/*
 * Checks how requests for a composer that start outside an open composer, such as a detached
 * window, a mailto link, an intent or the menu of a row, end up in `workspace.state.composer`.
 * Messages are delivered to a test account, settled and synced before the store lists them. Where
 * timing matters, `main.holdNext` keeps back the answer to a read, so that a test can sign out or
 * select something else before it calls `release`. The outcome is read from the composer state,
 * the toasts and the flag that suspends shortcuts.
 */
import { expect, onTestFinished, test } from 'vitest'
import { watch } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { areShortcutsSuspended } from '#renderer/core/keymap/suspension.ts'
import { GROUP_FOLDER_PREFIX, isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { openComposing } from '#tests/support/store/open-composing.ts'
import { FAILURE } from '#tests/support/store/open-reading-store.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import { waitFor } from '#tests/support/wait-for.ts'

test('a reply from the window of a group message goes to the group', async () => {
  const { workspace, outlook, sync, settle } = await openWorkspace()
  const folderId = outlook.folders.find(({ id }) => isGroupFolderId(id))?.id ?? ''
  const { accountId } = outlook
  const { id: emailId } = outlook.deliver({ subject: 'Plan', folderIds: [folderId] })
  await settle()
  await sync(outlook, folderId)
  await workspace.replyFromDetachedWindow({ mode: 'reply', emailId, accountId, folderId })
  // The group is known only from the folder id that goes along with the request: `groupId` is that
  // id without its prefix. A string as `htmlBody` shows that the message was read before the
  // composer took it.
  await expect
    .poll(() => workspace.state.composer?.originMail)
    .toMatchObject({
      id: emailId,
      groupId: folderId.slice(GROUP_FOLDER_PREFIX.length),
      htmlBody: expect.any(String),
    })
})

test('a reply from the window of a message that can no longer be read shows an error', async () => {
  const { workspace, main, row } = await openWithRow()
  // The account exists and only the message does not, so the read itself fails. The call must
  // still resolve: a rejection would end the test before the toast is checked.
  await workspace.replyFromDetachedWindow({ mode: 'reply', emailId: 'gone', accountId: row.accountId })
  expect(main.toastTexts()).toEqual([i18n.global.t('mail.detail.loadFailed')])
})

test('a sign-out during the read of a message to reply to leaves nothing to the next user', async () => {
  const { workspace, store, main, row } = await openWithRow()
  const replies: unknown[] = []
  const noteReply = () => void replies.push(store.pendingReply)
  // With `flush: 'sync'` the watcher notes every single change. The default flush would miss a
  // reply that is set and cleared again within one tick.
  onTestFinished(watch(() => store.pendingReply, noteReply, { flush: 'sync' }))
  // The first round holds a read that finds its message, the second one that fails. So neither a
  // late reply nor a late error may come through after the sign-out.
  for (const emailId of [row.id, 'gone']) {
    const held = main.holdNext('openEmail')
    const answered = workspace.replyFromDetachedWindow({ mode: 'reply', emailId, accountId: row.accountId })
    await held.answered
    main.signOut()
    held.release()
    await answered
  }
  expect([replies, main.toastTexts()]).toEqual([[], []])
})

test('a failure of a window that was closed meanwhile is reported in the main window', async () => {
  const { main } = await openWorkspace()
  main.push('onLateFailure', { logKey: 'mail.invite.responseFailed', subject: 'Review' })
  expect(main.toastTexts()).toEqual([i18n.global.t('mail.invite.responseFailed')])
})

test('the text of a mailto link is inserted as plain text', async () => {
  const { workspace } = await openWorkspace()
  workspace.requestComposeTo('ada@x.example', {
    alsoTo: ['ben@x.example'],
    cc: ['cy@x.example'],
    subject: 'Leave',
    body: '<b>\n4711',
    accountId: 'imap-a',
  })
  // The two recipient sources are joined in order. In the body, `<b>` is escaped and the line
  // break becomes `<br>`; escaping after that step would turn the `<br>` into visible text as
  // well.
  await expect
    .poll(() => workspace.state.composer)
    .toMatchObject({
      prefillTo: ['ada@x.example', 'ben@x.example'],
      prefillCc: ['cy@x.example'],
      accountId: 'imap-a',
      prefillSubject: 'Leave',
      prefillBody: '&lt;b&gt;<br>4711',
    })
})

test('each person in a mailto link becomes a separate recipient', async () => {
  const { workspace } = await openWorkspace()
  // The comma at the end must not add an empty recipient.
  workspace.requestComposeTo('ada@x.example,ben@x.example,', { alsoTo: ['cy@x.example'] })
  await expect
    .poll(() => workspace.state.composer?.prefillTo)
    .toEqual(['ada@x.example', 'ben@x.example', 'cy@x.example'])
  // The comma inside the quotes is part of the display name, so this stays one recipient.
  workspace.requestComposeTo('"Lovelace, Ada" <ada@x.example>')
  await expect.poll(() => workspace.state.composer?.prefillTo).toEqual(['"Lovelace, Ada" <ada@x.example>'])
})

test('mail to the people of an event is sent from the account of the event', async () => {
  const { workspace, intents, outlook } = await openWorkspace()
  const { accountId } = outlook
  for (const payload of [
    { kind: 'mail.composeEventReply', to: ['ada@x.example'], subject: 'Re: Visit', body: '' },
    { kind: 'mail.composeTo', address: 'ben@x.example' },
  ]) {
    intents.post({ kind: payload.kind, target: 'mail', payload: { ...payload, accountId } })
    // The first payload has no `address`, so the fallback names its recipient; the second is
    // expected with ben. Polling also covers the second round, where the composer of the first may
    // still be shown.
    await expect
      .poll(() => workspace.state.composer)
      .toMatchObject({ accountId, prefillTo: [payload.address ?? 'ada@x.example'] })
  }
})

test('a reply waits for the text that it quotes, unless the user opens something else meanwhile', async () => {
  const { workspace, store, main, gmail, sync, settle } = await openWorkspace()
  const previous = gmail.deliver({ subject: 'Plan' })
  const { id: latestId } = gmail.deliver({ subject: 'Plan', previous })
  await settle()
  await sync(gmail, gmail.folderId('inbox'))
  const latest = store.emails.find(({ id }) => id === latestId)
  if (!latest) throw new Error('The message is not listed')
  await workspace.selectEmail(latest)
  const first = await waitFor('the conversation', () => store.thread?.find(({ id }) => id === previous.id))

  // Starts a read of the older message and asks for a forward while only its header data is in
  // `store.detail`. The selection is not awaited, as it is held until the caller releases it.
  // `answered` is returned inside an object because an async function would wait for a bare
  // promise.
  const answerWhileReading = async () => {
    const held = main.holdNext('openEmail')
    void workspace.selectEmail(first)
    await held.answered
    expect(store.detail).toMatchObject({ id: first.id })
    expect(store.detail?.htmlBody || store.detail?.textBody).toBeFalsy()
    return { held, answered: workspace.openComposer('forward', { origin: store.detail }) }
  }
  const left = await answerWhileReading()
  await workspace.selectEmail(latest)
  // This settles while the read is still held, so it was the other selection that ended the wait,
  // not the arrival of the text.
  await left.answered
  expect([workspace.state.composer, areShortcutsSuspended.value]).toEqual([null, false])
  left.held.release()

  const { held, answered } = await answerWhileReading()
  // Nothing else was opened this time: the forward is still waiting, and shortcuts stay suspended
  // until its composer is there.
  expect([workspace.state.composer, areShortcutsSuspended.value]).toEqual([null, true])
  held.release()
  await answered
  expect(workspace.state.composer?.originMail).toMatchObject({
    id: first.id,
    htmlBody: expect.stringContaining('<'),
  })
  expect(areShortcutsSuspended.value).toBe(false)
})

test('a reply from the menu of a row does not cover what the user opens meanwhile', async () => {
  const { workspace, store, main, gmail, sync, settle } = await openWorkspace()
  for (const subject of ['Plan', 'Lunch']) gmail.deliver({ subject })
  await settle()
  await sync(gmail, gmail.folderId('inbox'))
  const [row, other] = store.emails
  if (!row || !other) throw new Error('The messages are not listed')
  const held = main.holdNext('openEmail')
  const answered = workspace.onRowContextCompose('reply', row)
  await held.answered
  expect(areShortcutsSuspended.value).toBe(true)
  // Not awaited, so that the next line can see the suspension end while the read for the reply is
  // still held.
  const opened = workspace.selectEmail(other)
  await expect.poll(() => areShortcutsSuspended.value).toBe(false)
  held.release()
  // Both must have ended before the check, or a reply that opens its composer late would go
  // unnoticed.
  await Promise.all([answered, opened])
  expect([workspace.state.composer, store.detail?.id]).toEqual([null, other.id])
})

/**
 * Opens a workspace with one listed message. Tests further up can use this constant because their
 * callbacks run only after the whole module has been evaluated.
 */
const openWithRow = async () => {
  const opened = await openWorkspace()
  const { store, gmail, sync, settle } = opened
  gmail.deliver({ subject: 'Plan' })
  await settle()
  await sync(gmail, gmail.folderId('inbox'))
  const [row] = store.emails
  if (!row) throw new Error('The message is not listed')
  return { ...opened, row }
}

test('a reply from the menu of a row is expected without a gap until its composer is open', async () => {
  const { workspace, main, row } = await openWithRow()
  const { state } = workspace
  // Each change of this value would drop the text that was typed for the reply.
  const changes: boolean[] = []
  // Joins the waiting time and the open composer into one value. If `isAnswerDue` were cleared
  // before the composer is set, the sync watcher would record `[true, false, true]` instead of
  // `[true]`.
  const isDue = () => state.isAnswerDue || state.composer !== null
  onTestFinished(watch(isDue, due => void changes.push(due), { flush: 'sync' }))
  const held = main.holdNext('openEmail')
  const answered = workspace.onRowContextCompose('reply', row)
  await held.answered
  expect([changes, state.composer]).toEqual([[true], null])
  held.release()
  await answered
  expect([changes, state.isAnswerDue, state.composer?.mode]).toEqual([[true], false, 'reply'])
})

test('a message whose text cannot be read is not forwarded without it from the menu of its row', async () => {
  const { workspace, store, main, row } = await openWithRow()
  // Both ways to read a message fail, so the text cannot come from the other one.
  for (const name of ['openEmail', 'readEmail'] as const) main.intercept(name, () => FAILURE)
  await workspace.onRowContextCompose('forward', row)
  expect([workspace.state.composer, store.detailError]).toEqual([
    null,
    i18n.global.t('mail.detail.loadFailed'),
  ])
})

// The last column is the expected `hasAttachments`. After a failed read it stays true, so the
// composer can tell that files are missing; a successful read that lists no files sets it to
// false.
test.each([
  ['fails', FAILURE, true],
  ['names none', { success: true, data: { attachments: [] } }, false],
] as const)(
  'the composer of a forward knows whether files are missing when the read for them %s',
  async (_, answer, hasAttachments) => {
    const { workspace, receive, main } = await openComposing()
    // The message claims to have attachments but lists none, which is the contradiction that the
    // read has to settle.
    const origin = { ...(await receive('Plan')), hasAttachments: true, attachments: [] }
    main.intercept('readEmail', () => answer)
    await workspace.openComposer('forward', { origin })
    expect(workspace.state.composer?.originMail).toMatchObject({ id: origin.id, hasAttachments })
  },
)
