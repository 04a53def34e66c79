// The logic of the menu of senders.

import { computed, shallowReactive, watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { accountDisplayEmail } from '#shared/mail/account-ids.ts'
import type { createCarriedFiles } from '../attachments/carried-files.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { FromIdentityOption } from '../from-identities.ts'
import type { createSignatureChange } from '../signatures/signature-change.ts'
import type { createFromIdentity } from './from-identity.ts'

type Needed = typeof createCarriedFiles | typeof createFromIdentity | typeof createSignatureChange

/**
 * Keeps two values in step: the identity picked in the menu and the account that owns it. Picking
 * an alias of the same account changes only the identity, while an alias of another account also
 * changes the signature, the files and what the host is told.
 */
export const createFromMenu = (composer: ComposerContext<Needed>) => {
  const { inputs, emit, state, selectedAccount, actions } = composer
  const { track } = useTracking()
  const menu = shallowReactive({ isOpen: false, isSaving: false, error: '' })
  // While a send or a change of sender is running, pickFromOption returns without touching the
  // state. The preferred sender can still be toggled then, as that changes no message.
  const isLocked = computed(() => Boolean(inputs.sending || inputs.senderSwitching || state.isSending))

  // Right after the start, and after the first sign-in, the user can write before the accounts are known.
  watch(
    () => inputs.accounts.length > 0,
    hasAccounts => {
      // The watched value is a boolean, so this runs when the list goes from empty to filled or
      // back, not for each added account. An account that is already set stays.
      if (!hasAccounts || state.fromAccountId) return
      // The account has to be set before the signing step, which works for the sender in the
      // state. Null says that no earlier sender is being replaced.
      actions.initAccount()
      actions.signForSender(null)
    },
  )

  return {
    fromMenu: menu,
    isFromLocked: isLocked,

    fromOptionLabel(option: FromIdentityOption | null): string {
      const account = selectedAccount.value
      // Without an option the label falls back to the account itself, and to an empty string while
      // there is no account either.
      if (option) return formatSender(option.displayName, option.email)
      return account ? formatSender(account.name, accountDisplayEmail(account)) : ''
    },

    pickFromOption(option: FromIdentityOption): void {
      if (isLocked.value) return
      menu.isOpen = false
      state.fromIdentityKey = option.id
      // Makes the choice explicit. selectedFromAddress then returns the email even for a primary
      // address, for which it otherwise gives null.
      state.isFromPicked = true
      track('compose_from_identity_selected', {
        source: option.source,
        is_primary: String(option.isPrimary),
        mode: inputs.mode,
      })
      // An option without an owner, or one of the current account, ends here: no new signature, no
      // carried files and no event.
      if (!option.ownerAccountId || option.ownerAccountId === state.fromAccountId) return
      // Has to be read before fromAccountId changes, because signing and carrying the files both
      // need the account that is being left.
      const previous = selectedAccount.value
      state.fromAccountId = option.ownerAccountId
      actions.signForSender(previous)
      // Not awaited, so the host hears of the new sender without waiting for the files.
      if (previous) void actions.carryFilesFrom(previous.id)
      emit('sender-change', option.ownerAccountId)
    },

    /**
     * Makes an address the default sender, or no longer. The menu shows it once the main process has published the
     * account.
     */
    async togglePreferredFrom({
      ownerAccountId,
      isPreferred,
      email,
      source,
    }: FromIdentityOption): Promise<void> {
      if (menu.isSaving || !ownerAccountId) return
      menu.isSaving = true
      menu.error = ''
      // Null takes the preference away, so the same click on the preferred address undoes it.
      const change = { accountId: ownerAccountId, fromAddress: isPreferred ? null : email }
      const { success } = await callMain(main => main.mail?.setPreferredFromAddress(change))
      if (!success) menu.error = i18n.global.t('compose.fromPreferenceSaveFailed')
      track('compose_from_preference_updated', { source, success: String(success) })
      menu.isSaving = false
    },
  }
}

/**
 * An empty name gives the bare address without angle brackets.
 */
const formatSender = (name: string, address: string): string => (name ? `${name} <${address}>` : address)
