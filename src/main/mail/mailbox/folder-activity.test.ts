import { expect, test } from 'vitest'
import { openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { LIST_ROUTE } from '#tests/support/mailbox/open-sync.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { kickoffAggregateSync } from './lists/all-accounts.ts'

/** The backend holds a request for the inbox of such a mailbox until something is new, 25 s at most. */
test('an IMAP inbox that the backend watches does not load for ever, and a refresh ends at once', async () => {
  const { mail, mailbox, service, clock, pushed, backend } = await openMailbox({
    messagesPerMailbox: 5,
    longPollOptions: { enabled: false },
  })
  const { accountId } = mail.of('imap')
  const inboxId = service.getInboxFolderId(accountId)
  await service.updateFolderManual(accountId, inboxId)
  const countHeld = () =>
    backend.requests.to(LIST_ROUTE).filter(request => Object.hasOwn(Object(request.json()), 'wait_ms')).length
  const letBackendWait = async () => {
    const before = countHeld()
    clock.advance(30_000)
    await waitFor('the backend to wait', () => countHeld() > before)
  }
  const count = (name: 'onFolderSyncStarted' | 'onFolderSyncCompleted') =>
    pushed(name).filter(folder => folder.accountId === accountId).length

  await letBackendWait()
  expect(count('onFolderSyncStarted')).toBe(count('onFolderSyncCompleted'))
  const start = performance.now()
  await kickoffAggregateSync(mailbox, { folderKey: 'inbox' })
  await service.updateFolderManual(accountId, inboxId)
  await letBackendWait()
  await kickoffAggregateSync(mailbox, { folderKey: 'inbox', force: true })
  expect(performance.now() - start).toBeLessThan(20_000)
})
