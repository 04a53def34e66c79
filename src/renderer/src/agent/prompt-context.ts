// Describes in a prompt which e-mail it is about.

import { platformOfMessageId } from '#shared/mail/message-ids.ts'
import type { TodoMeta } from '#shared/types/agent-todo.ts'
import { anchorsLine } from './context/anchors.ts'
import type { AgentEmailReference, EmailAttachmentRef } from './session/types.ts'

type Reference = Omit<EmailAttachmentRef, 'threadContext'>

/** Returns null for a to-do without a message. */
export const buildEmailAttachment = (meta: TodoMeta): Reference | null => {
  const reference = trimReference(meta)
  return reference.messageId ? reference : null
}

/** Converts an e-mail from the output of the agent's commands. */
export const emailPayloadToRef = (
  payload: Partial<
    Pick<AgentEmailReference, 'subject' | 'from' | 'message_id' | 'thread_id' | 'platform' | 'account_email'>
  >,
): Reference =>
  trimReference({
    ...payload,
    messageId: payload.message_id,
    threadId: payload.thread_id,
    accountEmail: payload.account_email,
  })

/** Returns the stated provider, or else the one that the id belongs to. Empty if both are unknown. */
export const referencePlatform = (stated: string | undefined, messageId: string): string =>
  stated?.trim() || platformOfMessageId(messageId) || ''

/** Appends the ids of the e-mail that the prompt does not contain yet. */
export const ensureAgentPromptAnchors = (prompt: string, reference: Partial<EmailAttachmentRef>): string => {
  const missing = [
    ['message_id', reference.messageId],
    ['thread_id', reference.threadId],
    ['account_email', reference.accountEmail],
    ['platform', reference.platform],
  ].flatMap(([name = '', value = '']) =>
    value.trim() && !prompt.includes(value.trim()) ? [[name, value.trim()] as const] : [],
  )
  return missing.length > 0 ? `${prompt}\n${anchorsLine(missing)}` : prompt
}

const trimReference = (given: Partial<Reference>): Reference => {
  const messageId = given.messageId?.trim() ?? ''
  return {
    subject: given.subject?.trim() ?? '',
    from: given.from?.trim() ?? '',
    messageId,
    threadId: given.threadId?.trim() ?? '',
    platform: referencePlatform(given.platform, messageId),
    accountEmail: given.accountEmail?.trim() ?? '',
  }
}
