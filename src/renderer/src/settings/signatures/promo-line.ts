// The settings of the promotional line: the switch for all mail, one for each account, and the question that the
// current campaign asks before the line is switched off altogether.

import { computed, ref, shallowRef } from 'vue'
import {
  promoSignatureFailureReason,
  usePromoSignature,
} from '#renderer/compose/store/promo-signature-store.ts'
import { callMainPlain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { dismissToast, showToast } from '#renderer/core/toasts.ts'
import { textOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'

export const usePromoLine = (getAccounts: () => readonly Account[]) => {
  const { track } = useTracking()
  const store = usePromoSignature()
  /** Only some users have the line. */
  const promoGkEnabled = ref(false)
  // Each load sets this anew. The error also needs the store to be not loaded, so a failed reload
  // shows nothing while loaded settings are there.
  const promoLoadFailed = ref(false)
  const promoRetrying = ref(false)
  /** Why the question is shown; null while it is not. */
  const promoOffConfirmTrigger = shallowRef<'global' | 'last_account' | null>(null)

  // The first text that is not null or undefined wins. If all three are missing, the switches
  // below ask nothing and write at once.
  const promoConfirmBody = computed(() => store.confirmLine ?? store.campaignLine ?? store.offHint)

  const readGate = async (): Promise<void> => {
    const session = await callMainPlain(main => main.auth?.getSession())
    // A failed call or a missing field counts as no, because only an exact true shows the line.
    promoGkEnabled.value = session.success && session.data?.gkVedovudSignatureInject === true
  }

  const loadPromoSettings = async (trigger: 'mount' | 'retry'): Promise<void> => {
    try {
      await store.refresh()
      // A refresh that ends without an error still counts as failed while the store is not loaded.
      promoLoadFailed.value = !store.loaded
    } catch (error) {
      promoLoadFailed.value = true
      track('settings_promo_signature_load_failed', { reason: promoSignatureFailureReason(error), trigger })
    }
  }

  const retryPromoLoad = async (): Promise<void> => {
    // Two quick clicks lead to one request and one usage event, because the flag is set before the
    // first await.
    if (promoRetrying.value) return
    promoRetrying.value = true
    await loadPromoSettings('retry')
    promoRetrying.value = false
    track('settings_promo_signature_load_retried', { result: store.loaded ? 'succeeded' : 'failed' })
  }

  let failureToast = ''
  // The caller has already started the change; this only waits for its end. A failure ends here as
  // a toast and an event, so the switch handlers do not reject because of it.
  const write = async (
    change: Promise<void>,
    scope: 'global' | 'account',
    details: Readonly<{ enabled: boolean; provider?: string }>,
  ): Promise<void> => {
    dismissToast(failureToast)
    try {
      await change
      track('settings_promo_signature_changed', { scope, ...details })
    } catch {
      track('settings_promo_signature_change_failed', { scope })
      const logKey = 'mail.signature.saveFailed'
      failureToast = showToast({ tone: 'error', text: i18n.global.t(logKey), logKey })
    }
  }
  const writePromoGlobal = (enabled: boolean) => write(store.setGlobalEnabled(enabled), 'global', { enabled })

  const askBeforeOff = (trigger: 'global' | 'last_account'): void => {
    promoOffConfirmTrigger.value = trigger
    track('settings_promo_signature_off_confirm_shown', { trigger })
  }
  // The trigger is cleared before the event is sent, so a second answer to the same question finds
  // null and is not counted again.
  const answerQuestion = (answer: 'kept' | 'accepted'): void => {
    const trigger = promoOffConfirmTrigger.value
    if (!trigger) return
    promoOffConfirmTrigger.value = null
    track(`settings_promo_signature_off_confirm_${answer}`, { trigger })
  }

  // With accounts A and B on, two pass the filter and B is not the last. Once A is off, only B
  // passes and the answer for B is true. While the line is off for all mail, no account counts as
  // the last.
  const isLastEnabledAccount = ({ id }: Account): boolean => {
    const enabled = getAccounts().filter(account => store.isAccountEnabled(account.id))
    return store.enabled && enabled.length === 1 && enabled[0]?.id === id
  }

  return {
    store,
    promoGkEnabled,
    promoRetrying,
    promoOffConfirmTrigger,
    promoConfirmBody,
    showPromoLoadError: computed(() => promoLoadFailed.value && !store.loaded),

    // The gate and the settings are requested side by side. A failed load is caught in
    // loadPromoSettings and does not reject this promise.
    open: () => Promise.all([readGate(), loadPromoSettings('mount')]),
    retryPromoLoad,

    async onTogglePromoGlobal(enabled: boolean): Promise<void> {
      // Only switching off can raise the question. Nothing is written until confirmPromoOff is
      // called.
      if (!enabled && promoConfirmBody.value) askBeforeOff('global')
      else await writePromoGlobal(enabled)
    },
    async onTogglePromoAccount(account: Account, enabled: boolean): Promise<void> {
      if (!enabled && promoConfirmBody.value && isLastEnabledAccount(account))
        return askBeforeOff('last_account')
      // The provider goes only into the usage event, in lower case; the store gets the id.
      const provider = textOf(account.platform).toLowerCase()
      await write(store.setAccountEnabled(account.id, enabled), 'account', { enabled, provider })
    },

    keepPromoOn: () => answerQuestion('kept'),
    /**
     * Switches the line off for all mail, also if the question was about the last account: that one stays on for the
     * next time.
     */
    confirmPromoOff(): Promise<void> {
      answerQuestion('accepted')
      return writePromoGlobal(false)
    },
  }
}
