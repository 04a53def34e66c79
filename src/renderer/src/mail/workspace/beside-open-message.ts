import type { WorkspaceContext } from './workspace-context.ts'

type Store = WorkspaceContext['store']

/**
 * Loads the list and keeps the open message. A load clears the selection, and also the conversation in which an undo
 * finds an unlisted message.
 */
export const loadBesideOpenMessage = <Loading>(store: Store, loadList: () => Loading): Loading => {
  const { selectedEmailId, selectedThreadId, detail, thread, detailLoading, detailError } = store
  // A message that has failed to load is read again by its row, which the new list may lack.
  const missing = detailLoading || detailError ? store.selection : null
  const loading = loadList()
  if (missing) store.markSelected(missing)
  store.$patch(now =>
    Object.assign(now, { selectedEmailId, selectedThreadId, detail, thread, detailLoading, detailError }),
  )
  if (detail?.threadId) void store.loadLocalThreadMembers(detail.threadId, detail.accountId)
  return loading
}

/** Refreshes the list of scheduled or snoozed mail and keeps the open message. */
export const refreshBesideOpenMessage = (store: Store): Promise<void> =>
  loadBesideOpenMessage(store, () => store.refreshList())
