/*
 * Takes one sign-in composable through the sample user's accounts in sequence: IMAP first, then
 * Gmail with two refusals, then Gmail again while an Outlook attempt hangs. The stages share the
 * composable and its busy account id, so each must leave that id settled before the next begins.
 * Main-process calls are intercepted, and the two callbacks the composable needs are a list of
 * opened forms and a counter of reloads.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useMail } from '#renderer/mail/mail-facade.ts'
import type { Account } from '#shared/types/account.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useAccountSignIn } from './account-sign-in.ts'

test('an account is signed in again at its provider, and a failure shows its reason', async () => {
  const main = openStores(await openQuietMailbox(0))
  const scope = effectScope()
  afterUse(() => scope.stop())
  const forms: string[] = []
  let loads = 0
  const signIn = scope.run(() =>
    useAccountSignIn({
      async loadAccounts() {
        loads++
      },
      openImapSmtpForm: ({ platform }) => void forms.push(platform),
    }),
  ) as ReturnType<typeof useAccountSignIn>
  const accounts = await useMail().listAccounts()
  const find = (kind: string) => accounts.find(({ platform }) => platform === kind) as Account

  await signIn.reauthorizeAccount(find('imap'))
  expect([forms, main.callsOf('addAccount')]).toEqual([['imap'], []])

  const gmail = find('gmail')
  // Each attempt takes one code off this list, in the order of the reasons expected below: the
  // first gives "no longer", the second "Check your network".
  const failures = ['reconnect-target-unavailable', 'offline']
  // A refusal to clear old failures must not stop the sign-in, which still has to reach
  // `addAccount`.
  main.intercept('clearAuthFailures', () => ({ success: false, error: { message: 'closed' } }))
  main.intercept('addAccount', (_answer, _provider, options) => {
    expect([options, signIn.reconnectBusyAccountId.value]).toEqual([
      { reconnectAccountId: gmail.id },
      gmail.id,
    ])
    return { success: false, error: { message: 'failed', code: failures.shift() } }
  })
  for (const reason of ['no longer', 'Check your network']) {
    await signIn.reauthorizeAccount(gmail)
    expect(main.toastTexts()[0]).toContain(reason)
  }
  expect(signIn.reconnectBusyAccountId.value).toBeNull()

  const outlook = find('outlook')
  // Gmail is answered at once. The Outlook request never settles, so that account stays busy to
  // the end.
  main.intercept('addAccount', (_answer, provider) =>
    provider === 'google' ? { success: true, data: null } : new Promise(() => undefined),
  )
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const isOpened = signIn.reauthorizeAccount(gmail)
  // A second click would open a second page, and consent on the first would count for nothing.
  await expect.poll(() => loads).toBe(1)
  await vi.advanceTimersByTimeAsync(1000)
  expect(signIn.reconnectBusyAccountId.value).toBe(gmail.id)
  // Not awaited, since it cannot finish. It overwrites the busy id, which the ending Gmail call
  // must then leave alone.
  void signIn.reauthorizeAccount(outlook)
  await vi.advanceTimersByTimeAsync(1000)
  await isOpened
  // The page of the other account is still being opened.
  expect(signIn.reconnectBusyAccountId.value).toBe(outlook.id)
})
