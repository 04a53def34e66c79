// The settings for turning new mail into to-dos, for each account. Always shows the server's latest answer.

import { tryOnScopeDispose } from '@vueuse/core'
import { proxyRefs, shallowReactive, toRefs } from 'vue'
import { useEmailBrainStore } from '#renderer/brain/brain-store.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { Account } from '#shared/types/account.ts'
import type { SortSettings } from '#shared/types/agent-home.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'

type State = {
  settings: SortSettings | null
  accounts: readonly Account[]
  loading: boolean
  loadFailed: boolean
  saving: boolean
  saveFailed: boolean
}

/**
 * Nothing is fetched until the caller runs `load`; until then `loading` is true and `settings` is
 * null. `onChanged` runs only after the server has accepted a change, when `settings` already
 * holds the new answer.
 */
export const useSortSettings = ({ onChanged }: Readonly<{ onChanged: () => void }>) => {
  const brain = useEmailBrainStore()
  // Only the fields themselves are tracked, so `settings` and `accounts` have to be replaced as a
  // whole. A change inside them would not update the screen.
  const state = shallowReactive<State>({
    settings: null,
    accounts: [],
    loading: true,
    loadFailed: false,
    saving: false,
    saveFailed: false,
  })
  let hasLeftScreen = false
  tryOnScopeDispose(() => {
    hasLeftScreen = true
  })

  const load = async (): Promise<void> => {
    state.loading = true
    state.loadFailed = false
    const [settings, accounts] = await Promise.all([
      callMain(main => main.nativeAgent?.homeSortSettingsGet()),
      callMain(main => main.mail?.listAccounts({ includeFolders: false })),
    ])
    if (settings.success) state.settings = settings.data
    else state.loadFailed = true
    // Only the settings decide whether loading failed. Without an answer about the accounts, the
    // earlier list stays.
    if (accounts.success) state.accounts = accounts.data
    state.loading = false
  }

  /** Returns whether the server has accepted the change. */
  const write = async (send: () => Promise<IpcResult<SortSettings>>): Promise<boolean> => {
    // One change at a time: a second one is dropped rather than queued, and leaves `saveFailed` as
    // it is.
    if (state.saving) return false
    const tellFailure = brain.prepareFailure()
    state.saving = true
    state.saveFailed = false
    const answer = await send()
    state.saving = false
    state.saveFailed = !answer.success
    if (!answer.success) {
      // A save can outlast the screen. `saveFailed` has nobody left to show it then, so the
      // failure is told through the store instead.
      if (hasLeftScreen) tellFailure('agent.manageToday.saveError')
      return false
    }
    state.settings = answer.data
    onChanged()
    return true
  }

  const update = (change: Partial<SortSettings>) =>
    callMain(main => main.nativeAgent?.homeSortSettingsUpdate(change))

  /** The server stores the whole list, so this starts from the latest one: another device may have changed it. */
  const updateMailbox = async (accountId: string, enabled: boolean): Promise<IpcResult<SortSettings>> => {
    const newest = await callMain(main => main.nativeAgent?.homeSortSettingsGet())
    if (!newest.success) return newest
    const others = newest.data.triageDisabledAccounts.filter(id => !isSameId(id, accountId))
    // Removing the account before adding it keeps the list free of duplicates: excluding `ada`
    // from `['ADA', 'ben']` gives `['ben', 'ada']`.
    return update({ triageDisabledAccounts: enabled ? others : [...others, accountId] })
  }

  // Without settings each account counts as sorted, which is why `toggleMailbox` stops early in
  // that case.
  const isSorted = ({ id }: Account): boolean =>
    !state.settings?.triageDisabledAccounts.some(unsorted => isSameId(unsorted, id))

  return proxyRefs({
    ...toRefs(state),
    load,
    isSorted,

    async setAutoSort(enabled: boolean): Promise<void> {
      if (await write(() => update({ autoSortEnabled: enabled })))
        track('agent_manage_auto_sort_toggled', { enabled })
    },

    async toggleMailbox(account: Account): Promise<void> {
      if (!state.settings) return
      // Fixed before the latest list is read, so the change follows what the switch showed when it
      // was used.
      const enabled = !isSorted(account)
      if (!(await write(() => updateMailbox(account.id, enabled)))) return
      // `write` has already stored the server's answer, so the count includes this change.
      track('agent_manage_mailbox_sort_toggled', {
        platform: account.platform,
        enabled,
        disabled_count: state.settings.triageDisabledAccounts.length,
      })
    },
  })
}

const isSameId = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase()
