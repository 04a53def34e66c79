// The toasts that tell how adding an account through the browser has ended.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { ToastAction } from '#renderer/core/toasts.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { OauthReturn } from '#shared/types/oauth-return.ts'
import { reconnectFailureKey } from '../../../mail-error.ts'
import { useMail } from '../../../mail-facade.ts'
import { mailProviderNameKey, openAddMailbox } from '../../../mail-providers.ts'
import type { EmailContext } from '../context.ts'

/**
 * These three codes change more than the explanation: the first also removes the retry button, the
 * second has a toast of its own, and the third alters the toast's layout.
 */
const DOMAIN_REFUSAL = 'mailbox_domain_not_allowed'
const HOSTED_ELSEWHERE = 'mailbox_hosted_elsewhere'
const POLICY_UNAVAILABLE = 'mailbox_policy_unavailable'

/** Codes of a cancelled sign-in that needs no toast: the user has refused, or closed the page. */
const SILENT_CANCEL_CODES = ['', 'access_denied', 'unknown']

/**
 * Codes that need only a fixed sentence. `explainBindFailure` handles those with inserted values
 * itself and falls back to a generic sentence for codes not listed here.
 */
const REASON_KEYS: ReadonlyMap<string, string> = new Map([
  ['access_denied', 'auth.bind.reasonAccessDenied'],
  ['account_limit_exceeded', 'auth.bind.reasonAccountLimit'],
  ['bind_expired', 'auth.bind.reasonExpired'],
  ['consent_required', 'auth.bind.reasonConsentRequired'],
  [POLICY_UNAVAILABLE, 'auth.bind.reasonPolicyUnavailable'],
  ['timeout', 'auth.bind.reasonTimeout'],
  ['verifier_mismatch', 'auth.bind.reasonStartedElsewhere'],
])

const CLOUD_NAME_KEYS: ReadonlyMap<string, string> = new Map([
  ['china', 'auth.bind.sovereignCloud.china'],
  ['dod', 'auth.bind.sovereignCloud.dod'],
  ['gcc_high', 'auth.bind.sovereignCloud.gccHigh'],
])

const { t } = i18n.global

export const accountNotices = ({ user, log }: EmailContext) => {
  // Starts the sign-in again for the same provider, and for the same account if this was a
  // reconnection. Errors are caught here because it runs as a click handler of the toast.
  const retryBind = async (provider: 'google' | 'outlook', reconnectAccountId: string | undefined) => {
    // Taken before the wait, so that a failure arriving after a sign-out is logged but not shown
    // to the next user.
    const isSameUser = user.fence()
    try {
      await useMail().addAccount(provider, reconnectAccountId ? { reconnectAccountId } : undefined)
    } catch (error) {
      log.warn(`[EmailStore] bind retry addAccount failed provider:${provider} reason:${messageOf(error)}`)
      // A specific reconnection message wins. Any other error is reported as a network error.
      const key = reconnectFailureKey(error) ?? 'settings.accounts.oauthNetworkError'
      if (isSameUser()) user.showToast({ tone: 'error', text: t(key), logKey: key })
    }
  }

  // Returns null when the toast gets no retry button. A missing `retryAllowed` counts as allowed,
  // so a Google failure without that field has the button, but a refused domain never does.
  const retryActionOf = ({
    provider,
    retryAllowed,
    errorCode,
    reconnectAccountId,
  }: OauthReturn): ToastAction | null =>
    (provider === 'google' || provider === 'outlook') &&
    retryAllowed !== false &&
    errorCode !== DOMAIN_REFUSAL
      ? { label: t('common.retry'), onClick: () => retryBind(provider, reconnectAccountId) }
      : null

  const notifyMailHostedElsewhere = (mailProvider: string | undefined): void => {
    // Both events carry the same hint, so that a click can be matched with the toast that was
    // shown.
    const hint = { platform: 'outlook', kind: 'hosted_elsewhere_refused' }
    // Without a name for the provider, the text below uses the generic sentence.
    const nameKey = mailProviderNameKey(mailProvider)
    mailTelemetry.emptyMailboxHintShown(hint)
    user.showToast({
      tone: 'error',
      text: t('auth.bind.failed'),
      subtext: nameKey
        ? t('auth.bind.reasonHostedElsewhere', { provider: t(nameKey) })
        : t('auth.bind.reasonHostedElsewhereGeneric'),
      subtextLines: 4,
      actionsBelow: true,
      logKey: `auth.bind.failed:${HOSTED_ELSEWHERE}`,
      action: {
        label: t('auth.bind.addMailboxInstead'),
        onClick() {
          mailTelemetry.emptyMailboxManageClicked(hint)
          openAddMailbox(mailProvider)
        },
      },
    })
  }

  return {
    // The order of the checks matters: silent cancellations leave first, then mail hosted
    // elsewhere gets its own toast, and what remains shares the toast below.
    notifyMailBindFailed(outcome: OauthReturn): void {
      const code = outcome.errorCode ?? ''
      // Both conditions are needed. "access_denied" without a cancellation still shows a toast,
      // and so does a cancellation with the code "timeout".
      if (outcome.cancelled && SILENT_CANCEL_CODES.includes(code)) return
      if (code === HOSTED_ELSEWHERE) {
        notifyMailHostedElsewhere(outcome.mailProvider)
        return
      }
      const action = retryActionOf(outcome)
      // The conditional spreads add a field only when it applies; `false` and `null` add nothing.
      // A missing code is an empty string by now, so `||` is what turns it into "unknown" in the
      // log key.
      user.showToast({
        tone: 'error',
        text: t(code === 'timeout' ? 'auth.bind.timedOut' : 'auth.bind.failed'),
        subtext: explainBindFailure(outcome),
        ...(code === DOMAIN_REFUSAL && { subtextLines: 4 }),
        ...(code === POLICY_UNAVAILABLE && { subtextLines: 3, actionsBelow: true }),
        ...(action && { action }),
        logKey: `auth.bind.failed:${code || 'unknown'}`,
      })
    },

    /** Tells the user that the requested address is another name of an account that is connected already. */
    notifyAliasMerged({ mergedInto, requestedEmail, provider }: OauthReturn): void {
      // Blank addresses count as missing. The sentence needs both names, so without either one no
      // notice is shown and no event is tracked.
      const [canonical, requested] = [mergedInto?.trim(), requestedEmail?.trim()]
      if (!canonical || !requested) return
      const key = 'auth.bind.aliasMerged'
      user.showToast({ tone: 'info', text: t(key, { requested, canonical }), duration: 0, logKey: key })
      track('account_alias_merge_notice_shown', { provider: provider || 'unknown' })
    },
  }
}

/**
 * Chooses the smaller text under the title. Mail hosted elsewhere does not get this far, because
 * `notifyMailBindFailed` has returned by then.
 */
const explainBindFailure = ({ errorCode = '', allowedDomains, sovereignCloud = '' }: OauthReturn): string => {
  if (errorCode === DOMAIN_REFUSAL) {
    // With no domains to list, a separate sentence avoids an empty gap in the text.
    if (!allowedDomains) return t('auth.bind.reasonNoApprovedDomain')
    // Evens out the spacing around commas, so "one ,two" becomes "one, two".
    const domains = isolate(allowedDomains.split(/\s*,\s*/).join(', '))
    return t('auth.bind.reasonDomainNotAllowed', { domains })
  }
  if (errorCode === 'mailbox_sovereign_cloud_mismatch') {
    // A missing or unlisted cloud still gives a full sentence, with the name for an unknown one.
    const cloud = t(CLOUD_NAME_KEYS.get(sovereignCloud) ?? 'auth.bind.sovereignCloud.unknown')
    return t('auth.bind.reasonSovereignCloud', { cloud })
  }
  const key = REASON_KEYS.get(errorCode)
  // The raw code appears in the generic sentence, so an unlisted code can still be reported by the
  // user.
  return key ? t(key) : t('auth.bind.reasonGeneric', { code: errorCode || 'unknown' })
}
