// Describes the message for a host that saves it as a draft.

import type { ComposeDraftSnapshot } from '#shared/types/compose.ts'
import type { createAttachmentList } from '../attachments/attachment-list.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { RecipientField } from '../recipients/chip-moves.ts'
import type { createFromIdentity } from './from-identity.ts'
import type { createWireBody } from './wire-body.ts'

type Needed = typeof createAttachmentList | typeof createFromIdentity | typeof createWireBody

export const createDraftSnapshot = (composer: ComposerContext<Needed>) => {
  const { inputs, state, recipientRows, recipientsOf, actions } = composer
  const openNamesIn = (field: RecipientField) =>
    (recipientRows[field].value?.openName ?? '').split('; ').filter(Boolean)
  return {
    /** The message as plain data, which the host passes to the main process. */
    snapshot(): ComposeDraftSnapshot {
      actions.trackInlineWireAnomalies()
      const fromAddress = actions.selectedFromAddress.value
      const attachments = actions.attachmentsForPayload()
      return {
        mode: inputs.mode,
        accountId: state.fromAccountId ?? '',
        ...(fromAddress && { fromAddress }),
        selfAddrs: [...(state.sessionSelfAddrs ?? actions.identityCtx.value.selfAddrs)],
        to: [...recipientsOf('to')],
        cc: [...recipientsOf('cc')],
        bcc: [...recipientsOf('bcc')],
        openNames: { to: openNamesIn('to'), cc: openNamesIn('cc'), bcc: openNamesIn('bcc') },
        subject: state.subject,
        body: actions.wireBody('draft'),
        ...(attachments && { attachments }),
        originMessageId: inputs.originMail?.id ?? null,
      }
    },

    /**
     * Turns typed recipients into chips before the last save. What the assistant only proposes is not the user's yet,
     * and stays out.
     */
    flushPendingForClose(): void {
      for (const row of Object.values(recipientRows)) row.value?.flush()
    },
  }
}
