// Names the group post from which a file has to be copied.

import { deriveGroupAttachmentParams } from '#renderer/mail/group-read.ts'
import type { GroupAttachmentParams } from '#shared/mail/attachment-url.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'

type OriginGroupFields = Pick<
  ComposeAttachmentRef,
  'originGroupId' | 'originGroupConversationId' | 'originGroupPostId'
>

/** Empty for a message that is no group post. */
export const originGroupFields = (
  ...[origin, attachment]: Parameters<typeof deriveGroupAttachmentParams>
): OriginGroupFields => {
  const group = deriveGroupAttachmentParams(origin, attachment)
  if (!group) return {}
  return {
    originGroupId: group.groupId,
    originGroupConversationId: group.conversationId,
    originGroupPostId: group.postId,
  }
}

/** The same fields in the form in which the address of an inline picture carries them. */
export const originGroupUrlParams = ({
  originGroupId: groupId,
  originGroupConversationId: conversationId,
  originGroupPostId: postId,
}: OriginGroupFields): GroupAttachmentParams | null =>
  groupId && conversationId && postId ? { groupId, conversationId, postId } : null
