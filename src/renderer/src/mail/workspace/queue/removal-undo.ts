// Shows the toast that reports archived or deleted mail and offers to undo it.

import { defineStore } from 'pinia'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { REMOVAL_UNDO_TOAST_MS } from '#shared/mail/limits.ts'
import type { RemovalReceipt } from '#shared/types/mail-changes.ts'
import { REMOVAL_TOASTS, type RemovalKind } from '#shared/types/op-kinds.ts'
import type { UndoRemovalRequest } from '#shared/types/op-queue.ts'

/** Describes a removal for its undo. */
export type RemovalUndo = Readonly<{ kind: RemovalKind }> &
  (
    | Readonly<{ scope: 'message' }>
    | Readonly<{
        scope: 'thread'
        thread: Readonly<{ threadId: string; accountId: string; sourceFolderId?: string | null | undefined }>
      }>
  )

export type RestoreItem = Readonly<{ emailId: string; restoreFolderId?: string | null | undefined }>

type UndoOffer = Readonly<{
  undo: RemovalUndo
  receipt: RemovalReceipt
  count: number
  /**
   * Read only for the scope `message`. A conversation is restored by its `threadId` instead.
   */
  restoreItems: readonly RestoreItem[]
  /** Returns whether everything was restored. */
  undoRemoval(request: UndoRemovalRequest): Promise<boolean>
  source?: string | undefined
}>

/**
 * Pinia runs the setup once per store instance, so the offers share one user scope.
 */
const useUndoToasts = defineStore('removalUndoToasts', () => ({ user: useUserScope() }))

/** Shows the toast. Returns its id, or null when there is nothing to undo. */
export const offerRemovalUndo = (offer: UndoOffer): string | null => {
  // Both checks are needed: the count is what the text reports, while the undo request refers to
  // the removal by its operation ids.
  if (offer.count <= 0 || offer.receipt.opIds.length === 0) return null
  const { user } = useUndoToasts()
  const { t } = i18n.global

  const takeBack = async (): Promise<void> => {
    // Taken at the click and not when the toast appears. If the user signs out during the wait, a
    // failed undo shows nothing.
    const isSameUser = user.fence()
    if ((await offer.undoRemoval(buildUndoRequest(offer))) || !isSameUser()) return
    const logKey = 'mail.toast.removalUndoFailed'
    user.showToast({ tone: 'error', text: t('mail.toast.removalUndoFailed'), logKey })
  }

  const textKey = REMOVAL_TOASTS[offer.undo.kind]
  // The toast goes through the user scope, so it disappears at sign-out together with its undo
  // button.
  return user.showToast({
    text: t(textKey, { n: offer.count }),
    duration: REMOVAL_UNDO_TOAST_MS,
    logKey: textKey,
    action: { label: t('mail.toast.removalUndo'), onClick: takeBack },
  })
}

const buildUndoRequest = ({ undo, receipt, restoreItems, source }: UndoOffer): UndoRemovalRequest => {
  // The part that both scopes share. Below, a conversation adds `thread`, and single messages add
  // `items`.
  const request = { kind: undo.kind, opIds: receipt.opIds, source: source ?? 'toolbar' }
  if (undo.scope === 'thread') {
    const { threadId, sourceFolderId } = undo.thread
    // `||` also turns an empty folder id into null, which `??` would let through.
    return { ...request, thread: { threadId, restoreFolderId: sourceFolderId || null } }
  }
  // Messages without a known folder stay in the request with null, so its items match those of the
  // offer one to one.
  const items = restoreItems.map(({ emailId, restoreFolderId }) => ({
    emailId,
    restoreFolderId: restoreFolderId || null,
  }))
  return { ...request, items }
}
