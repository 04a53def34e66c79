// Starts the feed when the home opens, and pauses it while the home is hidden.

import { computed } from 'vue'
import { callMain, IPC_ERROR, IPC_UNAVAILABLE, listenToMain } from '#renderer/core/bridge.ts'
import { accountDisplayEmail } from '#shared/mail/account-ids.ts'
import type { IpcError } from '#shared/types/ipc-result.ts'
import type { coldStart } from './cold-start.ts'
import type { FeedContext } from './context.ts'
import type { feedClock } from './feed-clock.ts'
import type { meetings } from './meetings.ts'

/**
 * `init` identifies the user, then subscribes and activates the feed. `pause` and `resume` switch
 * the activity off and on but keep the subscriptions, which only `dispose` ends. The flags below
 * are read again after the identity request, since the home may have been hidden or closed while
 * it ran.
 */
export const lifecycle = ({
  state,
  shell,
  actions,
}: FeedContext<typeof feedClock | typeof meetings | typeof coldStart>) => {
  let isPaused = false
  let isDisposed = false
  let hasBegun = false
  let subscriptions: readonly (() => void)[] = []

  const loadAccounts = async (): Promise<void> => {
    const answer = await callMain(main => main.mail?.listAccounts({ includeFolders: false }))
    if (answer.success) state.accounts = answer.data
  }

  const subscribe = (): void => {
    // `init` can succeed more than once, for example through `retry`, and must not add a second
    // set of listeners.
    if (subscriptions.length > 0) return
    subscriptions = [
      listenToMain(main => main.mail?.onAccountsChanged(() => void loadAccounts())),
      listenToMain(main =>
        main.mail?.onAccountsUpdated(({ accounts, source }) => {
          if (!accounts) return
          state.accounts = accounts
          if (source === 'server' && accounts.length > 0) actions.onAccountsReported()
        }),
      ),
      // A hidden home loads the events when it becomes visible again.
      listenToMain(main =>
        main.calendar?.onEventsChanged(() => {
          if (state.active) void actions.loadTodayEvents()
        }),
      ),
    ]
  }

  const followToday = (): void => {
    actions.startClock()
    void actions.loadTodayEvents()
  }

  const activate = (): void => {
    state.active = true
    shell.openTodos()
    followToday()
  }

  const stop = (): void => {
    // Read before the flag is cleared, so that `closeTodos` runs only after a matching
    // `openTodos`. The clock is stopped regardless, because it also runs after a failed
    // connection, when the home is not active.
    const wasActive = state.active
    state.active = false
    actions.stopColdStart()
    actions.stopClock()
    if (wasActive) shell.closeTodos()
  }

  /** Resolves when the first requests have succeeded or failed. */
  const init = async (): Promise<void> => {
    if (isDisposed || state.initializing) return
    hasBegun = true
    isPaused = false
    state.initializing = true
    // The stored to-dos show before the server has identified the user.
    if (shell.todos.length === 0) void shell.loadCachedTodos()
    const answer = await callMain(main => main.nativeAgent?.homeIdentity())
    // Must come before the return below. Otherwise a home that was hidden during the request could
    // not start again, as `init` returns while this is true.
    state.initializing = false
    if (isDisposed || isPaused) return
    if (!answer.success || !answer.data.hasAccess) {
      state.identity = null
      state.loadFailed = true
      state.loadErrorKind = answer.success ? 'server' : loadErrorKindOf(answer.error)
      // True only if the server answered and denied access, so a lost connection does not count as
      // a refusal.
      state.isAccessRefused = answer.success
      // The stored to-dos stay visible.
      if (!answer.success) followToday()
      return
    }
    state.identity = answer.data
    state.loadFailed = false
    state.loadErrorKind = null
    // Listens before asking for the accounts, so that a change during that request is not missed.
    subscribe()
    void loadAccounts()
    activate()
    await actions.fetchFirstColdStart()
  }

  return {
    init,
    retry: (): void => void init(),
    /** Called when the home is hidden. */
    pause(): void {
      isPaused = true
      stop()
    },
    resume(): void {
      isPaused = false
      if (state.active || isDisposed) return
      // With a known identity no new request is needed. Otherwise `init` runs again, but only if
      // the home has been opened before.
      if (state.identity) {
        activate()
        actions.resumeColdStart()
      } else if (hasBegun) void init()
    },
    dispose(): void {
      isDisposed = true
      stop()
      for (const unsubscribe of subscriptions) unsubscribe()
      subscriptions = []
    },

    hasAccess: computed(() => state.identity !== null),
    me: computed(() => state.identity),
    accountChips: computed(() =>
      state.accounts.map(account => ({ email: accountDisplayEmail(account), platform: account.platform })),
    ),
  }
}

const NETWORK_CODES: readonly (string | undefined)[] = [
  undefined,
  'EOFFLINE',
  'ETIMEDOUT',
  'ENETWORK',
  // These two codes mean that the main process has not answered.
  IPC_ERROR,
  IPC_UNAVAILABLE,
]

/**
 * An error without a code, or with an empty one, matches the undefined entry and counts as a
 * network error. `ETIMEDOUT` gives "network", and a code outside the list gives "server".
 */
const loadErrorKindOf = ({ code }: IpcError): 'network' | 'server' =>
  NETWORK_CODES.includes(code || undefined) ? 'network' : 'server'
