// Hands a conversation of the writing panel over to the agent, for a host that has one.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { ComposerContext } from '../../composer-context.ts'
import type { createFromIdentity } from '../../message/from-identity.ts'
import { buildAiWriteAgentHandoff } from '../panel/agent-handoff.ts'
import type { AiWritePanelState } from '../panel-state.ts'

export const createAiWriteAgentHandoff = (composer: ComposerContext<typeof createFromIdentity>) => {
  const { inputs, emit, state, editor, aiSession, selectedAccount, recipientsOf, actions } = composer
  return {
    handleAiWriteContinueInAgent(panel: AiWritePanelState): void {
      // A host that did not ask for the handover never gets the event, and without an editor there
      // is no body to hand over.
      if (!inputs.allowAgentHandoff || !editor.value) return
      // The address chosen for sending goes before that of the account; with neither, it is an
      // empty string. The body comes from the session and not from the element, which also
      // contains the panel while that is open.
      const draft = {
        from: actions.selectedFromAddress.value || selectedAccount.value?.email || '',
        to: recipientsOf('to'),
        cc: recipientsOf('cc'),
        bcc: recipientsOf('bcc'),
        subject: state.subject,
        bodyHtml: aiSession.serializeBody(),
      }
      // The handoff may come back empty, and then the host hears nothing.
      const handoff = buildAiWriteAgentHandoff(draft, panel, i18n.global.t)
      if (handoff) emit('continue-in-agent', handoff)
    },
  }
}
