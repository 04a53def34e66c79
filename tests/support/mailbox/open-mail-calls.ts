// Opens a mailbox with the handlers of the `mail` namespace, which are called as by a window.

import { batchHandlers } from '#main/app/bridge/mail/changes/batch-handlers.ts'
import { changeHandlers } from '#main/app/bridge/mail/changes/change-handlers.ts'
import { snoozeHandlers } from '#main/app/bridge/mail/changes/snooze-handlers.ts'
import { readingHandlers } from '#main/app/bridge/mail/reading/reading-handlers.ts'
import { draftHandlers } from '#main/app/bridge/mail/sending/draft-handlers.ts'
import type { mailTable } from '#shared/bridge/mail.ts'
import type { NamespaceApi } from '#shared/bridge/table.ts'
import { openBadges, openImapBadges } from './open-badges.ts'

/** Opens the mailbox with the backend's Gmail and Outlook accounts, both empty. */
export const openMailCalls = async () => addCalls(await openBadges())

/** Does the same with one more account, `accountId`, on Dovecot. */
export const openImapMailCalls = async () => addCalls(await openImapBadges())

const addCalls = <Opened extends Awaited<ReturnType<typeof openBadges>>>(opened: Opened) => {
  const services = { mailService: opened.service, emailApi: opened.api }
  const handlers = {
    ...batchHandlers(services),
    ...changeHandlers(services),
    ...draftHandlers(services),
    ...readingHandlers(services),
    ...snoozeHandlers(services),
  }
  const calls = Object.entries(handlers).map(([name, handler]) => [
    name,
    (argument: never) => handler(undefined as never, argument),
  ])
  return {
    ...opened,
    call: Object.fromEntries(calls) as Pick<NamespaceApi<typeof mailTable>, keyof typeof handlers>,

    /** Returns the ids that the list shows, which include the waiting changes. */
    async shownIds(accountId: string, folderId: string): Promise<readonly string[]> {
      const { emails } = await opened
        .stores()
        .storage.getEmailsForFolder(accountId, folderId, { limit: 2000 })
      return emails.map(({ id }) => id).toSorted()
    },

    /** Simulates a full disk: the queue has room for only `rowCount` rows. */
    fillDisk: (rowCount = 0) =>
      opened.query(
        `CREATE TRIGGER full_disk BEFORE INSERT ON op_queue WHEN (SELECT count(*) FROM op_queue) >= ${rowCount}
        BEGIN SELECT RAISE(ABORT, 'The disk is full'); END`,
      ),
  }
}
