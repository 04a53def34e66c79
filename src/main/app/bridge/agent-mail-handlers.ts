// Saves and sends what the agent has written. Of an IMAP mailbox only this device keeps drafts and a copy of what was just
// sent, so both are settled here.

import { vedovudParamsToComposeData } from '#main/agent/agent-mail.ts'
import type { NativeAgentHomeService } from '#main/agent/home/home-service.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { upsertDraft } from '#main/mail/mailbox/drafts/draft-writes.ts'
import { captureAccountCacheLease } from '#main/mail/mailbox/leases.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import { afterDraftWrites } from '#main/mail/mailbox/sending/after-draft-writes.ts'
import { requeueDroppedSave } from '#main/mail/mailbox/sending/dropped-save.ts'
import { completeSendSuccess, prepareDirectSend } from '#main/mail/mailbox/sending/send.ts'
import { isOutcomeUnknown } from '#main/mail-api/sending/delivery-outcome.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { messageOf } from '#shared/outside-values.ts'
import type {
  VedovudDraftParams,
  VedovudDraftSaveResult,
  VedovudSendResult,
} from '#shared/types/agent-mail.ts'
import { answerLogged } from './answer-logged.ts'
import { requireAccount } from './mail/mail-calls.ts'
import type { HandlersOf } from './registrar.ts'

/**
 * Names just the two calls made here, so an object with these two functions and a mail service is
 * enough.
 */
export type AgentMailServices = Readonly<{
  nativeAgentHomeService: Pick<NativeAgentHomeService, 'sendVedovud' | 'upsertVedovudDraft'>
  mailService: MailService
}>

const log = getLogger('main')

/**
 * Each call is routed by its account id. An IMAP account is served by the functions below, which
 * work on the local mailbox. The remaining ids go to the home service, and a request without
 * params is tested as an undefined id.
 */
export const agentMailHandlers = (services: AgentMailServices) =>
  ({
    vedovudSend: (_window, params) =>
      answerLogged('nativeAgent', 'vedovudSend', () =>
        isImapAccountId(params?.accountId)
          ? sendFromImap(services, params)
          : services.nativeAgentHomeService.sendVedovud(params),
      ),
    vedovudDraftUpsert: (_window, params) =>
      answerLogged('nativeAgent', 'vedovudDraftUpsert', () =>
        isImapAccountId(params?.accountId) ? saveOnDevice(services, params) : saveOnServer(services, params),
      ),
  }) satisfies Partial<HandlersOf<'nativeAgent'>>

/**
 * Writes the draft into the mailbox of this device and answers with the id under which it was
 * stored. The home service is not involved.
 */
const saveOnDevice = async (
  { mailService }: AgentMailServices,
  params: VedovudDraftParams,
): Promise<VedovudDraftSaveResult> => {
  // The account is looked up in the mailbox, so the lookup has to come after the opening.
  await mailService.waitForOpening()
  const { accountEmail } = requireAccount(mailService, params.accountId)
  const message = vedovudParamsToComposeData(params, accountEmail)
  const { emailId } = await upsertDraft(mailService.context, message)
  return { messageId: emailId }
}

/**
 * Saves through the home service. A draft that has no id yet but belongs to a file goes through
 * the queue, which can look for an earlier copy first.
 */
const saveOnServer = async (
  { nativeAgentHomeService: home, mailService }: AgentMailServices,
  params: VedovudDraftParams,
): Promise<VedovudDraftSaveResult> => {
  const { accountId, email, draftId, fileKey, unansweredSave } = params
  // The mailbox may still open, and only then an earlier draft can be looked for.
  if (unansweredSave) await mailService.waitForOpening()
  // Read after the wait above, so that a queue that came with the opening is seen.
  const queue = mailService.context.opsService
  // With a draft id there is nothing to look for, and without a queue or a file key there is
  // nothing to look with. In these cases the save goes straight to the server.
  if (!queue || !fileKey || draftId) return home.upsertVedovudDraft(params)
  // Built from account and file alone, so repeated saves of one file carry the same id: account
  // "a1" and file "k" give "a1 k".
  const emailId = `${accountId} ${fileKey}`
  const messageOfDraft = (draft: VedovudDraftParams) => ({
    ...vedovudParamsToComposeData(draft, email),
    includeOriginal: draft.includeOriginal,
    emailId,
  })
  // The callback does the actual save, with the draft id it receives in place of the missing one.
  // The last argument is set only after a save that got no answer, and holds what was sent then
  // and since when.
  return queue.uploadNewDraftAside(
    messageOfDraft(params),
    foundId => home.upsertVedovudDraft({ ...params, draftId: foundId }),
    unansweredSave && { data: messageOfDraft(unansweredSave.draft), since: unansweredSave.since },
  )
}

/**
 * Prepares the message, sends it and then settles the local copy. A failed send rejects, while a
 * failure of the local work after a successful send is only logged.
 */
const sendFromImap = async (
  { nativeAgentHomeService: home, mailService }: AgentMailServices,
  params: VedovudDraftParams,
): Promise<VedovudSendResult> => {
  await mailService.waitForOpening()
  const mailbox = mailService.context
  const { accountId, accountEmail } = requireAccount(mailService, params.accountId)
  // Taken before the message is prepared and sent, so that later checks cover this whole time.
  // Once it no longer holds, the local mailbox is left alone.
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  const message = await prepareDirectSend(mailbox, vedovudParamsToComposeData(params, accountEmail))
  // An id that the prepared message does not have is sent as null, not left out.
  const { emailId = null, draftId = null, replyToMessageId, forwardFromMessageId, attachments } = message
  let result: VedovudSendResult
  try {
    // The params are spread first, so the prepared values replace those of the request.
    result = await home.sendVedovud({
      ...params,
      replyToMessageId,
      forwardFromMessageId,
      attachments,
      emailId,
      draftId,
    })
  } catch (error) {
    // If the outcome is unknown, the message may have been delivered, so its save is not queued
    // again. The caller gets the error in both cases.
    if (isCurrent() && !isOutcomeUnknown(error)) await requeueDroppedSave(mailbox, message)
    throw error
  }
  // Reported as failed, the message would be sent a second time.
  if (isCurrent())
    await afterDraftWrites(mailbox, message, sent =>
      completeSendSuccess(mailbox, sent, { messageId: result.messageId ?? '', platform: 'imap' }),
    ).catch(error =>
      log.warn(`[Bridge] nativeAgentVedovudSend IMAP cache finalise failed reason:${messageOf(error)}`),
    )
  // Reached even if the local work failed or was skipped, because the message itself has been
  // sent.
  return result
}
