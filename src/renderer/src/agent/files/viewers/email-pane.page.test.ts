/*
 * Mounts the agent's file dialog in a browser page with an e-mail in it and checks what becomes of
 * an answer: one draft, one sent message, nothing, or a warning. `openDialog` puts a fake bridge
 * behind the dialog, which records calls in arrays and takes its replies from `answers`. Many
 * tests hold such a reply back with a promise, act in the dialog meanwhile, and then resolve it
 * and look at the arrays and toasts. That order matters, because the cases are about what happens
 * while a save, a send or an upload is still running.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { announceCancelledSend } from '#renderer/mail/draft-coordination.ts'
import { findOpenNames } from '#renderer/mail/open-names.ts'
import { useSearchStore } from '#renderer/mail/search/search-store.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import type { SendCheckResult } from '#shared/send-check/result.ts'
import type { Account } from '#shared/types/account.ts'
import type { ComposeEmailData, SavedDraft } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { Signature } from '#shared/types/signature.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useAgentFileModalStore } from '../../agent-file-modal-store.ts'
import FileModal from '../file-modal.vue'

const GMAIL = exampleAccount('gmail', [])

const emailOf = (id: string): EmailRow =>
  exampleEmail(id, '2026-03-12T10:24:00Z', {
    accountId: GMAIL.id,
    folders: ['INBOX'],
    to: [GMAIL.email],
    messageId: `<${id}@mail.test>`,
    htmlBody: '<p>The panel has agreed.</p>',
  })

/**
 * The id has to equal the `defaultSignatureId` that `openDialog` reports, or the signature would
 * not be the default one.
 */
const signatureOf = (content: string): Signature => ({
  id: 'own',
  name: 'Own',
  content,
  isDefault: true,
  source: null,
  appliedAccounts: [],
  isDefaultFor: [],
  createdAt: '',
  updatedAt: '',
})

/** Opens the dialog in which a docked agent shows an e-mail. A test can replace the answers of `reads` and `saves`. */
const openDialog = async (signature?: string, connected: Account = GMAIL) => {
  // These arrays are handed to the test itself, so it must empty them in place (`length = 0` or
  // `splice`). A new array would no longer receive the calls.
  const saves: ComposeEmailData[] = []
  const sent: ComposeEmailData[] = []
  const reads: string[] = []
  // Looked up anew at each call, so a test can set, replace or delete an entry while the dialog is
  // open. Without an entry, reads, saves and sends succeed, while the send check reports an error.
  const answers: {
    read?: (id: string) => IpcResult<EmailRow> | Promise<IpcResult<EmailRow>>
    save?: () => Promise<unknown>
    send?: () => Promise<unknown>
    review?: () => Promise<IpcResult<SendCheckResult>>
  } = {}
  const takenBack: string[] = []
  const deleted: string[] = []
  // One promise for all uploads of a test. It stays pending until the test resolves it.
  const upload = Promise.withResolvers<IpcResult<{ storageUrl: string; pageUrl: null }>>()
  const { push, wouldQuitLoseWords } = openPageBridge({
    sendCheck: { review: () => answers.review?.() ?? { success: false, error: { message: 'Off' } } },
    mail: {
      listAccounts: () => ({ success: true, data: [connected] }),
      listSignatures: () => ({
        success: true,
        data: {
          signatures: signature ? [signatureOf(signature)] : [],
          defaultSignatureId: 'own',
          defaultSignaturePerAccount: {},
        },
      }),
      locateEmail: () => ({ success: true, data: null }),
      // Records the account together with the id, so a test can see which account was used when
      // the envelope named none.
      readEmail({ emailId, accountId }) {
        reads.push(`${accountId} ${emailId}`)
        return answers.read?.(emailId) ?? { success: true, data: emailOf(emailId) }
      },
      // The draft is recorded before the wait, so a length of 1 means that a save has begun, not
      // that it has finished. The id is `draft` for each save, and a rejection from `answers.save`
      // reaches the caller as a failed save.
      async upsertDraft(draft): Promise<IpcResult<SavedDraft>> {
        saves.push(draft)
        await answers.save?.()
        return { success: true, data: { emailId: 'draft', draftId: null } }
      },
      deleteDraft({ emailId }) {
        deleted.push(emailId)
        return { success: true, data: true }
      },
      // Recorded before the wait, like the saves. The message counts as queued and can be taken
      // back for a minute, far longer than a test needs, under the id `op`, which
      // `opsDiscardHeldSend` should then receive.
      async send(message) {
        sent.push(message)
        await answers.send?.()
        const held = { opId: 'op', undoUntil: Date.now() + 60_000 }
        return { success: true, data: { messageId: '', platform: 'gmail', queued: true, ...held } }
      },
      opsDiscardHeldSend(opId) {
        takenBack.push(opId)
        return { success: true, data: true }
      },
      uploadAttachment: () => upload.promise,
      searchContacts: () => ({ success: true, data: [] }),
      searchContactsRemote: () => ({ success: true, data: [] }),
    },
  })
  showComponent(FileModal)
  const modal = useAgentFileModalStore()
  // The default account applies only if the argument is left out. An empty string goes into the
  // envelope as it is, which one test uses for an e-mail without an account.
  const open = (id: string, account = GMAIL.id): void => {
    const envelope = { platform: 'gmail', account_id: account, account_email: GMAIL.email }
    const subject = `About ${id}`
    modal.open({
      name: subject,
      kind: 'email',
      _emailEnvelope: { ...envelope, message_id: id, thread_id: '', subject },
    })
  }
  return { modal, open, saves, sent, takenBack, deleted, reads, answers, upload, push, wouldQuitLoseWords }
}

/**
 * Locators search the page again at each use, so these can be shared by the tests although each of
 * them mounts its own dialog.
 */
const dialog = page.getByRole('dialog')
/**
 * Without `exact`, "Save draft" would also match "Save draft and close".
 */
const button = (name: string) => dialog.getByRole('button', { name, exact: true })
const editor = dialog.getByRole('textbox', { name: 'Message', exact: true })

/**
 * Keys go to whatever has the focus, so typing must wait until the editor has it. An empty text
 * opens the composer and leaves it untouched.
 */
const answer = async (text: string) => {
  await button('Reply').click()
  await expect.element(editor).toHaveFocus()
  if (text) await userEvent.keyboard(text)
}

test('an answer becomes exactly one draft, whatever closes it', async () => {
  const { modal, open, saves, answers } = await openDialog()
  // Functions, so that each way out runs only in its turn. Some return a promise and others
  // nothing, and the loop can await both.
  const waysOut: Readonly<Record<string, () => unknown>> = {
    'another e-mail': () => open('m2'),
    Escape: () => userEvent.keyboard('{Escape}'),
    'the end of the dialog': () => button('Close').click(),
    'its own button': () => button('Save draft and close').click(),
  }
  for (const [way, leave] of Object.entries(waysOut))
    for (const text of ['', 'Yes']) {
      // The answer of the previous round is still recorded here and would be counted again.
      saves.length = 0
      open('m1')
      await answer(text)
      await leave()
      await expect.element(editor, { message: way }).not.toBeInTheDocument()
      // An untouched answer gives nothing to wait for. That it saved nothing is checked below,
      // after the dialog has gone.
      if (text) await expect.poll(() => saves.length, { message: way }).toBe(1)
      // After "another e-mail" the dialog is still open with `m2`. Closing it in each round also
      // shows whether a second draft would follow the first.
      modal.close()
      await expect.element(dialog).not.toBeInTheDocument()
      expect(
        saves.map(({ body, subject }) => [body.includes('Yes'), subject]),
        way,
      ).toEqual(text ? [[true, 'RE: About m1']] : [])
    }
  // The array still holds the draft of the last round, "its own button" with the text "Yes".
  // `toMatchObject` also compares the length of an array, so this is again a check for exactly
  // one.
  expect(saves).toMatchObject([
    { replyToMessageId: 'm1', inReplyTo: '<m1@mail.test>', isReplyAll: false, to: ['Ben <ben@mail.test>'] },
  ])

  // The last changes are made while the first save is running.
  saves.length = 0
  // Keeps the first save running until the dialog has closed, so that the words typed meanwhile
  // cannot be part of it.
  const held = Promise.withResolvers<void>()
  answers.save = () => held.promise
  open('m1')
  await answer('One')
  await button('Save draft').click()
  // The changed name of the button proves that the save has begun before more is typed.
  await expect.element(button('Saving the draft…')).toBeDisabled()
  await editor.click()
  await userEvent.keyboard(' two')
  modal.close()
  await expect.element(dialog).not.toBeInTheDocument()
  // The second save has to wait for the first, which alone can tell the id of the draft. Once
  // `held` resolves, the second one carries `emailId: 'draft'` and so updates that draft instead
  // of creating another.
  expect(saves).toHaveLength(1)
  held.resolve()
  await expect.poll(() => saves.length).toBe(2)
  expect(saves[1]).toMatchObject({ emailId: 'draft', body: expect.stringContaining(' two') })
})

test('an answer that begins inside the signature is kept', async () => {
  const { open, saves } = await openDialog('Kind regards')
  for (const text of ['', 'Sunday works. ']) {
    open('m1')
    await answer('')
    await expect.element(editor.getByText('Kind regards')).toBeVisible()
    // The caret starts above the signature. Two steps down put it into the signature, so the typed
    // words have no line of their own before it.
    if (text) await userEvent.keyboard(`{ArrowDown}{ArrowDown}${text}`)
    await dialog.getByRole('button', { name: 'Save draft and close' }).click()
    await expect.element(editor).not.toBeInTheDocument()
    // The array is not emptied between the rounds. The first round must leave it empty, so the
    // second finds exactly one draft.
    expect(saves.map(({ body }) => body.includes('Sunday works.'))).toEqual(text ? [true] : [])
  }
})

test('an answer to a group whose text was deleted again does not become a draft', async () => {
  const group = { id: 'group', displayName: 'Team', email: 'team@mail.test', unreadCount: 0 }
  const alias = 'studio@mail.test'
  const outlook = exampleAccount('outlook', [])
  const sendAs = [outlook.email, alias].map(address => ({
    address,
    displayName: 'Ada',
    source: 'alias' as const,
    verified: true,
  }))
  // With a group and a preferred alias, the composer has more to fill in by itself. None of that
  // may count as a change by the user.
  const account = { ...outlook, groups: [group], sendAs, preferredFromAddress: alias }
  const { open, saves, answers } = await openDialog(undefined, account)
  // Spread over the usual e-mail, so that only its account, group and thread differ.
  const post = { ...emailOf('m1'), accountId: account.id, groupId: group.id, threadId: 'thread' }
  answers.read = () => ({ success: true, data: post })
  open('m1', account.id)
  await answer('Yes')
  await expect.element(dialog.getByText(group.email)).toBeVisible()
  // Presses Backspace three times, once for each letter of "Yes", and then releases it. The text
  // is then as empty as before, but the composer has been edited.
  await userEvent.keyboard('{Backspace>3/}')
  await button('Save draft and close').click()
  await expect.element(editor).not.toBeInTheDocument()
  expect(saves).toEqual([])
})

/**
 * Saves an answer whose recipient is only a name. Waiting for `findOpenNames` also makes sure that
 * the draft has its id, because the names are looked up by it.
 */
const saveAnswerToMira = async () => {
  const opened = await openDialog()
  useAccountsStore().userId = 'user'
  opened.open('m1')
  await answer('Yes')
  const to = dialog.getByRole('combobox', { name: 'To', exact: true })
  await to.fill('Mira')
  await button('Save draft').click()
  await expect.poll(() => findOpenNames('draft')?.to).toEqual(['Mira'])
  return { ...opened, to }
}

test('names without addresses in an answer are known in Drafts, even while the answer is still open', async () => {
  const { to, answers } = await saveAnswerToMira()
  await to.fill('Ode')
  // The server is still processing the earlier save.
  const held = Promise.withResolvers<void>()
  // From here on a save does not finish, so the poll below can succeed only if the new name is
  // noted before the server has replied.
  answers.save = () => held.promise
  await button('Save draft and close').click()
  await expect.poll(() => findOpenNames('draft')?.to).toEqual(['Ode'])
  held.resolve()
  await expect.element(editor).not.toBeInTheDocument()
})

test('names without addresses are not asked for again after the answer was sent', async () => {
  const { sent, to } = await saveAnswerToMira()
  await to.fill('mira@mail.test')
  await button('Send').click()
  await expect.element(editor).not.toBeInTheDocument()
  // The first number shows that the message did go out. Without it, missing names could also mean
  // that nothing happened at all.
  expect([sent.length, findOpenNames('draft')]).toEqual([1, undefined])
})

/** The draft is saved until `held` resolves, and the answer waits for that. */
const sendWhileSaving = async () => {
  const opened = await openDialog()
  const held = Promise.withResolvers<void>()
  opened.answers.save = () => held.promise
  opened.open('m1')
  await answer('Yes')
  await button('Save draft').click()
  // The save must be running before the click on "Send", or there would be nothing for the message
  // to wait for. The caller gets the dialog with the save begun and `held` still open.
  await expect.poll(() => opened.saves.length).toBe(1)
  await button('Send').click()
  return { ...opened, held }
}

test('a sent answer replaces its draft, even while that is being saved', async () => {
  const { saves, sent, held } = await sendWhileSaving()
  held.resolve()
  await expect.element(editor).not.toBeInTheDocument()
  // Both ids are the one that the save returned, so the message cannot have left before `held`
  // resolved.
  expect(sent).toMatchObject([{ emailId: 'draft', originalMessageId: 'draft', replyToMessageId: 'm1' }])
  expect(saves).toHaveLength(1)
})

test('a discarded answer does not become a draft', async () => {
  const { modal, open, saves } = await openDialog()
  open('m1')
  await answer('Yes')
  await button('Discard').click()
  // Searched in the whole page, because the question is not looked for inside the dialog of the
  // e-mail.
  const question = page.getByRole('alertdialog')
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(editor).toHaveFocus()
  // Cancelling has to give back both the focus and the text, so that the user can simply go on
  // typing.
  expect(editor.element().textContent).toContain('Yes')
  await button('Discard').click()
  await question.getByRole('button', { name: 'Discard' }).click()
  // The composer has gone but the dialog is still open. Closing it now is the moment at which a
  // forgotten text would still become a draft.
  await expect.element(button('Reply')).toBeVisible()
  modal.close()
  await expect.element(dialog).not.toBeInTheDocument()
  expect(saves).toEqual([])
})

test('discarding an answer also removes its saved draft, even while that is being saved', async () => {
  const { open, saves, answers, deleted } = await openDialog()
  // First the draft is already saved when it is discarded, then its save is still running.
  for (const isSaving of [false, true]) {
    const held = Promise.withResolvers<void>()
    answers.save = () => (isSaving ? held.promise : Promise.resolve())
    open('m1')
    await answer('Yes')
    await button('Save draft').click()
    await expect.poll(() => saves.length).toBe(1)
    // Without this wait, the first round could also discard during the save, and the two rounds
    // would test the same case.
    if (!isSaving) await expect.element(button('Save draft')).toHaveAttribute('aria-disabled', 'false')
    await button('Discard').click()
    await page.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click()
    await expect.element(editor).not.toBeInTheDocument()
    // Matters only in the second round. In the first, the save did not wait for this promise.
    held.resolve()
    // Polled, because during a running save the id to delete is known only after that save has
    // replied.
    await expect.poll(() => deleted).toEqual(['draft'])
    // `splice(0)` returns the recorded saves and empties the array in one step, so the next round
    // starts from zero.
    expect(saves.splice(0)).toHaveLength(1)
    deleted.length = 0
  }
})

test('sending an answer can be undone while it is held back', async () => {
  const { open, takenBack } = await openDialog()
  open('m1')
  await answer('Yes')
  await button('Send').click()
  await expect.element(editor).not.toBeInTheDocument()
  const [toast] = useAppToast().toasts.value
  expect(toast).toMatchObject({ text: 'Sending…', subtext: isolate('RE: About m1') })
  // Undoing goes through the bridge, so it is awaited before the recorded id is compared.
  await toast?.action?.onClick()
  expect(takenBack).toEqual(['op'])
  expect(useAppToast().toasts.value[0]?.text).toMatch(/^Not sent/)
})

test('sending an answer can be undone even if it closes before the queue has it', async () => {
  const { modal, open, sent, answers } = await openDialog()
  const held = Promise.withResolvers<void>()
  answers.send = () => held.promise
  open('m1')
  await answer('Yes')
  await button('Send').click()
  // The bridge has the message, but its reply with the id for undoing is still held back. The
  // dialog closes in exactly this gap.
  await expect.poll(() => sent.length).toBe(1)
  modal.close()
  await expect.element(dialog).not.toBeInTheDocument()
  held.resolve()
  // The composer no longer exists when the reply arrives, so the offer to undo must not depend on
  // it.
  await expect.poll(() => useAppToast().toasts.value).toMatchObject([{ text: 'Sending…' }])
})

test('a user who closes an answer that still waits for its draft is told that it was not sent', async () => {
  const { modal, sent, held } = await sendWhileSaving()
  // Closing the dialog drops the waiting message, although its draft is still being saved. The
  // user must learn of that, and `sent` stays empty even after the save has finished.
  modal.close()
  await expect.element(dialog).not.toBeInTheDocument()
  held.resolve()
  await expect
    .poll(() => useAppToast().toasts.value.map(({ text }) => text))
    .toContain('“RE: About m1” was not sent')
  expect(sent).toEqual([])
})

test('sending an answer can be undone even if it was closed while it waited for its draft', async () => {
  const { saves, sent, held } = await sendWhileSaving()
  // Unlike `modal.close()` in the test before, this button lets the waiting message go out. The
  // draft is saved once and the message sent once.
  await button('Save draft and close').click()
  held.resolve()
  await expect.element(editor).not.toBeInTheDocument()
  await expect.poll(() => useAppToast().toasts.value.map(({ text }) => text)).toContain('Sending…')
  expect([saves.length, sent.length]).toEqual([1, 1])
})

test('after an answer was cancelled in the sidebar, undoing it is no longer offered', async () => {
  const { open } = await openDialog()
  open('m1')
  await answer('Yes')
  await button('Send').click()
  await expect.poll(() => useAppToast().toasts.value).toMatchObject([{ text: 'Sending…' }])
  // An unrelated id must leave the toast alone. Only `op`, the id from the fake `send`, may remove
  // it.
  announceCancelledSend('another')
  expect(useAppToast().toasts.value).toHaveLength(1)
  announceCancelledSend('op')
  expect(useAppToast().toasts.value).toEqual([])
})

test('a draft that cannot be saved keeps its composer open, and quitting asks first', async () => {
  const { open, answers, saves, wouldQuitLoseWords } = await openDialog()
  answers.save = () => Promise.reject(new Error('disk full'))
  open('m1')
  await answer('Yes')
  await userEvent.keyboard('{Escape}')
  // Shows that a save was really tried. A composer that is still open could otherwise just mean
  // that Escape did nothing.
  await expect.poll(() => saves.length).toBe(1)
  await expect.element(editor).toBeVisible()
  expect(await wouldQuitLoseWords()).toBe(true)
  // Without the entry, the fake bridge saves successfully again, so the second Escape can close
  // the composer. The focus must then land on the message and not get lost.
  delete answers.save
  await userEvent.keyboard('{Escape}')
  await expect.element(editor).not.toBeInTheDocument()
  await expect.element(dialog.getByRole('region', { name: 'Open message' })).toHaveFocus()
})

test('the error of an unsaved answer stays while the same message is forwarded', async () => {
  const { modal, open, answers, saves } = await openDialog()
  // A function, because the toasts have to be read again at each poll.
  const told = () => useAppToast().toasts.value.map(({ text }) => text)
  answers.save = () => Promise.reject(new Error('disk full'))
  open('m1')
  await answer('Yes')
  modal.close()
  await expect.poll(told).toEqual(['The draft could not be saved'])
  delete answers.save
  open('m1')
  await button('Forward').click()
  await expect.element(editor).toBeVisible()
  await button('Save draft').click()
  // The first save is the failed one of the answer, the second that of the forwarded message. The
  // success of one must not remove the error of the other, since the words of the answer are still
  // not saved.
  await expect.poll(() => saves.length).toBe(2)
  await expect.poll(told).toContain('Draft saved')
  expect(told()).toContain('The draft could not be saved')
})

test('quitting asks first if there are changes since the beginning of a save that hangs', async () => {
  const { open, answers, saves, wouldQuitLoseWords } = await openDialog()
  const held = Promise.withResolvers<void>()
  answers.save = () => held.promise
  open('m1')
  await answer('One')
  await button('Save draft').click()
  await expect.poll(() => saves.length).toBe(1)
  await editor.click()
  await userEvent.keyboard(' two')
  // The running save contains only "One". The words typed after it began are in no draft yet, so
  // quitting would lose them.
  expect(await wouldQuitLoseWords()).toBe(true)
  held.resolve()
})

test('a file that is still uploading gets into the draft of an answer, and quitting before that asks first', async () => {
  const { modal, open, saves, upload, wouldQuitLoseWords } = await openDialog()
  open('m1')
  await answer('Yes')
  // Text that is not saved yet does not make quitting ask by itself. Only the unfinished upload
  // changes the result below.
  expect(await wouldQuitLoseWords()).toBe(false)
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(new File(['plan'], 'Plan.txt', { type: 'text/plain' }))
  // The event bubbles, so an element around the editor can handle the drop too.
  editor.element().dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer }))
  await expect.element(dialog.getByText('Plan.txt')).toBeVisible()
  expect(await wouldQuitLoseWords()).toBe(true)
  modal.close()
  await expect.element(dialog).not.toBeInTheDocument()
  // The dialog has gone, but the file is not in the draft yet, so quitting still has to ask.
  expect(await wouldQuitLoseWords()).toBe(true)
  upload.resolve({ success: true, data: { storageUrl: 'private://plan', pageUrl: null } })
  // Only the last save counts here, because the text may have been saved before the upload ended.
  await expect.poll(() => saves.at(-1)?.attachments).toMatchObject([{ filename: 'Plan.txt' }])
  expect(await wouldQuitLoseWords()).toBe(false)
})

test('quitting during the send check asks first, and does not say that the answer was not sent', async () => {
  const { open, answers, sent, wouldQuitLoseWords } = await openDialog()
  // `asked` tells the test that the check has begun, and `review` lets the test decide when it
  // ends.
  const [asked, review] = [Promise.withResolvers<void>(), Promise.withResolvers<IpcResult<SendCheckResult>>()]
  answers.review = () => {
    asked.resolve()
    return review.promise
  }
  open('m1')
  await answer('Yes')
  const user = useInternalUser()
  // The flag is set only after its loading has finished, so that loading cannot overwrite it.
  await expect.poll(() => user.dogfoodLoaded).toBe(true)
  user.isDogfood = true
  await button('Send').click()
  await asked.promise
  expect(await wouldQuitLoseWords()).toBe(true)
  // Being asked about quitting does not stop the message. It is still sent once the check ends
  // without findings, so a toast that denies this would be wrong.
  expect(useAppToast().toasts.value).toEqual([])
  review.resolve({ success: true, data: { findings: [], model: 'zara-latest', durationMs: 4 } })
  await expect.poll(() => sent.length).toBe(1)
})

test('the e-mail can be opened in its mailbox, but not while it is being answered', async () => {
  const { modal, open, reads } = await openDialog()
  open('m1', '')
  await expect.element(button('Open in mailbox')).toBeVisible()
  // The envelope had an empty account id, yet the e-mail was read with the id of the connected
  // account.
  expect(reads).toEqual([`${GMAIL.id} m1`])
  // Nothing is typed, so Escape ends the answer without a draft and the button comes back.
  await answer('')
  await expect.element(button('Open in mailbox')).not.toBeInTheDocument()
  await userEvent.keyboard('{Escape}')
  await button('Open in mailbox').click()
  expect(modal.isOpen).toBe(false)
  const place = { emailId: 'm1', accountId: GMAIL.id, folderId: 'INBOX', folderIds: ['INBOX'] }
  expect(useEmailStore().pendingOpenEmail).toEqual(place)
})

test('later changes of the e-mail from its server show too', async () => {
  const { open, answers, push, reads } = await openDialog()
  open('m1')
  const subject = dialog.getByRole('heading', { level: 1 })
  await expect.element(subject).toHaveTextContent('About m1')
  answers.read = id => ({ success: true, data: { ...emailOf(id), subject: 'Fresh' } })
  // The event for `m2` comes first and must not cause a read, because that e-mail is not shown.
  // The two recorded reads are the opening of `m1` and its update.
  for (const emailId of ['m2', 'm1']) push('mail', 'onEmailDetailUpdated', { emailId, accountId: GMAIL.id })
  await expect.element(subject).toHaveTextContent('Fresh')
  expect(reads).toEqual([`${GMAIL.id} m1`, `${GMAIL.id} m1`])
})

test('an answer includes the pictures of the quoted text, even if the device has only that text', async () => {
  const { open, saves, answers } = await openDialog()
  const original = { ...emailOf('m1'), htmlBody: '<p>The plan.</p><img src="cid:plan">' }
  const plan = { id: 'a1', filename: 'plan.png', mimeType: 'image/png', size: 5, contentId: 'plan' }
  // Handed out one by one: the first read knows only the text, the second also the picture. Its
  // `contentId` fits `cid:plan` in the text, so the draft has to refer to attachment `a1`.
  const reads = [original, { ...original, attachments: [{ ...plan, isInlineFromApi: true }] }]
  answers.read = () => ({ success: true, data: reads.shift() ?? original })
  open('m1')
  await answer('Yes')
  await button('Save draft').click()
  await expect.poll(() => saves).toMatchObject([{ attachments: [{ originAttachmentId: 'a1' }] }])
})

test('only the latest e-mail shows, a failed one can be loaded again, and an expired one can be searched', async () => {
  const { open, answers, modal } = await openDialog()
  const slow = Promise.withResolvers<IpcResult<EmailRow>>()
  // The code also serves as the message. `as const` keeps `success` as the literal `false`, which
  // the result type needs to tell failures from successes.
  const failed = (code: string) => ({ success: false, error: { message: code, code } }) as const
  answers.read = id => (id === 'slow' ? slow.promise : failed('offline'))
  open('slow')
  await expect.element(dialog.getByRole('status')).toBeVisible()
  open('m2')
  await expect.element(dialog.getByText('This e-mail could not be loaded.')).toBeVisible()
  // This reply arrives after `m2` was opened. If it were still accepted, the heading checked below
  // would belong to the wrong e-mail.
  slow.resolve({ success: true, data: emailOf('slow') })
  delete answers.read
  await button('Try again').click()
  await expect.element(dialog.getByRole('heading', { level: 1 })).toHaveTextContent('About m2')

  // With this code the dialog offers a search, which closes it and uses the subject as the query.
  // The contact set below must be gone afterwards.
  answers.read = () => failed('message_handle_expired')
  const search = useSearchStore()
  // Left over from an earlier search.
  search.setActiveContact({ email: 'eve@x.test', displayName: 'Eve' })
  open('m3')
  await button('Search for it').click()
  expect(modal.isOpen).toBe(false)
  expect(search).toMatchObject({ overlayOpen: true, query: 'About m3', activeContact: null })
})
