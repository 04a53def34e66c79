// Chooses the account and the address that a composer starts with.

import { bareAddressOf, sameEmail } from '#shared/mail/addresses.ts'
import type { ComposerInputs } from '../composer-context.ts'
import {
  type Delivery,
  type FromIdentityOption,
  resolveAddressedAlias,
  resolveDeliveredFromOption,
  resolveForwardFromOption,
} from '../from-identities.ts'

type Inputs = Readonly<ComposerInputs>
type Options = readonly FromIdentityOption[]

/** Null only when the user has no account. */
export const initialAccountId = (inputs: Inputs, options: Options): string | null => {
  const { mode, originMail, accounts } = inputs
  const ownerId = mode === 'new' ? null : originMail?.accountId
  return accounts.find(({ id }) => id === ownerId)?.id ?? fallbackAccountId(inputs, options)
}

/** The account when no original message names one: the agent's own choice, the open account, or the default one. */
export const fallbackAccountId = (inputs: Inputs, options: Options): string | null => {
  const { accounts, activeAccountId, initialDraft } = inputs
  const owners = options
    .filter(({ email }) => sameEmail(email, initialDraft?.fromAddress))
    .map(({ ownerAccountId }) => ownerAccountId)
  const candidates = owners.length > 0 ? accounts.filter(({ id }) => owners.includes(id)) : accounts
  const chosen =
    candidates.find(({ id }) => id === activeAccountId) ??
    candidates.find(({ isDefault }) => isDefault) ??
    candidates[0]
  return chosen?.id ?? null
}

export const initialFromAddress = (inputs: Inputs, options: Options): string | null => {
  const { mode, initialDraft, originMail } = inputs
  if (initialDraft?.fromAddress) return initialDraft.fromAddress
  if (initialDraft || isAnswer(inputs)) return resolveAddressedAlias(deliveryOf(inputs, options))
  return mode === 'draft' ? bareAddressOf(originMail?.from) || null : null
}

/** The sender of an answer or a forward: the identity that got the original message. */
export const deliveredFromOption = (inputs: Inputs, options: Options): FromIdentityOption | null => {
  const { mode, initialDraft, originMail, activeAccountId: openAccountId } = inputs
  if (initialDraft?.fromAddress) return null
  const isAgentAnswer = Boolean(initialDraft && originMail)
  if (!isAgentAnswer && !isAnswer(inputs)) return null
  const delivery = deliveryOf(inputs, options)
  return mode === 'forward' && !isAgentAnswer
    ? resolveForwardFromOption({ ...delivery, openAccountId })
    : resolveDeliveredFromOption(delivery)
}

const isAnswer = ({ mode }: Inputs): boolean => mode !== 'new' && mode !== 'draft'

const deliveryOf = ({ originMail }: Inputs, options: Options): Delivery => ({
  options,
  ownerAccountId: originMail?.accountId,
  originFrom: originMail?.from,
  originTo: originMail?.to,
  originCc: originMail?.cc,
})
