// Imports the signatures that an account has at its provider. Only Gmail provides them.

import { ref } from 'vue'
import { useSignatures } from '#renderer/compose/store/signature-store.ts'
import { localizedFailure } from '#renderer/core/failure-text.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { dismissToast, showToast, type ToastTone } from '#renderer/core/toasts.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { errorNameOf, messageOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import { failureReason } from './failure-reason.ts'

/**
 * The flags and the remembered toast belong to one call of this function, so two callers would not
 * see each other's running import.
 */
export const useSignatureImport = () => {
  const { t } = i18n.global
  const { track } = useTracking()
  const store = useSignatures()
  const importing = ref(false)
  /** The last account that was asked has none. */
  const importEmpty = ref(false)

  // The count is passed twice: the named value fills the message, and the last argument picks its
  // singular or plural form.
  const showCount = (tone: ToastTone, logKey: string, count: number) =>
    showToast({ tone, text: t(logKey, { count }, count), logKey })

  let failureToast = ''
  const importFrom = async ({ id, email, platform }: Account): Promise<void> => {
    const provider = canonicalPlatform(platform)
    // This check stands before any change, so an ignored call leaves the toast and the notice as
    // they are. There is no await before the flag is set, so two quick calls cannot both pass.
    if (!email || importing.value || provider !== 'gmail') return
    dismissToast(failureToast)
    importing.value = true
    importEmpty.value = false
    track('mail_signature_sync_started', { provider })
    try {
      const { imported, total } = await store.importFromAccount(id, email, provider)
      track('mail_signature_sync_succeeded', { provider, imported, total })
      // A total of 0 sets the notice and shows no toast. With a total of 2, 0 imported reports
      // that all 2 are here already, and 2 imported reports 2 new ones.
      if (total === 0) importEmpty.value = true
      else if (imported === 0) showCount('info', 'mail.signature.allAlreadyImported', total)
      else showCount('success', 'mail.signature.importedN', imported)
    } catch (error) {
      // The usage event gets the shortened reason, while the toast gets a text for the user.
      track('mail_signature_sync_failed', { provider, reason: failureReason(error) })
      const logKey = 'mail.signature.importFailed'
      const text = localizedFailure(messageOf(error), t(logKey), '[Signatures] import', errorNameOf(error))
      failureToast = showToast({ tone: 'error', text, logKey })
    } finally {
      importing.value = false
    }
  }

  return { importing, importEmpty, importFrom }
}
