// Knows the address that the message is sent from.

import { computed } from 'vue'
import type { ComposerContext } from '../composer-context.ts'
import {
  buildComposeIdentityContext,
  type FromIdentityOption,
  resolveDefaultFromOption,
  resolveInitialFromOption,
  scopeFromOptionsForMode,
} from '../from-identities.ts'
import { deliveredFromOption, fallbackAccountId, initialAccountId, initialFromAddress } from './from-seed.ts'

export const createFromIdentity = ({ inputs, state }: ComposerContext) => {
  /** All addresses of the user, and those that a reply leaves out. */
  const identityCtx = computed(() => {
    const { accounts, originMail } = inputs
    const origin = accounts.find(({ id }) => id === originMail?.accountId)
    const options = buildComposeIdentityContext({ accounts }).options
    const selfAccountId = origin?.id ?? fallbackAccountId(inputs, options)
    return buildComposeIdentityContext({ accounts, selfAccountId })
  })
  /**
   * The senders that the user can choose from. A reply, a forward and a saved draft keep their account. A new message
   * by the agent can change it.
   */
  const offeredFromOptions = computed(() => {
    const isNewFromAgent = inputs.initialDraft && !inputs.quoteMode
    const mode = isNewFromAgent ? 'new' : inputs.mode
    return scopeFromOptionsForMode(identityCtx.value.options, mode, state.fromAccountId)
  })
  const selectedFromOption = computed((): FromIdentityOption | null => {
    const { options } = identityCtx.value
    const ownOptions = options.filter(({ ownerAccountId }) => ownerAccountId === state.fromAccountId)
    // The chosen alias can be taken away while the user writes. A saved draft would still leave from it.
    return options.find(({ id }) => id === state.fromIdentityKey) ?? resolveDefaultFromOption(ownOptions)
  })
  /** The sender that the draft records. Null for the account's own address, unless the user has picked it. */
  const selectedFromAddress = computed((): string | null => {
    const option = selectedFromOption.value
    return option && (!option.isPrimary || state.isFromPicked) ? option.email : null
  })

  return {
    identityCtx,
    offeredFromOptions,
    selectedFromOption,
    selectedFromAddress,

    initAccount(): void {
      const { options } = identityCtx.value
      state.fromAccountId = initialAccountId(inputs, options)
      const hint = { accountId: state.fromAccountId, from_address: initialFromAddress(inputs, options) }
      const option =
        deliveredFromOption(inputs, options) ?? resolveInitialFromOption(offeredFromOptions.value, hint)
      state.fromIdentityKey = option?.id ?? ''
    },
  }
}
