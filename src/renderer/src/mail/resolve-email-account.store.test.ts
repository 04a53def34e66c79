/*
 * Resolves a message against two accounts that share one address, so that the address alone cannot
 * decide. The message is delivered to one account and synced first, because the lookup depends on
 * the cache.
 */
import { expect, test } from 'vitest'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import { resolveEmailAccount } from './resolve-email-account.ts'

test('the account of an e-mail is the one that has cached it, and an address of two accounts is reported as ambiguous', async () => {
  const { gmail, outlook, store, main, sync, settle } = await openWorkspace()
  await settle()
  const { id: messageId } = outlook.deliver({ subject: 'Plan' })
  await sync(outlook, outlook.folderId('inbox'))
  const accounts = store.accounts.map(account => ({ ...account, email: 'me@x.test' }))
  const reference = { accounts, surface: 'agent-draft-card', email: 'me@x.test' }
  expect(await resolveEmailAccount({ ...reference, messageId })).toMatchObject({
    status: 'resolved',
    account: { id: outlook.accountId },
  })
  // A named account wins over the cache: the message lies in the other account, but the lookup is
  // skipped once an account id is given.
  expect(await resolveEmailAccount({ ...reference, messageId, accountId: gmail.accountId })).toMatchObject({
    account: { id: gmail.accountId },
  })
  const countAmbiguous = () =>
    main.usageEvents().filter(([name]) => name === 'agent_account_resolve_ambiguous')
  expect(countAmbiguous()).toEqual([])
  // An id that no account has cached leaves only the shared address, so both accounts stay
  // candidates.
  expect(await resolveEmailAccount({ ...reference, messageId: 'unknown' })).toMatchObject({
    status: 'ambiguous',
  })
  expect(countAmbiguous()).toEqual([
    [
      expect.anything(),
      expect.objectContaining({ surface: 'agent-draft-card', candidate_count: accounts.length }),
    ],
  ])
})
