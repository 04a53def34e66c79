// What places a reply in the conversation that it answers.

import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { isPlaceholderMessageIdToken } from '#shared/mail/message-ids.ts'
import { listOf, textOf } from '#shared/outside-values.ts'
import type { ComposerMode } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'

export type ReplyHeaders = Readonly<{ inReplyTo: string | null; references: readonly string[] }>

type GroupConversationContext = Readonly<{
  mode: ComposerMode
  selectedIsPrimary: boolean
  replyToMessageId?: string | null | undefined
  platform?: string | null | undefined
  groupId?: string | null | undefined
  threadId?: string | null | undefined
}>

export const buildRfcReplyHeaders = (
  origin: Pick<EmailRow, 'messageId' | 'references'> | null | undefined,
): ReplyHeaders => {
  const messageId = textOf(origin?.messageId).trim()
  const ancestry = [...listOf(origin?.references), messageId].map(id => textOf(id).trim())
  return {
    inReplyTo: isPlaceholderMessageIdToken(messageId) ? null : messageId,
    references: [...new Set(ancestry)].filter(id => !isPlaceholderMessageIdToken(id)),
  }
}

/**
 * Whether a reply is posted to its Outlook group. A post always bears the user's own address, so a reply from an alias
 * leaves as ordinary mail.
 */
export const shouldPostToOutlookGroupConversation = (context: GroupConversationContext): boolean => {
  const { mode, replyToMessageId, platform, selectedIsPrimary, groupId, threadId } = context
  const isReply = mode === 'reply' || mode === 'replyAll' || (mode === 'draft' && Boolean(replyToMessageId))
  return (
    isReply && canonicalPlatform(platform) === 'outlook' && selectedIsPrimary && Boolean(groupId && threadId)
  )
}
