// Follows how a new account is connected, which happens in the browser. These pushes tell how far it has come.

import { watch } from 'vue'
import type { OauthReturn } from '#shared/types/oauth-return.ts'
import type { accountNotices } from '../accounts/account-notices.ts'
import type { EmailContext } from '../context.ts'

const OAUTH_BIND_PENDING_TIMEOUT_MS = 90_000

/** The returned function starts to follow the pushes, and returns another one that stops it. */
export const createNewMailboxPushes = (store: EmailContext<typeof accountNotices>) => {
  const { state, user, roster, actions } = store
  let cancelTimeout = () => {}

  const endBindPending = (): void => {
    cancelTimeout()
    state.oauthBindPending = false
  }

  const handleOauthReturn = (outcome: OauthReturn): void => {
    endBindPending()
    if (!outcome.ok) {
      if (outcome.flow === 'mail_bind') actions.notifyMailBindFailed(outcome)
      return
    }
    actions.notifyAliasMerged(outcome)
    if (roster.accounts.length > 0) return
    state.oauthBindPending = true
    cancelTimeout = user.setTimeout(endBindPending, OAUTH_BIND_PENDING_TIMEOUT_MS)
  }

  return (): (() => void) => {
    const stops = [
      user.listen(main =>
        main.mail?.onAddAccountPending(({ provider }) => {
          state.addAccountPending = provider
        }),
      ),
      user.listen(main => main.mail?.onOauthReturn(handleOauthReturn)),
      watch(
        () => roster.accounts.length > 0,
        hasAccounts => hasAccounts && endBindPending(),
      ),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }
}
