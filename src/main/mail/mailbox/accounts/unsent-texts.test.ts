/*
 * Checks what becomes of unsent messages and unsaved drafts when their account disappears from the
 * server's list. Each test writes in an account, takes it away on the local backend, forces
 * several list refreshes and then looks for the text among the drafts of a remaining account. The
 * `onOpsDrainErrors` event tells the windows where a text was kept. Texts that were sent or
 * deleted must not come back.
 */
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { accountOrder, dropAccount } from '#local-backend/mail/accounts.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { SEND_ROUTE } from '#tests/support/queue/open-composer.ts'
import { deleteDraftViaOps, upsertDraft } from '../drafts/draft-writes.ts'
import { clearPendingDraft } from '../drafts/pending-drafts.ts'
import { sendEmail } from '../sending/send.ts'

/**
 * Marks the refusal as final, so the queue does not try the send again.
 */
const REFUSED = { error_code: 'unauthorized_from_identity', retryable: false }

/**
 * Opens a mailbox with a shared account and the Outlook account behind it. It starts without
 * messages, so any draft found later comes from the test itself.
 */
const openShared = async () => {
  const sample = { messagesPerMailbox: 0, hasSharedMailbox: true }
  const opened = await openMailbox({ ...sample, longPollOptions: { enabled: false } })
  const shared = opened.service.listKnownAccounts().find(({ isShared }) => isShared)
  if (!shared) throw new Error('No shared mailbox')
  const own = opened.mail.of('outlook')
  return {
    ...opened,
    shared,
    own,
    // Reads the messages on the backend, not the local cache, so a draft counts only once it has
    // been uploaded.
    listDrafts: () => own.messages.filter(({ folderIds }) => folderIds.includes(own.folderId('drafts'))),
    write: (subject: string) => composeData({ accountId: shared.id, accountEmail: shared.email, subject }),
  }
}

// Each row holds the words for the title, the server's answer and the queue status that follows:
// the final 422 ends as `dead`, the 503 that allows a retry stays `queued`.
test.for([
  ['was refused', refusal(422, REFUSED.error_code, 'No', REFUSED), 'dead'],
  ['waits', refusal(503, 'provider_unavailable', 'Later', { retry_with_same_key: true }), 'queued'],
] as const)(
  'a message that %s when its shared mailbox goes is a draft of the account behind that',
  async row => {
    const [, answer, status] = row
    const { backend, mailbox, service, pushed, query, shared, own, listDrafts, write } = await openShared()
    // Planned 99 times, so that repeated attempts get the same answer and none slips through.
    backend.faults.plan(SEND_ROUTE, { answer }, 99)
    await sendEmail(mailbox, write('Plans'))
    // Asks for a recorded error as well, because a fresh row may be queued before the server has
    // answered at all.
    const readSends = () =>
      query("SELECT status FROM op_queue WHERE op_type = 'send' AND last_error IS NOT NULL")
    await expect.poll(readSends).toEqual([status])

    dropAccount(backend.store, shared.id)
    for (let list = 0; list < 3; list++) await service.refreshAccountsFromServer({ force: true })
    await expect.poll(listDrafts).toMatchObject([{ subject: 'Plans', paragraphs: ['See you on Monday'] }])
    const kept = { subject: 'Plans', keptIn: own.owner.address }
    // The event names the account that has gone, and `keptIn` the address that now holds the
    // draft.
    expect(pushed('onOpsDrainErrors').at(-1)).toMatchObject({ accountId: shared.id, sendFailures: [kept] })
    // The send must leave the queue, or the text would exist both as a draft and as a message
    // still to be sent.
    expect(readSends()).toEqual([])
  },
)

test('a message that has left before its account goes is no draft, and one on its way only when it is refused', async () => {
  const { backend, mailbox, service, pushed, query, shared, listDrafts, write } = await openShared()
  const readSends = () => query("SELECT status FROM op_queue WHERE op_type = 'send' ORDER BY rowid")
  await sendEmail(mailbox, write('Sent'))
  await expect.poll(readSends).toEqual(['confirmed'])
  const answered = Promise.withResolvers<void>()
  // Holds the answer back, so the account goes while this send is still running.
  backend.faults.plan(SEND_ROUTE, { answer: refusal(422, 'no', 'No', REFUSED), heldUntil: answered.promise })
  await sendEmail(mailbox, write('Refused'))
  // Counts the first message too, so this waits for the request of the second.
  await backend.requests.waitFor(SEND_ROUTE, 2)

  dropAccount(backend.store, shared.id)
  for (let list = 0; list < 2; list++) await service.refreshAccountsFromServer({ force: true })
  // While the answer is open the message may still arrive, so it must not be reported as kept yet.
  expect(pushed('onOpsDrainErrors')).toEqual([])
  answered.resolve()
  // Its row may already have gone with the account.
  await expect.poll(readSends).not.toContain('running')
  // Only a list after the refusal can turn the message into a draft. `Sent` must not appear beside
  // it.
  await service.refreshAccountsFromServer({ force: true })
  await expect.poll(listDrafts).toMatchObject([{ subject: 'Refused' }])
})

test('a closed draft that its account never got is kept in another one when that goes, unless it was deleted', async () => {
  const { backend, mailbox, service, stores, pushed, query, shared, own, listDrafts, write } =
    await openShared()
  const { id: accountId } = shared
  const { emailId } = await upsertDraft(mailbox, write('Deleted'))
  await expect
    .poll(() => query("SELECT status FROM op_queue WHERE op_type = 'draft-upsert'"))
    .toEqual(['confirmed'])
  // Stops the queue of this account, so the later edit, the deletion and the new draft do not
  // reach the server.
  await stores().opsService.removeFiber(accountId)
  // Leaves an unsent edit behind for a draft that is then deleted. It must not bring the draft
  // back.
  await upsertDraft(mailbox, { ...write('Deleted'), emailId, body: 'More' })
  await deleteDraftViaOps(mailbox, { accountId, emailId })
  await upsertDraft(mailbox, write('Unsaved'))

  dropAccount(backend.store, accountId)
  for (let list = 0; list < 3; list++) await service.refreshAccountsFromServer({ force: true })
  await expect.poll(listDrafts).toMatchObject([{ subject: 'Unsaved' }])
  const kept = { subject: 'Unsaved', keptIn: own.owner.address }
  // The array must match in length too: one event with one kept text, and none for the deleted
  // draft.
  expect(pushed('onOpsDrainErrors')).toMatchObject([{ accountId, sendFailures: [kept] }])
})

test('each draft that an IMAP account has only on this device is kept once in another one when that goes', async () => {
  const { backend, mailbox, service, mail, api, untilSettled, query, shared } = await openShared()
  // Other people read this shared mailbox, so it takes none of the drafts.
  backend.store.of(accountOrder).set([shared.id])
  await service.refreshAccountsFromServer({ force: true, reason: 'manual' })
  const { accountId, owner } = mail.of('imap')
  const write = (subject: string) => composeData({ accountId, accountEmail: owner.address, subject })
  const file = { filename: 'plan.pdf', mimeType: 'application/pdf' }
  // Really uploads the file, so that the draft can take its attachment along to the other account.
  // The size of 4 below is the length of `Plan` in bytes.
  const { storageUrl } = await api.uploadAttachment({ ...file, fileBytes: Buffer.from('Plan') })
  const attachments = [{ ...file, size: 4, storageUrl }]
  await upsertDraft(mailbox, { ...write('Plans'), cc: ['ben@example.com'], attachments })
  const deleted = await upsertDraft(mailbox, write('Deleted'))
  const open = await upsertDraft(mailbox, write('Open'))
  await untilSettled()
  await deleteDraftViaOps(mailbox, { accountId, emailId: deleted.emailId })
  // No draft write is pending any more, so the texts have to be found without that table.
  expect(query('SELECT email_id FROM draft_pending')).toEqual([])

  mail.disconnect(accountId)
  // The first list without the account comes while the third draft is still open in its window.
  // The two lists below follow after that window has cleared it.
  await service.refreshAccountsFromServer({ force: true })
  // Clears the draft as its window does once it has saved the text in another account.
  await clearPendingDraft(mailbox, open.emailId)
  for (let list = 0; list < 2; list++) await service.refreshAccountsFromServer({ force: true })
  await untilSettled()
  const gmail = mail.of('gmail')
  const drafts = gmail.messages.filter(({ folderIds }) => folderIds.includes(gmail.folderId('drafts')))
  // Exactly one draft may arrive: `Deleted` was discarded, `Open` was taken care of by its window,
  // and repeated lists must not copy `Plans` twice.
  expect(drafts).toMatchObject([{ subject: 'Plans', paragraphs: ['See you on Monday'], attachments: [file] }])
})
