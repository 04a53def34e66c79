// The place of the composer, and how other windows and screens ask for it.

import { messageOf } from '#shared/outside-values.ts'
import type { ReplyRequest, WorkspaceContext } from './workspace-context.ts'

export const createComposerSlot = ({ store, state, shell, mail, log }: WorkspaceContext) => ({
  /** Whatever takes the reading pane over calls this first. */
  stashComposer(): void {
    state.composer = null
  },

  requestComposeTo(address: string): void {
    shell.activeMode.value = 'mail'
    store.pendingCompose = { mode: 'new', prefillTo: [address] }
  },

  async replyFromDetachedWindow({ emailId, accountId, mode }: ReplyRequest): Promise<void> {
    shell.activeMode.value = 'mail'
    try {
      const { email } = await mail.openEmail({ emailId, accountId, conversationView: false })
      store.pendingReply = { mode, origin: email }
    } catch (error) {
      log.error(`[MailWorkspace] replyToEmail relay failed email_id:${emailId} reason:${messageOf(error)}`)
    }
  },
})
