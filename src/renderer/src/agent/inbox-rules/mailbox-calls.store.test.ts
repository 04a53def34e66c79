/*
 * Checks that creating a rule which moves mail also brings its folder into the accounts store,
 * using the real request function against the backend of the tests.
 */
import { expect, test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { createInboxRules } from './mailbox-calls.ts'

test('the folder of a new rule appears at once', async () => {
  const { backend } = await openConversations()
  const store = useAccountsStore()
  afterUse(store.attach())
  const { owner } = backend.store.of(mailboxes).of('gmail')
  const rule = { id: 'r1', conditions: { from: ['news'] }, actions: { move_to: 'Newsletters' } }
  const request = {
    account: owner.address,
    provider: 'gmail',
    rules: [rule],
    applyToExisting: false,
  } as const
  await createInboxRules(request)
  // `createInboxRules` does not wait for the refresh of the accounts that it starts, so the folder
  // may arrive after it has returned.
  await expect.poll(() => JSON.stringify(store.accounts)).toContain('Newsletters')
})
