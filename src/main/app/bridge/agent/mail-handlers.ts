// Saves and sends what the agent has written, and updates the mailbox on this device, because the user can have the
// same draft open. For IMAP accounts, only this device stores drafts and copies of messages that were just sent.

import { vedovudParamsToComposeData } from '#main/agent/agent-mail.ts'
import type { NativeAgentHomeService } from '#main/agent/home/home-service.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { removeCachedDraft } from '#main/mail/mailbox/drafts/draft-rows.ts'
import { upsertDraft } from '#main/mail/mailbox/drafts/draft-writes.ts'
import { captureAccountCacheLease } from '#main/mail/mailbox/leases.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import type { MailboxContext } from '#main/mail/mailbox/mailbox-context.ts'
import { runAfterDraftWrites } from '#main/mail/mailbox/sending/after-draft-writes.ts'
import { requeueDroppedSave } from '#main/mail/mailbox/sending/dropped-save.ts'
import { completeSendSuccess, prepareDirectSend } from '#main/mail/mailbox/sending/send.ts'
import { _emitEmailRemoved } from '#main/mail/mailbox/window-events.ts'
import { isOutcomeUnknown } from '#main/mail-api/sending/delivery-outcome.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type {
  VedovudDraftParams,
  VedovudDraftSaveResult,
  VedovudSendResult,
} from '#shared/types/agent-mail.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { requireAccount } from '../mail/mail-calls.ts'
import { answerAgent } from './answer-agent.ts'

export type AgentMailServices = Readonly<{
  nativeAgentHomeService: Pick<NativeAgentHomeService, 'sendVedovud' | 'upsertVedovudDraft'>
  mailService: MailService
}>

const log = getLogger('main')

export const agentMailHandlers = (services: AgentMailServices) =>
  answerAgent({
    vedovudSend: (_window, params) =>
      isImapAccountId(params?.accountId) || hasStoredDraft(services, params)
        ? sendWithDraft(services, params)
        : services.nativeAgentHomeService.sendVedovud(params),
    vedovudDraftUpsert: (_window, params) =>
      isImapAccountId(params?.accountId) ? saveOnDevice(services, params) : saveOnServer(services, params),
  })

const saveOnDevice = async (
  { mailService }: AgentMailServices,
  params: VedovudDraftParams,
): Promise<VedovudDraftSaveResult> => {
  await mailService.waitForOpening()
  const { accountEmail } = requireAccount(mailService, params.accountId)
  const { cache } = mailService.context
  // A draft that was sent or deleted elsewhere is saved under a new id, because the agent's card would take it for the
  // old one.
  const hasLeft = params.emailId && cache && !(await cache.getEmail(params.emailId))
  const present = hasLeft ? { ...params, emailId: null, draftId: null } : params
  const { emailId } = await upsertDraft(
    mailService.context,
    vedovudParamsToComposeData(present, accountEmail),
  )
  return { messageId: emailId }
}

const saveOnServer = async (
  { nativeAgentHomeService: home, mailService }: AgentMailServices,
  params: VedovudDraftParams,
): Promise<VedovudDraftSaveResult> => {
  const { accountId, email, emailId: knownId, draftId, fileKey, unansweredSave } = params
  // An earlier draft can be found only when the mailbox is open.
  if (unansweredSave) await mailService.waitForOpening()
  const { api, opsService: queue, cache } = mailService.context
  const save = (draft: VedovudDraftParams) => home.upsertVedovudDraft(draft, api.untilSleep())
  if (queue && knownId && draftId) {
    const cached = await cache?.getEmail(queue.resolveEmailId(knownId)).catch(() => null)
    const { threadId, conversationId, inReplyTo, references } = cached ?? {}
    const { includeOriginal } = params
    const message = {
      ...vedovudParamsToComposeData(params, email),
      includeOriginal,
      emailId: knownId,
      draftId,
    }
    return queue.uploadDraftAside(
      { ...message, threadId, conversationId, inReplyTo, references: references ?? undefined },
      ({ emailId = knownId, attachments }) => save({ ...params, emailId, attachments }),
    )
  }
  if (!queue || !fileKey || draftId) return save(params)
  const emailId = `${accountId} ${fileKey}`
  const messageOfDraft = (draft: VedovudDraftParams) => ({
    ...vedovudParamsToComposeData(draft, email),
    includeOriginal: draft.includeOriginal,
    emailId,
  })
  return queue.uploadNewDraftAside(
    messageOfDraft(params),
    foundId => save({ ...params, draftId: foundId }),
    unansweredSave && { data: messageOfDraft(unansweredSave.draft), since: unansweredSave.since },
  )
}

const hasStoredDraft = (
  { mailService }: AgentMailServices,
  { accountId, emailId }: VedovudDraftParams,
): boolean =>
  Boolean(emailId && accountId && mailService.context.opsService && mailService.getAccountEmail(accountId))

/**
 * Sends a message that is also in Drafts. A save that waits there must not bring it back, and it must not be sent a
 * second time from there.
 */
const sendWithDraft = async (
  { nativeAgentHomeService: home, mailService }: AgentMailServices,
  params: VedovudDraftParams,
): Promise<VedovudSendResult> => {
  await mailService.waitForOpening()
  const mailbox = mailService.context
  const { accountId, accountEmail } = requireAccount(mailService, params.accountId)
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  const message = await prepareDirectSend(mailbox, vedovudParamsToComposeData(params, accountEmail))
  const { emailId = null, draftId = null, replyToMessageId, forwardFromMessageId, attachments } = message
  let result: VedovudSendResult
  try {
    result = await home.sendVedovud({
      ...params,
      replyToMessageId,
      forwardFromMessageId,
      attachments,
      emailId,
      draftId,
    })
  } catch (error) {
    if (isCurrent() && !isOutcomeUnknown(error)) await requeueDroppedSave(mailbox, message)
    throw error
  }
  // If this were reported as a failure, the user would send the message again.
  if (isCurrent())
    await runAfterDraftWrites(mailbox, message, sent => closeDraft(mailbox, sent, result)).catch(error =>
      log.warn('[Bridge] nativeAgentVedovudSend IMAP cache finalise failed', { reason: error }),
    )
  return result
}

const closeDraft = async (
  mailbox: MailboxContext,
  sent: ComposeEmailData,
  { messageId = '' }: VedovudSendResult,
): Promise<void> => {
  const { accountId, emailId } = sent
  if (isImapAccountId(accountId)) await completeSendSuccess(mailbox, sent, { messageId, platform: 'imap' })
  // Outlook's copy in Sent may already have arrived under the draft's id.
  else if (emailId && (await mailbox.cache?.getEmail(emailId))?.isDraft)
    await removeCachedDraft(mailbox, emailId, accountId)
  if (!emailId) return
  await mailbox.opsService?.removeFailedSends(emailId, accountId)
  // Closes a composer that still shows the draft.
  _emitEmailRemoved(mailbox, accountId, emailId)
}
