// The connected accounts of the signed-in user, with their folders.

import { defineStore } from 'pinia'
import { toRefs } from 'vue'
import { keepUnchangedFields } from '#renderer/core/keep-unchanged.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import type { AccountsUpdate } from '#shared/types/mail-events.ts'
import { readUserId } from '../first-reads.ts'
import { useMail } from '../mail-facade.ts'

type Roster = readonly Account[]

export type RosterHooks = Readonly<{
  /** Changes every incoming list before it is stored. */
  project(accounts: Roster): Roster
  /** Runs after a load that has succeeded, never after a push. */
  afterLoad(accounts: Roster, load: Readonly<{ first: boolean }>): void
}>

type AccountsState = {
  accounts: Roster
  /** True once the first load has ended, also with an error. */
  accountsInitialized: boolean
  accountsServerConfirmed: boolean
  /** The owner of these accounts. Keys in local storage end with this id. Known before the first `afterLoad`. */
  userId: string | null
}

type Activity = { sharedLoad: Promise<void> | null; stopListening: (() => void) | null }

const log = getLogger('Accounts')

export const useAccountsStore = defineStore('accounts', () => {
  const user = useUserScope()
  const state = keepUnchangedFields(
    user.state<AccountsState>(() => ({
      accounts: [],
      accountsInitialized: false,
      accountsServerConfirmed: false,
      userId: null,
    })),
  )
  const activity = user.state<Activity>(() => ({ sharedLoad: null, stopListening: null }))
  const consumers = new Set<symbol>()
  let hooks: RosterHooks | null = null

  const project = (accounts: Roster): Roster => hooks?.project(accounts) ?? accounts

  const identifyUser = async (isSameUser: () => boolean): Promise<void> => {
    const userId = state.userId ?? (await readUserId())
    if (isSameUser()) state.userId = userId
  }

  /** Never rejects: after a failure the accounts stay as they were. */
  const load = async (): Promise<void> => {
    const isSameUser = user.fence()
    syncListeners()
    try {
      // Request the user's id first, so that it is answered first: no wait may come between the answer with the list
      // and a newer push.
      const identified = identifyUser(isSameUser)
      const listing = useMail().listAccounts({ includeFolders: true })
      // Wait for the id also when the list has failed: screens then read what is stored for this user.
      await Promise.allSettled([identified, listing])
      const listed = await listing
      if (!isSameUser()) return
      const accounts = project(listed)
      if (!accountsShallowEqual(accounts, state.accounts)) state.accounts = accounts
      hooks?.afterLoad(accounts, { first: !state.accountsInitialized })
    } catch (error) {
      log.warn(`[Accounts] Load failed reason:${messageOf(error)}`)
    }
    if (isSameUser()) state.accountsInitialized = true
  }

  const ensureLoaded = async (): Promise<void> => {
    if (state.accountsInitialized) return
    // `sharedLoad` is not cleared when it ends: from then on the roster is initialized, until a sign-out resets both.
    activity.sharedLoad ??= load()
    await activity.sharedLoad
  }

  const handleUpdate = ({ accounts, source }: AccountsUpdate): void => {
    if (source === 'server') state.accountsServerConfirmed = true
    if (Array.isArray(accounts)) state.accounts = project(accounts)
  }

  /**
   * Listens while anybody is attached. A sign-out ends the listeners, and the next user gets new ones with the first
   * `attach` or `load`.
   */
  const syncListeners = (): void => {
    if (consumers.size === 0) {
      activity.stopListening?.()
      activity.stopListening = null
    } else if (!activity.stopListening) {
      const stopUpdates = user.listen(main => main.mail?.onAccountsUpdated(handleUpdate))
      const stopChanges = user.listen(main => main.mail?.onAccountsChanged(() => void load()))
      activity.stopListening = () => {
        stopUpdates()
        stopChanges()
      }
    }
  }

  /** Keeps the roster current until every caller has called the function that this returns. */
  const attach = (): (() => void) => {
    const consumer = Symbol('consumer')
    consumers.add(consumer)
    syncListeners()
    return () => {
      if (consumers.delete(consumer) && consumers.size === 0) syncListeners()
    }
  }

  const registerRosterHooks = (added: RosterHooks): (() => void) => {
    hooks = added
    if (state.accountsInitialized) {
      state.accounts = added.project(state.accounts)
      added.afterLoad(state.accounts, { first: true })
    }
    return () => {
      if (hooks === added) hooks = null
    }
  }

  return { ...toRefs(state), load, ensureLoaded, attach, registerRosterHooks }
})

/**
 * The compared fields: a list that differs in none of them is not stored again. The scopes are among them because
 * granting one may change nothing else.
 */
const COMPARED_FIELDS = [
  'id',
  'email',
  'displayEmail',
  'preferredFromAddress',
  'senderName',
  'defaultSenderName',
  'name',
  'platform',
  'needsReauth',
  'reauthReason',
  'reauthDetectedAt',
  'suspended',
  'isConnected',
  'hasEmailScope',
  'hasCalendarScope',
  'hasContactsScope',
  'isShared',
  'unreadCount',
  'promoSignatureEnabled',
] as const satisfies readonly (keyof Account)[]

/** Ignores folders and groups: their changes come with a push. */
const accountsShallowEqual = (ones: Roster, others: Roster): boolean =>
  ones.length === others.length &&
  ones.every(
    (one, index) =>
      COMPARED_FIELDS.every(field => one[field] === others[index]?.[field]) &&
      JSON.stringify(one.sendAs) === JSON.stringify(others[index]?.sendAs),
  )
