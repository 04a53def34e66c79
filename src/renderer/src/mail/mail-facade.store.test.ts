/*
 * Exercises the mail facade on opened stores, with chosen operations intercepted so that they
 * answer with a failure. Each test then looks at what the caller gets, or at the timing and usage
 * events left behind.
 */
import { expect, test } from 'vitest'
import { perfSpan } from '#renderer/core/perf/span-flush.ts'
import { FEATURES } from '#shared/telemetry/features.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { failureOf } from '#tests/support/store/open-list.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useMail } from './mail-facade.ts'

test('a failed change throws, but a failed batch returns its envelope', async () => {
  const main = openStores(await openQuietMailbox())
  // Both get the same failure. Only `markReadBatch` is listed in `BATCH_CHANGES`, so only its
  // answer skips `unwrap`.
  for (const name of ['markRead', 'markReadBatch'] as const) main.intercept(name, () => failureOf('refused'))
  const message = { emailId: 'm1', accountId: 'gmail-a' }
  await expect(useMail().markRead({ ...message, isRead: true })).rejects.toThrow('refused')
  expect(await useMail().markReadBatch({ items: [message], isRead: true })).toEqual(failureOf('refused'))
})

test('a send is timed, also when it fails', async () => {
  openStores(await openQuietMailbox()).intercept('send', () => failureOf('refused'))
  await expect(useMail().send(composeData())).rejects.toThrow('refused')
  // The span ends in `finally`, so the rejected send still counts once.
  expect(perfSpan.aggregator.drain()).toMatchObject([{ name: 'mail.send', count: 1 }])
})

test('adding an account is reported as a further one, and as the first when the list cannot be read', async () => {
  const main = openStores(await openQuietMailbox())
  for (const name of ['addAccount', 'connectImapSmtp'] as const)
    main.intercept(name, () => failureOf('refused'))
  await expect(useMail().addAccount('google')).rejects.toThrow('refused')
  // From here the roster is a failure, which counts as having no mailbox, so the next attempt
  // starts the other funnel.
  main.intercept('listAccounts', () => failureOf('closed'))
  const login = { profile: 'icloud', email: 'a@me.com', username: 'a', password: 'secret' } as const
  await expect(useMail().connectImapSmtp(login)).rejects.toThrow('refused')
  // Both starts are there although both operations were refused, since the funnel starts before
  // the call.
  expect(main.usageEvents()).toMatchObject([
    [expect.stringContaining(FEATURES.second_account_add.start), { surface: 'settings' }],
    [expect.stringContaining(FEATURES.mailbox_connect.start), { account_provider: 'imap' }],
  ])
})
