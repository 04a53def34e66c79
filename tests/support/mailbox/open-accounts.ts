// Opens a mailbox with cached Gmail and Outlook inboxes, which sends no requests by itself.

import { ok } from '#local-backend/answers.ts'
import { accountRecord } from '#local-backend/mail/account-record.ts'
import { accountTroubles, allAccounts } from '#local-backend/mail/accounts.ts'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { afterUse } from '../after-use.ts'
import { waitFor } from '../wait-for.ts'
import { openMailbox } from './open-mailbox.ts'

export const ACCOUNTS_ROUTE = 'GET /api/vu-zodar/mailbox/accounts'
/**
 * Long polling is off, so changes in the backend stay unnoticed until a test syncs or refreshes.
 */
export const QUIET_MAILBOX = { messagesPerMailbox: 20, longPollOptions: { enabled: false } }

export const openAccounts = async () => {
  const opened = await openMailbox(QUIET_MAILBOX)
  const { service, mailbox, mail, backend, query } = opened
  // Collects events from before the first sync, so `trackedAs` can also return events of the
  // setup.
  const tracked: Readonly<{ name: string; properties: unknown }>[] = []
  setTracker(undefined)
  setTracker({ track: (name, properties) => void tracked.push({ name, properties }) })
  afterUse(() => setTracker(undefined))

  const [gmail, outlook, imap] = [mail.of('gmail'), mail.of('outlook'), mail.of('imap')]
  const syncInbox = (accountId: string) =>
    service.updateFolderManual(accountId, service.getInboxFolderId(accountId))
  // Waits for both, because a sync or a refresh can return while such work still runs in the
  // background.
  const settle = () =>
    waitFor(
      'refreshes and hint rounds to end',
      () => !mailbox.accountsRefreshInFlight && !mailbox.hints.isDraining,
    )
  // Only these two inboxes are synced here. The IMAP account is returned too, but a test has to
  // call `syncInbox` for it.
  await syncInbox(gmail.accountId)
  await syncInbox(outlook.accountId)
  await settle()

  return {
    ...opened,
    gmail,
    outlook,
    imap,
    troubles: backend.store.of(accountTroubles),
    syncInbox,
    settle,
    // Forces a refresh and returns once the work that follows it has ended, so a test can check
    // the result at once.
    async refresh(reason = 'manual'): Promise<void> {
      await service.refreshAccountsFromServer({ force: true, reason })
      await settle()
    },
    trackedAs: (name: string) => tracked.filter(event => event.name === name).map(event => event.properties),
    mailOf: (accountId: string) => query('SELECT id FROM emails WHERE account_id = ? ORDER BY id', accountId),

    /**
     * Makes the backend list accounts with other fields, or without those that are null, until the returned function is
     * called.
     */
    listWith(changes: Readonly<Record<string, object | null>>): () => void {
      // Computed once, at the call, so later changes in the backend don't show in the planned
      // answer. With `{ a: null, b: { name: 'X' } }`, account `a` is left out, `b` gets the new
      // name, and the others stay as they are, because a missing entry is undefined and not null.
      const accounts = allAccounts(backend.store)
        .filter(({ accountId }) => changes[accountId] !== null)
        .map(account => ({
          ...accountRecord(backend.store, account, { folders: true, stats: true }),
          ...changes[account.accountId],
        }))
      // `Infinity` keeps the plan for any number of requests, so repeated refreshes see the same
      // accounts.
      return backend.faults.plan(ACCOUNTS_ROUTE, { answer: ok({ accounts }) }, Infinity)
    },
  }
}
