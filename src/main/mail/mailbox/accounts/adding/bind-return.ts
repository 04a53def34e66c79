// Ends a bind when the consent comes home: by link, usually twice, and by the status poll. The first arrival redeems
// its claim; the others are stale.

import { parseAttemptId } from '#main/session/bind/add-mailbox-attempt.ts'
import { OauthBindRefusedError } from '#main/session/bind/bind-errors.ts'
import { bindCodeFingerprint, type PendingBindFlow } from '#main/session/bind/bind-flow.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'
import { checkedCode } from '#shared/telemetry/values.ts'
import { captureSessionLease } from '../../leases.ts'
import type { MailboxContext } from '../../mailbox-context.ts'
import { refreshAccountsFromServer } from '../refresh.ts'
import { wasAbandoned } from './adding-state.ts'
import type { BindAnswer, BindOutcome, BindSource } from './bind-outcome.ts'
import { providerOfServerName } from './bind-providers.ts'

type BindReturn = BindAnswer & Readonly<{ source: BindSource; namedAttemptId: number | undefined }>

type Verdict = Omit<BindOutcome, 'provider'>

export const completeBindFlow = async (
  mailbox: MailboxContext,
  answer: BindAnswer,
  source: BindSource = 'deeplink',
): Promise<BindOutcome> => {
  const { adding, log } = mailbox
  const isSameSession = captureSessionLease(mailbox)
  const namedAttemptId = parseAttemptId(answer.clientRef)
  const back = { ...answer, source, namedAttemptId }
  const pollSettlement = findPollSettlement(mailbox, back)
  const dropReason = findDropReason(mailbox, back)
  if (dropReason) {
    log.info('addAccount bind_complete', { dropped: dropReason, attempt: namedAttemptId })
    return staleOutcome(back)
  }

  const outcome = await _settleBindReturn(mailbox, back)
  if (outcome.stale || !isSameSession()) return { ...outcome, stale: true }
  const { attemptId } = outcome
  const hasLanded = adding.landedAttempts.has(attemptId)
  // A success is never withheld: it is what makes the new account appear.
  const isLateFailure = hasLanded && !outcome.ok
  if (isLateFailure || pollSettlement) {
    const reason = isLateFailure ? 'attempt_already_stood_down' : 'poll_already_settled'
    log.info('addAccount bind_complete', { withheld: reason, attempt: attemptId })
    return { ...outcome, stale: true }
  }
  return {
    ...outcome,
    ...(hasLanded && { terminalAlreadyReported: true }),
    ...(adding.funnelClosedAttempts.has(attemptId) && { funnelAlreadyClosed: true }),
  }
}

/**
 * Ends an attempt with what the poll has brought. Never rejects: the deadline still reports an attempt that could not
 * be settled.
 */
export const _completeBindFromPoll = async (
  mailbox: MailboxContext,
  attemptId: number,
  answer: BindAnswer,
): Promise<void> => {
  const { adding, log } = mailbox
  // The claim is dropped, because redeeming it into a newer flow would spend the wrong verifier.
  if (adding.bindFlow.pending?.attemptId !== attemptId)
    return log.info('addAccount bind_poll result=stale', { attempt: attemptId })
  try {
    const outcome = await completeBindFlow(mailbox, { ...answer, clientRef: String(attemptId) }, 'poll')
    if (outcome.stale) return
    if (adding.oauthBindSettle) adding.oauthBindSettle(outcome)
    else log.error('addAccount bind_poll settle_handler_missing', { attempt: attemptId })
  } catch (error) {
    log.warn('addAccount bind_poll settle_failed', { attempt: attemptId, reason: safeMessageOf(error) })
  }
}

const findPollSettlement = ({ adding: { bindFlow } }: MailboxContext, back: BindReturn) =>
  back.source === 'deeplink' && !bindFlow.pending && back.namedAttemptId !== undefined
    ? bindFlow.pollSettlement(back.namedAttemptId)
    : null

/**
 * Returns why an arrival is dropped. A foreign claim under the id of a settled attempt is not: posting it uses it up.
 */
const findDropReason = (mailbox: MailboxContext, back: BindReturn): string | undefined => {
  const { adding } = mailbox
  const { bindCode, namedAttemptId } = back
  if (mailbox.userId === null || wasAbandoned(adding, namedAttemptId)) return 'mailbox_closed'
  const pollSettlement = findPollSettlement(mailbox, back)
  if (pollSettlement && (!bindCode || pollSettlement.codeHash === bindCodeFingerprint(bindCode)))
    return 'own_claim_settled_by_poll'
  if (bindCode) return adding.bindFlow.wasClaimPosted(bindCode) ? 'claim_already_posted' : undefined
  return !adding.bindFlow.pending && adding.returnedAttempts.has(namedAttemptId)
    ? 'decline_already_settled'
    : undefined
}

const _settleBindReturn = async (mailbox: MailboxContext, back: BindReturn): Promise<BindOutcome> => {
  const { bindFlow, bindPoller, returnedAttempts } = mailbox.adding
  const { clientRef, namedAttemptId, source } = back
  if (bindFlow.pending && clientRef && namedAttemptId !== bindFlow.pending.attemptId) {
    mailbox.log.info('addAccount bind_complete result=stale', { attempt: namedAttemptId })
    return staleOutcome(back)
  }

  const flow = bindFlow.take()
  if (flow) {
    returnedAttempts.add(flow.attemptId)
    bindPoller.stop(flow.attemptId)
    // Noted before the redeem, so that a link which arrives during it finds the settlement.
    if (source === 'poll') bindFlow.markSettledByPoll(flow.attemptId, back.bindCode)
  }
  const attemptId = flow?.attemptId ?? namedAttemptId
  return {
    ...(await judgeReturn(mailbox, back, flow)),
    provider: providerOfServerName(back.provider) ?? flow?.provider ?? null,
    source,
    ...(attemptId && { attemptId }),
    ...(!flow && { retryAllowed: false }),
    ...(flow?.reconnectAccountId && { reconnectAccountId: flow.reconnectAccountId }),
  }
}

const judgeReturn = async (
  mailbox: MailboxContext,
  { error, bindCode, source }: BindReturn,
  flow: PendingBindFlow | null,
): Promise<Verdict> => {
  const { adding, api, log } = mailbox
  if (error) {
    log.info('addAccount bind_complete result=declined', { error: checkedCode(error) ?? 'unknown' })
    return error === 'access_denied' ? { ok: false, cancelled: true } : failure(error)
  }
  if (!bindCode) {
    log.warn('addAccount bind_complete result=malformed')
    return failure('bind_failed')
  }

  // The redeem may begin just before the deadline. One that never answers must still end in it.
  if (flow) adding.attempt.extend(flow.attemptId)
  adding.bindFlow.markClaimPosted(bindCode)
  try {
    const { platform, accounts, mergedInto, requestedEmail, warning } = await api.completeOauthBind({
      bindCode,
      codeVerifier: flow?.verifier ?? '',
      via: source === 'poll' ? source : undefined,
    })
    log.info('addAccount bind_complete result=ok', {
      accounts: accounts.length,
      hadFlow: flow !== null,
      merged: mergedInto !== undefined,
      warning: warning ?? 'none',
    })
    return {
      ok: true,
      cancelled: false,
      ...(mergedInto && requestedEmail && { mergedInto, requestedEmail }),
      ...(platform && accounts.length > 0 && { bound: { platform, accounts } }),
    }
  } catch (thrown) {
    const verdict =
      thrown instanceof OauthBindRefusedError ? readRefusal(thrown, flow) : failure('bind_failed')
    log.warn('addAccount bind_complete result=failed', { code: verdict.errorCode })
    // Only the answer may be lost. A new account in the list then ends the attempt as a success.
    if (flow && !isRefusal(thrown))
      await refreshAccountsFromServer(mailbox, { force: true, reason: 'oauth-bind' })
    return verdict
  }
}

const isRefusal = (thrown: unknown): boolean =>
  thrown instanceof OauthBindRefusedError && thrown.httpStatus < 500

const readRefusal = (refusal: OauthBindRefusedError, flow: PendingBindFlow | null): Verdict => {
  const { httpStatus, errorCode, sovereignCloud, mailProvider, allowedDomains } = refusal
  // A 401 does not say why, so the reason follows from whether the attempt is known.
  if (httpStatus === 401) return failure(flow ? 'bind_expired' : 'verifier_mismatch')
  return {
    ...failure(errorCode),
    ...(errorCode === 'mailbox_sovereign_cloud_mismatch' && sovereignCloud && { sovereignCloud }),
    ...(errorCode === 'mailbox_hosted_elsewhere' && mailProvider && { mailProvider }),
    ...(errorCode === 'mailbox_domain_not_allowed' && allowedDomains && { allowedDomains }),
  }
}

const failure = (errorCode: string): Verdict => ({ ok: false, cancelled: false, errorCode })

const staleOutcome = ({ provider, source, namedAttemptId }: BindReturn): BindOutcome => ({
  ok: false,
  cancelled: true,
  stale: true,
  provider: providerOfServerName(provider) ?? null,
  source,
  ...(namedAttemptId && { attemptId: namedAttemptId }),
})
