/*
 * Guards the send check in two ways. A review is decided at once from state that is already held,
 * because the user is waiting to send; work on the rules looks the user up first and is only for
 * internal users. Failures of a review go through `sendCheckFail` to keep their code, while the
 * other calls use `answer`.
 */
import type { SendCheckService } from '#main/ai/send-check/service.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import type { AuthService } from '#main/session/auth-service.ts'
import type { UserInfoService } from '#main/session/profile/user-profile.ts'
import { resolveDogfoodPref } from '#shared/config/preference-keys.ts'
import { SendCheckError } from '#shared/send-check/errors.ts'
import { answer, ok } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'
import { sendCheckFail } from '../service-failures.ts'

export type SendCheckServices = Readonly<{
  sendCheck: SendCheckService
  auth: Pick<AuthService, 'getSessionId'>
  userInfo: Pick<UserInfoService, 'getSendCheckGate' | 'getUserCenterInfo'>
  config: Pick<UserConfigStore, 'getDogfoodPrefs'>
  mailService: Pick<MailService, 'isOnline'>
}>

export const sendCheckHandlers = (services: SendCheckServices) => {
  const { sendCheck } = services
  return {
    // The conditions stand inside the `try` block, so a refusal gets its code the same way as a
    // failure of the review.
    async review(_window, requestId, input, model) {
      try {
        refuseUnlessEnabled(services)
        // Otherwise the message would wait until the request times out.
        if (!services.mailService.isOnline()) throw new SendCheckError('network')
        // The `await` keeps a rejected review inside this `try` block.
        return ok(await sendCheck.review(requestId, input, model))
      } catch (error) {
        return sendCheckFail(error)
      }
    },
    // Has no condition, so a running review can be cancelled even after the check has been
    // switched off.
    cancel: (_window, requestId) => answer(() => sendCheck.cancel(requestId)),
    getRules: () => manageSendCheckRules(services, () => sendCheck.getRules()),
    saveRules: (_window, settings) => manageSendCheckRules(services, () => sendCheck.saveRules(settings)),
    previewRule: (_window, requestId, request) =>
      manageSendCheckRules(services, () => sendCheck.previewRule(requestId, request)),
    simulation: (_window, requestId, request) =>
      manageSendCheckRules(services, () => sendCheck.simulation(requestId, request)),
  } satisfies HandlersOf<'sendCheck'>
}

/** Throws unless the check is enabled. Called while the user presses Send, so it never waits for the network. */
const refuseUnlessEnabled = ({ auth, userInfo, config }: SendCheckServices): void => {
  // The order decides the code: a signed-out user gets `authentication` even when the gate is
  // unknown as well.
  if (!auth.getSessionId()) throw new SendCheckError('authentication')
  const gate = userInfo.getSendCheckGate()
  if (gate === 'unknown') throw new SendCheckError('unavailable')
  // The preference can only narrow the gate: a disabled gate refuses even a user who has switched
  // the check on.
  const isWanted = resolveDogfoodPref(config.getDogfoodPrefs(), 'vedovud-send-check-enabled')
  if (gate === 'disabled' || !isWanted) throw new SendCheckError('notEnabled')
}

/** Binds the request to the user who has made it: after a sign-out, nothing happens for the next one. */
const manageSendCheckRules = <Result>({ auth, userInfo }: SendCheckServices, work: () => Promise<Result>) =>
  answer(async () => {
    // Must be read before the lookup, or a user who signs in meanwhile would pass as the one who
    // asked.
    const sessionId = auth.getSessionId()
    const info = await userInfo.getUserCenterInfo()
    // Missing user info counts as not internal. The three reasons share one message, so the caller
    // cannot tell them apart.
    if (!sessionId || auth.getSessionId() !== sessionId || info?.isDogfood !== true)
      throw new Error('send_check_not_enabled')
    return work()
  })
