// Opens the browser to add or reconnect a Gmail or Outlook account: with a bind, whose claim only this process can
// redeem, or on the older page where the backend cannot start one.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { type BindProvider, normalizeLoginHint } from '#main/session/bind/add-mailbox-attempt.ts'
import { OauthBindRefusedError, OauthBindUnsupportedError } from '#main/session/bind/bind-errors.ts'
import { mintBindPkce, type PendingBindFlow } from '#main/session/bind/bind-flow.ts'
import { BIND_POLL_INTERVAL_MS } from '#main/session/bind/bind-status-poller.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { Account } from '#shared/types/account.ts'
import type { AddAccountOptions } from '#shared/types/oauth-return.ts'
import { captureSessionLease, type MailboxLease } from '../../leases.ts'
import type { MailboxContext } from '../../mailbox-context.ts'
import { listKnownAccounts } from '../lookups.ts'
import { BIND_PROVIDERS, providerOfPlatform } from './bind-providers.ts'

type Launch = Readonly<{
  provider: BindProvider
  attemptId: number
  reconnectTarget: Account | undefined
  loginHint: string | undefined
  isSameSession: MailboxLease
}>

/** "superseded" means that there is nothing left to wait for. */
type LaunchResult = 'launched' | 'superseded'

const BIND_PLATFORM = 'desktop'
const BIND_CLIENT_SOURCE = 'vedovud_desktop'

/** Resolves when the browser is open. The outcome comes later, with the event `onOauthReturn`. */
export const addAccount = async (
  mailbox: MailboxContext,
  provider: BindProvider,
  { reconnectAccountId, loginHint }: AddAccountOptions = {},
): Promise<void> => {
  const { adding } = mailbox
  if (mailbox.userId === null) throw new Error('mailbox_not_open')
  const reconnectTarget =
    reconnectAccountId === undefined ? undefined : findReconnectTarget(mailbox, provider, reconnectAccountId)
  adding.lastMintedAttemptId = adding.attempt.mintId()
  const launch: Launch = {
    provider,
    attemptId: adding.lastMintedAttemptId,
    reconnectTarget,
    loginHint: reconnectTarget?.email ?? normalizeLoginHint(loginHint),
    isSameSession: captureSessionLease(mailbox),
  }
  trackEvent('account_add_started', { provider })

  const bindResult = await _launchBindFlow(mailbox, launch)
  const result = bindResult === 'unavailable' ? await launchLegacyPage(mailbox, launch) : bindResult
  // An attempt that has already ended gets no deadline, which would report it a second time.
  const isBack = adding.returnedAttempts.has(launch.attemptId)
  if (result === 'launched' && launch.isSameSession() && !isBack)
    adding.attempt.start(provider, launch.attemptId, reconnectTarget?.id)
}

/** Returns the account to reconnect: for a shared mailbox its owner's, because it lives on that sign-in. */
const findReconnectTarget = (mailbox: MailboxContext, provider: BindProvider, accountId: string): Account => {
  const asked = mailbox.accounts.get(accountId)
  const isOwner = ({ isShared, platform, email }: Account) =>
    !isShared && platform === 'outlook' && sameEmail(email, asked?.sharedOwnerEmail)
  const target = asked?.isShared ? listKnownAccounts(mailbox).find(isOwner) : asked
  if (target && providerOfPlatform(target.platform) === provider) return target
  const message = 'Reconnect target is no longer registered'
  throw new MailApiError({ message, code: 'reconnect-target-unavailable' })
}

const _launchBindFlow = async (
  mailbox: MailboxContext,
  launch: Launch,
): Promise<LaunchResult | 'unavailable'> => {
  const { provider, attemptId, reconnectTarget, loginHint, isSameSession } = launch
  const { adding, api, log } = mailbox
  const { verifier, challenge } = mintBindPkce()
  let started: Awaited<ReturnType<typeof api.startOauthBind>>
  try {
    started = await api.startOauthBind({
      provider: BIND_PROVIDERS[provider].serverName,
      scopes: BIND_PROVIDERS[provider].scopes,
      codeChallenge: challenge,
      platform: BIND_PLATFORM,
      clientSource: BIND_CLIENT_SOURCE,
      forceAccountSelection: needsAccountChooser(launch),
      loginHint,
      targetEmail: reconnectTarget?.email,
      clientRef: String(attemptId),
    })
  } catch (error) {
    return isSameSession() ? fallBackOrFail(mailbox, launch, error) : 'superseded'
  }
  if (!isSameSession()) return 'superseded'
  // Without this promise of the server, a reconnect could bind another account.
  if (reconnectTarget && !started.targetEmailEnforced) throw reconnectUnsupported()

  const startedAt = adding.clock.now()
  const flow: PendingBindFlow = {
    provider,
    reconnectAccountId: reconnectTarget?.id,
    verifier,
    attemptId,
    startedAt,
    flowRef: started.flowRef ?? '',
    expiresAt: startedAt + started.expiresIn * 1000,
  }
  // Stored before the browser opens: the link can be back before the system has confirmed the opening.
  if (!adding.bindFlow.arm(flow)) {
    log.info('addAccount bind_start result=superseded', { provider, attempt: attemptId })
    return 'superseded'
  }
  log.info('addAccount bind_start result=ok', {
    provider,
    expiresIn: started.expiresIn,
    attempt: attemptId,
    hinted: loginHint !== undefined,
  })
  try {
    await mailbox.addingSurroundings.openExternal(started.authorizeUrl)
  } catch (error) {
    adding.bindFlow.clear(attemptId)
    adding.bindPoller.stop(attemptId)
    throw error
  }
  if (!isSameSession()) return 'superseded'
  trackEvent('account_add_browser_opened', { provider, leg: 'bind' })
  if (flow.flowRef && adding.bindFlow.pending === flow) startPoll(mailbox, flow)
  return 'launched'
}

/**
 * Decides whether the older page is opened instead. Only a backend that lacks the bind, or is out of reach, leads
 * there; one that has said no does not.
 */
const fallBackOrFail = ({ log }: MailboxContext, launch: Launch, error: unknown): 'unavailable' => {
  const { provider, reconnectTarget } = launch
  const isUnsupported = error instanceof OauthBindUnsupportedError
  const isOutOfReach =
    error instanceof VURaziError || (error instanceof OauthBindRefusedError && error.httpStatus >= 500)
  if (!isUnsupported && !isOutOfReach) {
    log.warn('addAccount bind_start result=failed', { provider, reason: safeMessageOf(error) })
    throw error
  }
  if (reconnectTarget) throw isUnsupported ? reconnectUnsupported() : error
  const reason = isUnsupported ? 'unsupported' : 'unavailable'
  log.warn(`addAccount bind_start result=${reason}`, { provider })
  trackEvent('account_add_bind_fallback', { provider, reason })
  return 'unavailable'
}

const startPoll = ({ adding, log }: MailboxContext, { flowRef, attemptId, expiresAt }: PendingBindFlow) => {
  if (adding.bindPoller.start(flowRef, attemptId, expiresAt))
    log.info('addAccount bind_poll started', { attempt: attemptId, intervalMs: BIND_POLL_INTERVAL_MS })
  else log.info('addAccount bind_poll skipped', { attempt: attemptId, reason: 'claim_too_short' })
}

const launchLegacyPage = async (mailbox: MailboxContext, launch: Launch): Promise<LaunchResult> => {
  const { provider, attemptId, loginHint, isSameSession } = launch
  const { environment, launchIncrementalOauth, openExternal } = mailbox.addingSurroundings
  const { serverName, scopes } = BIND_PROVIDERS[provider]
  const listAddress = encodeURIComponent(environment.getURL('/api/ai_inbox/mailbox_list'))
  await launchIncrementalOauth(
    {
      emailApi: mailbox.api,
      logger: getLogger('main'),
      // The address holds the token of the user who has asked.
      openExternal: async address => (isSameSession() ? openExternal(address) : undefined),
    },
    {
      baseUrl: environment.getURL(`/api/oauth/${serverName}/incremental`),
      params: {
        scopes,
        redirect_url: `${environment.deepLinkScheme}://oauth/redirect?url=${listAddress}&flow=mail_bind&attempt=${attemptId}`,
        _from: BIND_CLIENT_SOURCE,
        ...(loginHint && { login_hint: loginHint }),
        ...(needsAccountChooser(launch) && { force_account_selection: '1' }),
      },
      logTag: '[MailService]',
      action: 'addAccount',
      logContext: { provider },
    },
  )
  if (!isSameSession()) return 'superseded'
  trackEvent('account_add_browser_opened', { provider, leg: 'legacy' })
  return 'launched'
}

/** Whether the user has to choose among their accounts. Outlook's sign-in shows such a chooser by itself. */
const needsAccountChooser = ({ provider, loginHint }: Launch): boolean => provider === 'google' && !loginHint

const reconnectUnsupported = (): MailApiError =>
  new MailApiError({
    message: 'Targeted reconnect is not supported by this server',
    code: 'reconnect-unsupported',
  })
