// What a host reads when it saves the message as a draft.

import type { ComposeDraftSnapshot } from '#shared/types/compose.ts'
import type { ComposerContext } from '../composer-context.ts'

export const createDraftSnapshot = ({
  inputs,
  state,
  editor,
  aiWrite,
  recipientsOf,
  actions,
}: ComposerContext<'syncBody'>) => ({
  syncBody(): void {
    if (editor.value) state.body = aiWrite.serializeBody(editor.value)
  },

  snapshot(): ComposeDraftSnapshot {
    actions.syncBody()
    return {
      mode: inputs.mode,
      accountId: state.fromAccountId ?? '',
      selfAddrs: [...(state.sessionSelfAddrs ?? [])],
      to: recipientsOf('to'),
      cc: recipientsOf('cc'),
      bcc: recipientsOf('bcc'),
      subject: state.subject,
      body: state.body,
      originMessageId: inputs.originMail?.id ?? null,
    }
  },
})
