// Sends what the agent has written. Of an IMAP mailbox only this device keeps the local copy, so its draft and its Sent row
// are settled here.

import { vedovudParamsToComposeData } from '#main/agent/agent-mail.ts'
import type { NativeAgentHomeService } from '#main/agent/home/home-service.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { captureAccountCacheLease } from '#main/mail/mailbox/leases.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import { afterDraftWrites } from '#main/mail/mailbox/sending/after-draft-writes.ts'
import { requeueDroppedSave } from '#main/mail/mailbox/sending/dropped-save.ts'
import { completeSendSuccess, prepareDirectSend } from '#main/mail/mailbox/sending/send.ts'
import { isOutcomeUnknown } from '#main/mail-api/sending/delivery-outcome.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { VedovudDraftParams, VedovudSendResult } from '#shared/types/agent-mail.ts'
import { answerLogged } from './answer-logged.ts'
import { requireAccount } from './mail/mail-calls.ts'
import type { HandlersOf } from './registrar.ts'

/**
 * Sending needs one call of the home service, so a caller can pass an object with just that.
 */
export type AgentSendServices = Readonly<{
  nativeAgentHomeService: Pick<NativeAgentHomeService, 'sendVedovud'>
  mailService: MailService
}>

const log = getLogger('main')

/**
 * Chooses the way by account id: IMAP goes through the local mailbox, and everything else straight
 * to the home service. Both ways run inside answerLogged under the same operation name.
 */
export const agentSendHandler = (services: AgentSendServices) =>
  ({
    vedovudSend: (_window, params) =>
      answerLogged('nativeAgent', 'vedovudSend', () =>
        isImapAccountId(params?.accountId)
          ? sendFromImap(services, params)
          : services.nativeAgentHomeService.sendVedovud(params),
      ),
  }) satisfies Partial<HandlersOf<'nativeAgent'>>

/**
 * Runs in a fixed order: open the mailbox, find the account, prepare the message, send it, settle
 * the local copy. Only the steps up to the send can make the call fail, since later errors are
 * caught and logged.
 */
const sendFromImap = async (
  { nativeAgentHomeService: home, mailService }: AgentSendServices,
  params: VedovudDraftParams,
): Promise<VedovudSendResult> => {
  // Must come first, because the account is looked up in the opened mailbox.
  await mailService.waitForOpening()
  const mailbox = mailService.context
  const { accountId, accountEmail } = requireAccount(mailService, params.accountId)
  // Captured ahead of the slow steps. The check is repeated after the send, and if it fails then,
  // neither the draft nor the sent copy is touched.
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  const message = await prepareDirectSend(mailbox, vedovudParamsToComposeData(params, accountEmail))
  // A missing id becomes null, so the home service receives both fields in every case.
  const { emailId = null, draftId = null } = message
  let result: VedovudSendResult
  try {
    result = await home.sendVedovud({ ...params, emailId, draftId })
  } catch (error) {
    // A save is queued again only when the send is known to have failed. With an unknown outcome
    // the message may already be with its recipient.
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
  // The window gets the server's answer whether or not the local copy could be settled.
  return result
}
