// Builds the record with which the message is sent or scheduled.

import { computed } from 'vue'
import type { ComposeAttachmentRef, ComposeEmailData } from '#shared/types/compose.ts'
import type { createAttachmentList } from '../attachments/attachment-list.ts'
import type { ComposerContext } from '../composer-context.ts'
import { fromAddressForSend } from '../from-identities.ts'
import { buildRfcReplyHeaders, shouldPostToOutlookGroupConversation } from '../reply-headers.ts'
import { resolvePostGroupId } from '../reply-recipients.ts'
import { selectUserAttachments } from '../unedited-rule.ts'
import type { createFromIdentity } from './from-identity.ts'
import type { createWireBody } from './wire-body.ts'

type Needed = typeof createFromIdentity | typeof createWireBody | typeof createAttachmentList

export const createComposePayload = (composer: ComposerContext<Needed>) => {
  const { inputs, state, isReply, selectedAccount, actions } = composer

  /** The fields that place the message in its conversation. A forward starts a new one, also at a group. */
  const describeOrigin = (): Partial<ComposeEmailData> => {
    const { mode, originMail: origin } = inputs
    if (!origin || mode === 'new') return {}
    const conversation = { threadId: origin.threadId, conversationId: origin.conversationId }
    if (mode === 'forward') return { ...conversation, forwardFromMessageId: origin.id }
    const inGroup = { ...conversation, groupId: resolvePostGroupId(state, origin) }
    if (isReply.value)
      return {
        ...inGroup,
        ...buildRfcReplyHeaders(origin),
        replyToMessageId: origin.id,
        isReplyAll: mode === 'replyAll',
      }
    const { inReplyTo, references, replyToMessageId } = origin
    return { ...inGroup, inReplyTo, references: [...(references ?? [])], replyToMessageId }
  }

  /** Whether the message is posted to its Outlook group. A post reaches nobody whom the user has added. */
  const postsToGroupConversation = computed(() =>
    shouldPostToOutlookGroupConversation({
      mode: inputs.mode,
      selectedIsPrimary: actions.selectedFromOption.value?.isPrimary ?? true,
      replyToMessageId: inputs.originMail?.replyToMessageId,
      platform: selectedAccount.value?.platform,
      groupId: resolvePostGroupId(state, inputs.originMail),
      threadId: inputs.originMail?.threadId,
    }),
  )

  return {
    postsToGroupConversation,

    buildComposePayload(scheduledTime?: string): ComposeEmailData {
      actions.trackInlineWireAnomalies()
      const option = actions.selectedFromOption.value
      const postsToGroup = !scheduledTime && postsToGroupConversation.value
      const [body, attachments] = [actions.wireBody('send'), actions.attachmentsForPayload()]
      const placed = describeOrigin()
      return {
        accountId: state.fromAccountId ?? '',
        // Always names the chosen sender: a save with the former one can still be on its way, and the server would send
        // its draft from that one.
        fromAddress: actions.selectedFromAddress.value ?? fromAddressForSend(option, inputs.currentDraftId),
        fromIdentitySource: option?.source,
        groupKind: option?.groupKind ?? null,
        learnedOutcome: option?.learnedOutcome ?? null,
        deliveryMode: postsToGroup ? 'outlook_group_reply' : 'mailbox',
        to: [...state.to],
        cc: [...state.cc],
        bcc: [...state.bcc],
        subject: state.subject,
        body,
        contentType: 'html',
        references: [],
        ...placed,
        // A reply that is refused for its sender can be posted instead, so its pictures are marked too.
        attachments: placed.groupId && attachments ? markAutomaticPictures(attachments, body) : attachments,
        emailId: inputs.currentEmailId ?? undefined,
        draftId: inputs.currentDraftId ?? undefined,
        originalMessageId: inputs.currentEmailId ?? null,
        ...(scheduledTime && { scheduledTime }),
      }
    },
  }
}

/**
 * Marks the pictures that a post leaves out. They stay in the list, because a post that is undone or refused is a draft
 * again.
 */
const markAutomaticPictures = (
  attachments: readonly ComposeAttachmentRef[],
  body: string,
): readonly ComposeAttachmentRef[] => {
  const files = new Set(selectUserAttachments(attachments, body))
  return attachments.map(file => (files.has(file) ? file : { ...file, isLeftOutOfPost: true }))
}
