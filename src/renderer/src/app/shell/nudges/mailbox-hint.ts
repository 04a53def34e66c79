// Tells why an account that was just connected shows no mail. The main process decides that once for each account and
// keeps the hint until a window has shown it.

import { watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { requestSettings } from '#renderer/core/shell-requests.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { type ToastAction, type ToastSpec, useAppToast } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { mailProviderNameKey, openAddMailbox } from '#renderer/mail/mail-providers.ts'
import { type MailboxHintKind, namesProvider } from '#shared/mail/mailbox-hints.ts'
import { repeatWhileAsked } from '#shared/repeat-while-asked.ts'
import type { Account } from '#shared/types/account.ts'
import type { MailboxHint } from '#shared/types/mailbox-hint.ts'

const MESSAGES_BY_KIND: Readonly<Record<MailboxHintKind, string>> = {
  generic_empty: 'onboarding.emptyMailbox',
  shadow_msa: 'onboarding.shadowMailbox',
  hosted_elsewhere: 'onboarding.mailHostedElsewhere',
  alias_elsewhere: 'onboarding.aliasHostedElsewhere',
}

const { t } = i18n.global
const log = getLogger('EmptyMailboxHint')

/** Shows one hint at a time, until the user closes it. */
export const useEmptyMailboxHint = (accounts: () => readonly Account[]): void => {
  const user = useUserScope()
  // Taken at setup and checked after each peek, since the user can sign out while the answer is on
  // its way.
  const isSameUser = user.fence()
  const { toasts } = useAppToast()
  // Outlives the toasts: a hint whose acknowledgement failed comes back from the next peek, and
  // this set keeps it from being shown and reported twice.
  const shownDeliveries = new Set<string>()
  // The hint toast that is open now, or null. While it is set, a pull does not peek, and the next
  // hint waits in the main process.
  let toastId: string | null = null

  // Takes one hint from peek to toast to acknowledgement. With ann and ben pending, the first run
  // shows and acknowledges ann, and ben is peeked only after ann's toast has gone.
  const pull = repeatWhileAsked(async () => {
    const hint = toastId === null ? await peekHint() : null
    // A hint dropped here because the user changed is not acknowledged, so it stays pending in the
    // main process.
    if (!hint || !isSameUser()) return
    const isNew = !shownDeliveries.has(hint.deliveryId)
    if (isNew) {
      shownDeliveries.add(hint.deliveryId)
      reportHint(hint)
      toastId = user.showToast({ ...describeHint(hint), action: actionOf(hint) })
    }
    // Sent as soon as the toast is up, not when the user closes it. If it fails, the hint stays
    // pending and the next peek returns it again.
    const isAcknowledged = await acknowledgeHint(hint.deliveryId)
    // If it had failed before, it held up the hints behind it.
    if (isAcknowledged && !isNew) void pull()
  })

  user.listen(main => main.mail?.onMailboxHintPending(() => void pull()))
  // Immediate, so that hints which were pending before the listener existed are found as well.
  watch(accounts, () => void pull(), { immediate: true })
  watch(toasts, shown => {
    // This watch runs for changes to other toasts too, so it goes on only when the hint's own
    // toast has left the list. The id must be cleared before the pull, which would otherwise not
    // peek.
    if (toastId === null || shown.some(({ id }) => id === toastId)) return
    toastId = null
    void pull()
  })
}

/**
 * A failed peek looks like an empty queue to the caller. No timer tries again: the hint waits for
 * the next push or change of accounts.
 */
const peekHint = async (): Promise<MailboxHint | null> => {
  const answer = await callMain(main => main.mail?.peekMailboxHint())
  if (answer.success) return answer.data
  log.warn(`[EmptyMailboxHint] Peek failed reason:${answer.error.message}`)
  return null
}

const acknowledgeHint = async (deliveryId: string): Promise<boolean> => {
  const answer = await callMain(main => main.mail?.ackMailboxHint(deliveryId))
  if (answer.success) return answer.data
  log.warn(`[EmptyMailboxHint] Ack failed delivery_id:${deliveryId} reason:${answer.error.message}`)
  return false
}

/**
 * The log names the provider only for kinds that have one, as 'unknown' if the hint lacks it.
 * Telemetry gets neither the account id nor the provider.
 */
const reportHint = ({ accountId, platform, kind, mailProvider }: MailboxHint): void => {
  const provider = namesProvider(kind) ? ` mail_provider:${mailProvider ?? 'unknown'}` : ''
  log.info(
    `[EmptyMailboxHint] Hint shown account_id:${accountId} platform:${platform} kind:${kind}${provider}`,
  )
  mailTelemetry.emptyMailboxHintShown({ platform, kind })
}

const describeHint = ({ displayEmail: email, kind, mailProvider }: MailboxHint): ToastSpec => {
  // A newer main process may know further kinds.
  const prefix = MESSAGES_BY_KIND[kind] ?? MESSAGES_BY_KIND.generic_empty
  const nameKey = mailProviderNameKey(mailProvider)
  const explain = () => {
    // Kinds that name no provider need only the address. For the others, 'alias_elsewhere' with a
    // provider that has a name key gives `onboarding.aliasHostedElsewhere.desc`; without such a
    // key it gives `descGeneric`, which does without the name.
    if (!namesProvider(kind)) return t(`${prefix}.desc`, { email })
    return nameKey
      ? t(`${prefix}.desc`, { email, provider: t(nameKey) })
      : t(`${prefix}.descGeneric`, { email })
  }
  return {
    tone: kind === 'alias_elsewhere' ? 'info' : 'warn',
    text: t(`${prefix}.title`),
    subtext: explain(),
    subtextLines: 4,
    actionsBelow: namesProvider(kind),
    duration: 0,
    logKey: prefix,
  }
}

const actionOf = ({ platform, kind, mailProvider }: MailboxHint): ToastAction => ({
  label: t(
    namesProvider(kind)
      ? 'onboarding.mailHostedElsewhere.addMailbox'
      : 'onboarding.emptyMailbox.manageAccounts',
  ),
  onClick() {
    mailTelemetry.emptyMailboxManageClicked({ platform, kind })
    if (namesProvider(kind)) openAddMailbox(mailProvider)
    else requestSettings('accounts')
  },
})
