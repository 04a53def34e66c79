// Hands the open message, or a question about the one that is being written, over to the assistant.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { AgentComposerHandoff, AgentSeedRequest } from '#renderer/core/ports/agent-dock.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { buildEmailThreadContext } from '../agent-email-context.ts'
import type { createAgentContext } from './agent-context.ts'
import type { createColumnLayout } from './column-layout.ts'
import type { WorkspaceContext } from './workspace-context.ts'

type Context = WorkspaceContext<typeof createAgentContext | typeof createColumnLayout>

export const createAgentHandoffs = ({ store, dock, agentAttach, actions }: Context) => {
  const { t } = i18n.global

  // Stores the request in the mail slot first and then makes sure that the dock is open. Without a
  // dock nothing happens.
  const seedDock = (seed: AgentSeedRequest): void => {
    if (!dock) return
    dock.seed('mail', seed)
    dock.slots.mail.telemetrySource = 'email_detail'
    // A toggle would close a dock that is open. As the user's own toggle it would also report an
    // attachment and overwrite the source set above; the callers report their own events.
    if (!dock.slots.mail.open) actions.onToggleMailAgent({ userInitiated: false })
  }

  return {
    canAttachToAgent: agentAttach !== null,

    onSummarizeEmail(): void {
      const email = actions.describeOpenEmail()
      if (!email) return
      seedDock({
        text: t('mail.detail.summarizePrompt'),
        displayText: t('mail.detail.summarizeCommand'),
        email,
      })
      track('mail_summarize_clicked', { source: 'email_detail', platform: email.platform })
    },

    onAgentAttach(): void {
      const email = actions.describeOpenEmail()
      // The second check is for the type: without a detail there is no description either.
      if (!email || !store.detail) return
      track('mail_agent_attach', { source: 'email_detail', platform: email.platform })
      const members = threadContextMembers(store.detail, store.thread ?? [])
      agentAttach?.attachEmail(email, buildEmailThreadContext(store.detail, members))
    },

    continueAiWriteInAgent(handoff: AgentComposerHandoff): void {
      // A send check hands itself over whole, to be continued. Other handoffs only fill in a title
      // and their context.
      const isSendCheck = handoff.kind === 'send-check'
      seedDock({
        text: handoff.question,
        ...(isSendCheck
          ? { continuation: handoff }
          : { prefill: { kind: 'ai-write', title: handoff.title, content: handoff.context } }),
      })
      track('mail_agent_attach', { source: isSendCheck ? 'send_check' : 'ai_write' })
    },
  }
}

/** The messages to describe. The loaded conversation may still be that of the message before. */
const threadContextMembers = (email: EmailRow, thread: readonly EmailRow[]): readonly EmailRow[] => {
  const key = keyOf(email)
  // With message B of thread t2 open and thread t1 still loaded, no member matches and B is
  // described alone. A message without a key cannot be compared, so the loaded conversation is
  // taken.
  const belongs = !key || thread.some(member => keyOf(member) === key || member.id === email.id)
  // An empty conversation also gives the message itself, so the result has at least one member.
  return belongs && thread.length > 0 ? thread : [email]
}

/**
 * The thread id wins over the conversation id; an empty string means that there is neither.
 */
const keyOf = ({ threadId, conversationId }: EmailRow): string => threadId || conversationId || ''
