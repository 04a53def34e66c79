import { useUnsubscribe } from '../../unsubscribe.ts'
import type { WorkspaceContext } from '../workspace-context.ts'

export const createUnsubscribeAction = ({ store, actions }: WorkspaceContext<'requestComposeTo'>) => {
  const { unsubscribeInFlight, unsubscribeFromEmail } = useUnsubscribe((address, fill) =>
    actions.requestComposeTo(address, fill),
  )
  return {
    unsubscribeInFlight,

    /** For the open message. */
    async onUnsubscribe(): Promise<void> {
      const email = store.detail
      const accountId = email?.accountId || store.selection?.accountId
      if (email?.unsubscribe && accountId) await unsubscribeFromEmail({ emailId: email.id, accountId })
    },
  }
}
