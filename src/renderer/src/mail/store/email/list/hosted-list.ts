// Loads the lists of Scheduled and Snoozed. They come whole from the backend: they have no folder, no cached pages
// and no window.

import { messageOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import { supportsHostedMailState } from '../../../account-rules.ts'
import type { EmailContext } from '../context.ts'
import type { clearList } from './clear-list.ts'
import { fenceList } from './view-selector.ts'

export const listHostedAccounts = ({ roster }: EmailContext): readonly Account[] =>
  roster.accounts.filter(supportsHostedMailState)

/** The accounts whose mail the view shows. */
export const listViewedHostedAccounts = (store: EmailContext): readonly Account[] => {
  const { activeAccountId } = store.state
  return listHostedAccounts(store).filter(({ id }) => activeAccountId === null || id === activeAccountId)
}

/**
 * Clears the list and lets `fill` load it. `fill` must write nothing once `isCurrent` returns false. What it throws
 * becomes the list's error.
 */
export const loadHostedList = async (
  store: EmailContext<typeof clearList>,
  fill: (isCurrent: () => boolean) => Promise<void>,
): Promise<void> => {
  const { state, generations, actions } = store
  actions.clearListState()
  const generation = generations.listLoad
  const isCurrent = fenceList(store)
  state.listLoading = true
  try {
    await fill(isCurrent)
  } catch (error) {
    if (isCurrent()) store.setListError(messageOf(error), 'sync')
  }
  if (generations.listLoad === generation) state.listLoading = false
}
