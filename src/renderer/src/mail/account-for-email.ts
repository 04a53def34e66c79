// Finds the account of an e-mail of which only a part is known, as in an agent's reference to it.

import { canonicalPlatform, type ProviderKind } from '#shared/mail/account-ids.ts'
import { platformOfMessageId } from '#shared/mail/message-ids.ts'
import type { Account } from '#shared/types/account.ts'

type AccountIdentity = Pick<Account, 'id' | 'email' | 'platform'>

export type EmailContext<Candidate> = Readonly<{
  accounts: readonly Candidate[]
  /** The account under which a copy of the e-mail is cached. */
  cachedAccountId?: string | null
  /** The address of the account. */
  email?: string | null
  /**
   * Consulted only when several accounts share the address; alone it decides nothing.
   */
  platform?: string | null
  messageId?: string | null
}>

type Basis = 'cache-row' | 'unique-address' | 'single-account' | 'explicit-platform' | 'id-shape'

export type AccountResolution<Candidate = Account> =
  | Readonly<{ status: 'resolved'; account: Candidate; basis: Basis }>
  | Readonly<{ status: 'unknown' }>
  | Readonly<{ status: 'ambiguous'; candidates: Candidate[] }>

/**
 * Tries the cached account first, then the address. The platform and the shape of the message id
 * only choose among accounts with that address: if a Gmail and an IMAP account share it, the
 * platform `gmail` gives the first, with the basis `explicit-platform`.
 */
export const resolveAccountForEmailContext = <Candidate extends AccountIdentity>(
  context: EmailContext<Candidate>,
): AccountResolution<Candidate> => {
  const { accounts } = context
  const cachedId = normalize(context.cachedAccountId)
  // An empty id is not looked up, so it cannot match an account with a blank one. An id that is
  // not in the list falls through to the address.
  const cached = cachedId && accounts.find(account => normalize(account.id) === cachedId)
  if (cached) return { status: 'resolved', account: cached, basis: 'cache-row' }

  const address = normalize(context.email)
  // A lone account is assumed only where no address is given. An address that no account has gives
  // `unknown`, even with one account.
  if (!address) return resolveOnly(accounts, 'single-account') ?? { status: 'unknown' }
  const candidates = accounts.filter(account => normalize(account.email) === address)
  if (candidates.length === 0) return { status: 'unknown' }

  // A null provider selects nothing; otherwise an unrecognised platform would match accounts whose
  // own platform is unrecognised.
  const selectByProvider = (provider: ProviderKind | null) =>
    candidates.filter(account => provider !== null && canonicalPlatform(account.platform) === provider)
  return (
    resolveOnly(candidates, 'unique-address') ??
    resolveOnly(selectByProvider(canonicalPlatform(context.platform)), 'explicit-platform') ??
    resolveOnly(selectByProvider(platformOfMessageId(context.messageId)), 'id-shape') ?? {
      status: 'ambiguous',
      candidates,
    }
  )
}

const normalize = (text: string | null | undefined): string => text?.trim().toLowerCase() ?? ''

/**
 * Null for no account and for two or more, which lets `??` go on to the next clue.
 */
const resolveOnly = <Candidate>(
  [account, other]: readonly Candidate[],
  basis: Basis,
): AccountResolution<Candidate> | null => (account && !other ? { status: 'resolved', account, basis } : null)
