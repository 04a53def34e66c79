// The record with which the message is sent, or scheduled.

import { computed } from 'vue'
import { addressSet } from '#shared/mail/addresses.ts'
import { listOf } from '#shared/outside-values.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { ComposerContext } from '../composer-context.ts'
import { fromAddressForSend } from '../from-identities.ts'
import { RECIPIENT_FIELDS } from '../recipients/chip-moves.ts'
import { buildRfcReplyHeaders, shouldPostToOutlookGroupConversation } from '../reply-headers.ts'
import { withoutGivenPictures } from '../unedited-rule.ts'

type Needed =
  | 'selectedFromOption'
  | 'postsToGroupConversation'
  | 'trackInlineWireAnomalies'
  | 'wireBody'
  | 'attachmentsForPayload'

export const createComposePayload = (composer: ComposerContext<Needed>) => {
  const { inputs, state, isReply, selectedAccount, actions } = composer

  /** Compared with the answered message; with its own people, when it is a draft that was opened again. */
  const hasAddedPeople = (): boolean => {
    const { from, replyTo, to, cc } = inputs.originMail ?? {}
    const known = addressSet([from, ...[replyTo ?? []].flat(), ...listOf(to), ...listOf(cc)])
    return !addressSet(RECIPIENT_FIELDS.flatMap(field => state[field])).isSubsetOf(known)
  }

  /** What places the message in its conversation. A forward starts anew, also at a group. */
  const describeOrigin = (): Partial<ComposeEmailData> => {
    const { mode, originMail: origin } = inputs
    if (!origin || mode === 'new') return {}
    const conversation = { threadId: origin.threadId, conversationId: origin.conversationId }
    if (mode === 'forward') return { ...conversation, forwardFromMessageId: origin.id }
    const inGroup = { ...conversation, groupId: origin.groupId }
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

  return {
    /** The user then writes as a member of an Outlook group. A post reaches nobody whom the user has added. */
    postsToGroupConversation: computed(
      () =>
        shouldPostToOutlookGroupConversation({
          mode: inputs.mode,
          selectedIsPrimary: actions.selectedFromOption.value?.isPrimary ?? true,
          replyToMessageId: inputs.originMail?.replyToMessageId,
          platform: selectedAccount.value?.platform,
          groupId: inputs.originMail?.groupId,
          threadId: inputs.originMail?.threadId,
        }) && !hasAddedPeople(),
    ),

    buildComposePayload(scheduledTime?: string): ComposeEmailData {
      actions.trackInlineWireAnomalies()
      const option = actions.selectedFromOption.value
      const postsToGroup = !scheduledTime && actions.postsToGroupConversation.value
      const [body, attachments] = [actions.wireBody('send'), actions.attachmentsForPayload()]
      return {
        accountId: state.fromAccountId ?? '',
        fromAddress: fromAddressForSend(option, inputs.currentDraftId),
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
        ...describeOrigin(),
        // A post holds no files, and is refused with any.
        attachments: postsToGroup && attachments ? withoutGivenPictures(attachments, body) : attachments,
        emailId: inputs.currentEmailId ?? undefined,
        draftId: inputs.currentDraftId ?? undefined,
        originalMessageId: inputs.currentEmailId ?? null,
        ...(scheduledTime && { scheduledTime }),
      }
    },
  }
}
