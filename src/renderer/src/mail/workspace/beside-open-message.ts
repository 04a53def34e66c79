import type { WorkspaceContext } from './workspace-context.ts'

type Store = WorkspaceContext['store']

/** A load clears the selection, and the conversation by which an undo finds an unlisted message. This keeps both. */
export const loadBesideOpenMessage = <Loading>(store: Store, loadList: () => Loading): Loading => {
  const { selectedEmailId, selectedThreadId, detail, thread, detailLoading, detailError } = store
  // One that has failed to load is asked for again by its row, which the new list may lack.
  const missing = detailLoading || detailError ? store.selection : null
  const loading = loadList()
  if (missing) store.markSelected(missing)
  store.$patch(now =>
    Object.assign(now, { selectedEmailId, selectedThreadId, detail, thread, detailLoading, detailError }),
  )
  if (detail?.threadId) void store.loadLocalThreadMembers(detail.threadId, detail.accountId)
  return loading
}

/** The lists of scheduled and of snoozed mail come whole each time. */
export const refreshBesideOpenMessage = (store: Store): Promise<void> =>
  loadBesideOpenMessage(store, () => store.refreshList())
