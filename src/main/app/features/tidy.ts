/*
 * Gives the tidy service its access to the mailbox. Looking up accounts, listing mail, creating
 * folders and moving batches are passed in as functions that work on the same mailbox context, so
 * the service needs no knowledge of it. Progress is sent to all windows, and a sign-out resets the
 * service.
 */
import { OneClickTidyService } from '#main/ai/tidy/service.ts'
import { moveRemainingBatchAwaitOutcome } from '#main/mail/mailbox/changes/batch-actions.ts'
import { createFolder } from '#main/mail/mailbox/changes/folder-creation.ts'
import { listLocalWindow } from '#main/mail/mailbox/lists/local-window.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { supportsFolderCreation } from '#shared/mail/account-ids.ts'
import type { MailServices } from '../bridge/mail/mail-calls.ts'
import type { Core } from './core.ts'

/** Creates the service that files the loose mail of a folder into others. */
export const createTidy = (
  { auth, environment, sendToAllWindows }: BackendAccess & Pick<Core, 'sendToAllWindows'>,
  { mailService }: Pick<MailServices, 'mailService'>,
) => {
  // Read once and used by every later call, so the context must stay the same object when the
  // mailbox closes and opens again.
  const mailbox = mailService.context
  const tidy = new OneClickTidyService({
    auth,
    environment,
    getAccount: accountId => mailbox.accounts.get(accountId),
    listLocal: request => listLocalWindow(mailbox, request),
    canCreateFolder: supportsFolderCreation,
    createFolder: folder => createFolder(mailbox, folder),
    moveBatch: move => moveRemainingBatchAwaitOutcome(mailbox, move),
    onProgress: event => sendToAllWindows('mail', 'onTidyProgress', event),
  })
  return { services: { tidy }, signOut: [{ name: 'tidy plans', run: () => tidy.reset() }] }
}
