/*
 * Unsubscribes the user from the sender of the open message. If the list wants a letter, the
 * callback looks at the screen again at that moment: it opens the composer directly, or leaves the
 * same `write` to an offer.
 */
import { computed } from 'vue'
import { snapshotContext } from '#renderer/core/keymap/contexts.ts'
import { isOverlayOpen } from '#renderer/core/overlay-contexts.ts'
import { useUnsubscribe } from '../../unsubscribe.ts'
import type { createComposeRequests } from '../drafts/compose-requests.ts'
import type { WorkspaceContext } from '../workspace-context.ts'

export const createUnsubscribeAction = ({
  store,
  isShown,
  actions,
}: WorkspaceContext<typeof createComposeRequests>) => {
  const { isUnsubscribing, unsubscribeFromEmail, offerLetter } = useUnsubscribe()

  return {
    /** True while the user is being unsubscribed from the sender of the open message. */
    unsubscribeInFlight: computed(() => isUnsubscribing(store.detail?.id)),
    async onUnsubscribe(): Promise<void> {
      // Kept from before the wait, since another message may be open when the callback runs.
      const email = store.detail
      const accountId = email?.accountId || store.selection?.accountId
      if (!email?.unsubscribe || !accountId) return
      await unsubscribeFromEmail({ emailId: email.id, accountId }, (address, fill) => {
        const write = () => actions.requestComposeTo(address, fill)
        // Another mode or an overlay hides the message although it is still the open one.
        const isCovered = !isShown.value || isOverlayOpen(snapshotContext())
        if (store.detail?.id === email.id && !isCovered) write()
        else offerLetter(email.from, write)
      })
    },
  }
}
