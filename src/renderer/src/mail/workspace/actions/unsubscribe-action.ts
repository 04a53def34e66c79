import { computed } from 'vue'
import { useUnsubscribe } from '../../unsubscribe.ts'
import type { WorkspaceContext } from '../workspace-context.ts'

export const createUnsubscribeAction = ({ store, actions }: WorkspaceContext<'requestComposeTo'>) => {
  const { isUnsubscribing, unsubscribeFromEmail } = useUnsubscribe((address, fill) =>
    actions.requestComposeTo(address, fill),
  )
  return {
    /** These two are for the open message. */
    unsubscribeInFlight: computed(() => isUnsubscribing(store.detail?.id)),
    async onUnsubscribe(): Promise<void> {
      const email = store.detail
      const accountId = email?.accountId || store.selection?.accountId
      if (email?.unsubscribe && accountId) await unsubscribeFromEmail({ emailId: email.id, accountId })
    },
  }
}
