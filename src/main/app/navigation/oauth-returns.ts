// Handles the return from the browser after an attempt to add or reconnect an account. It can arrive as a link that
// connects the account, as a status that is polled if that link is lost, or as the link of an older page.

import { getLogger } from '#main/foundation/logger.ts'
import { trackBuilt, trackEvent } from '#main/foundation/tracking/facade.ts'
import type { AttemptEnd, BindAnswer, BindOutcome } from '#main/mail/mailbox/accounts/adding/bind-outcome.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'
import type { SendToAllWindows } from '#shared/bridge/tables.ts'
import { buildAccountAddSucceededDims, shouldCloseAddAccountFunnel } from '#shared/telemetry/features.ts'
import { checkedCode } from '#shared/telemetry/values.ts'
import type { OauthReturn } from '#shared/types/oauth-return.ts'
import type { DeviceRegistrationService } from '../account/device-registration.ts'
import { buildAddAccountFunnelResult, decideAddAccountTerminal } from '../telemetry/add-account-events.ts'

export type SettledReturn = OauthReturn & AttemptEnd & Readonly<{ leg: 'legacy' | 'bind' }>

export type AddAccountAttempts = Pick<
  MailService,
  | 'completeBindFlow'
  | 'settleAddAccountAttempt'
  | 'wasAddAccountFunnelClosed'
  | 'wasAddAccountAbandoned'
  | 'hasAddAccountLanded'
  | 'getAccountCount'
  | 'registerBoundAccountsAndRefresh'
>

type ReturnCollaborators = Readonly<{
  send: SendToAllWindows
  deviceRegistration: Pick<DeviceRegistrationService, 'register'>
  attempts: AddAccountAttempts
}>

const log = getLogger('main')

export class OauthReturns {
  readonly #collaborators: ReturnCollaborators

  constructor(collaborators: ReturnCollaborators) {
    this.#collaborators = collaborators
  }

  /** Handles the link that connects the account. Never rejects. */
  async completeBind(answer: BindAnswer): Promise<void> {
    try {
      this.handleOutcome(await this.#collaborators.attempts.completeBindFlow(answer))
    } catch (error) {
      log.warn('[App] oauthBind settle failed', { reason: safeMessageOf(error) })
    }
  }

  /** Ignores the result of an attempt that was replaced by another one. */
  handleOutcome({ stale, provider, ...outcome }: BindOutcome): void {
    if (stale) {
      log.info('[App] oauthBind stale return ignored', { attempt: outcome.attemptId ?? 'unknown' })
      return
    }
    this.settle({ ...outcome, flow: 'mail_bind', leg: 'bind', ...(provider && { provider }) })
  }

  settle(back: SettledReturn): void {
    const { send, deviceRegistration, attempts } = this.#collaborators
    if (attempts.wasAddAccountAbandoned(back.attemptId)) {
      log.info('[App] oauth return of a closed mailbox ignored', { attempt: back.attemptId })
      return
    }
    send('mail', 'onOauthReturn', toWindowPayload(back))
    const isBind = back.flow === 'mail_bind'
    if (isBind) endAttempt(back, attempts)
    // An account that only got a permission is already known, but the list still says that it lacks that.
    if (back.ok)
      attempts
        .registerBoundAccountsAndRefresh(back.bound, isBind ? 'oauth-bind' : 'oauth-grant')
        .catch(error => log.warn('[App] addAccount register failed', { reason: safeMessageOf(error) }))
    send('mail', 'onAccountsChanged', undefined)
    send('nativeAgent', 'onConnectorsChanged', undefined)
    void deviceRegistration.register('accounts_changed')
  }
}

const toWindowPayload = (back: SettledReturn): OauthReturn => {
  const { attemptId, source, bound, terminalAlreadyReported, funnelAlreadyClosed, leg, ...known } = back
  return known
}

const endAttempt = (back: SettledReturn, attempts: AddAccountAttempts): void => {
  const { ok, cancelled, errorCode, attemptId, leg } = back
  const provider = checkedCode(back.provider) ?? 'unknown'
  // The older page adds the account itself, so the list may contain it before the link has arrived.
  const terminalAlreadyReported = back.terminalAlreadyReported || attempts.hasAddAccountLanded(attemptId)
  const terminal = decideAddAccountTerminal({ ...back, terminalAlreadyReported })
  const wasLive = attempts.settleAddAccountAttempt(attemptId)
  const funnelAlreadyClosed =
    back.funnelAlreadyClosed === true || attempts.wasAddAccountFunnelClosed(attemptId)
  const knownAccountCount = attempts.getAccountCount()
  if (wasLive) trackEvent('account_add_callback_received', { provider, leg, ok })
  if (!ok) {
    const reason = checkedCode(errorCode) ?? (cancelled ? 'cancelled' : 'unknown')
    log.warn('[App] addAccount oauth_failed', { provider, reason, cancelled })
  }
  if (terminal) {
    const mergedIntoExisting = Boolean(back.mergedInto)
    const growth = ok ? buildAccountAddSucceededDims({ knownAccountCount, mergedIntoExisting }) : {}
    trackBuilt({ name: terminal.name, properties: { ...terminal.properties, ...growth } })
  }
  if (shouldCloseAddAccountFunnel({ terminal, funnelAlreadyClosed })) {
    const reason = terminal?.properties.reason
    trackBuilt(
      buildAddAccountFunnelResult({
        ok,
        provider: back.provider,
        knownAccountCount,
        reason: typeof reason === 'string' ? reason : undefined,
      }),
    )
  }
}
