// The connected accounts of a user, with their settings and the troubles that tests can give them.

import { sameEmail } from '#shared/mail/addresses.ts'
import { Refusal } from '../answers.ts'
import { keptRecords, keptValue } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'
import { imapAccounts } from './imap/imap-accounts.ts'
import { imapPasswords } from './imap/imap-passwords.ts'
import { watchLeases, watchProgress } from './imap/inbox-watch.ts'
import type { MailAccount } from './mail-account.ts'
import { mailboxes } from './mailboxes.ts'
import { snoozes } from './snoozes.ts'

/** The sender address and name that the user has chosen for a mailbox. */
export type SenderSettings = Readonly<{ preferredFromAddress?: string | null; senderName?: string | null }>

/** What is wrong with an account at its provider. A healthy account has no entry. */
export type AccountTrouble = Readonly<{
  needsReauth?: true
  /** The consent was withdrawn. Unlike with `needsReauth`, the account list does not show it yet. */
  isGrantRevoked?: true
  isTenantBlocked?: true
  /** The provider has deleted the mailbox. Set by `dropAccount`. */
  isGone?: true
  degradedReason?: string
}>

/** The user's order of accounts by id, the primary one first. Accounts that are not listed come last. */
export const accountOrder = keptValue<readonly string[]>('account-order', [])

/** Sender settings by account id. */
export const senderSettings = keptRecords<SenderSettings>('sender-settings')
/** The permissions that the user has not given for a Gmail or Outlook mailbox, by account id. */
export const missingPermissions = keptRecords<readonly ('calendar' | 'contacts' | 'rules')[]>(
  'missing-permissions',
  sample =>
    Object.fromEntries(
      sample
        .mailboxes()
        .filter(({ provider, sharedThrough }) => provider === 'outlook' && !sharedThrough)
        .map(({ accountId }) => [accountId, ['contacts']]),
    ),
)

/** Functions that delete what other subjects store about a removed account. */
export const accountRemovals = (): Set<(accountId: string) => void> => new Set()

export const accountTroubles = (): Map<string, AccountTrouble> => new Map()

/** Why the calendars of an account cannot be read although its mail can, by account id. */
export const calendarTroubles = (): Map<string, 'reauth_required' | 'provider_read_failed'> => new Map()

export const findAccount = (store: UserStore, accountId: string): MailAccount | undefined => {
  const imapAccount = store.of(imapAccounts).find(accountId)
  if (imapAccount) return { accountId, provider: 'imap', address: imapAccount.address }
  const mailbox = store.of(mailboxes).find(accountId)
  return mailbox && { accountId, provider: mailbox.provider, address: mailbox.owner.address }
}

/** Finds the trouble of an account. A shared mailbox has those of the mailbox through which it is reached. */
const troubleOf = (store: UserStore, accountId: string): AccountTrouble | undefined => {
  const { known } = store.of(mailboxes)
  const through = known.find(mailbox => mailbox.accountId === accountId)?.sharedThrough
  const owner = through && known.find(mailbox => mailbox.owner.address === through)
  const troubles = store.of(accountTroubles)
  return troubles.get(accountId) ?? (owner ? troubles.get(owner.accountId) : undefined)
}

/**
 * Whether the user has to sign in again. After a restart this can be because the password was only in memory.
 */
export const needsSignIn = (store: UserStore, { accountId }: Pick<MailAccount, 'accountId'>): boolean =>
  troubleOf(store, accountId)?.needsReauth ??
  (store.of(imapAccounts).find(accountId) !== undefined && store.of(imapPasswords).isLost(accountId))

/** Lists all accounts in the order in which they were connected. */
export const allAccounts = (store: UserStore): readonly MailAccount[] =>
  [...store.of(mailboxes).all, ...store.of(imapAccounts).all()].flatMap(
    ({ accountId }) => findAccount(store, accountId) ?? [],
  )

export const findAccountByAddress = (
  store: UserStore,
  provider: string,
  address: string,
): MailAccount | undefined =>
  allAccounts(store).find(account => account.provider === provider && sameEmail(account.address, address))

/**
 * Removes an account with its settings and the shared mailboxes that are reached through it. Returns false
 * when there is no such account.
 */
export const removeAccount = (store: UserStore, accountId: string): boolean =>
  store.transaction(() => {
    const order = store.of(accountOrder)
    order.set(order.get().filter(id => id !== accountId))
    store.of(senderSettings).delete(accountId)
    store.of(accountTroubles).delete(accountId)
    store.of(calendarTroubles).delete(accountId)
    store.of(watchProgress).delete(accountId)
    store.of(watchLeases).end(accountId)
    store.of(snoozes).forgetAccount(accountId)
    for (const forget of store.of(accountRemovals)) forget(accountId)
    const address = store.of(mailboxes).find(accountId)?.owner.address
    const shared = store.of(mailboxes).all.filter(({ sharedThrough }) => address && sharedThrough === address)
    for (const mailbox of shared) removeAccount(store, mailbox.accountId)
    return store.of(imapAccounts).remove(accountId) || store.of(mailboxes).disconnect(accountId)
  })

/** Removes an account as if its provider had deleted it: later requests for its mail are told so. */
export const dropAccount = (store: UserStore, accountId: string): void => {
  removeAccount(store, accountId)
  store.of(accountTroubles).set(accountId, { isGone: true })
}

/** Throws a refusal when the provider would not give access to the account's mail. */
export const assertProviderAdmits = (store: UserStore, accountId = ''): void => {
  const { needsReauth, isGrantRevoked, isTenantBlocked, isGone } = troubleOf(store, accountId) ?? {}
  if (isGone) throw new Refusal(404, 'account_not_found', 'This mailbox no longer exists')
  if (isTenantBlocked) {
    const code = 'tenant_resource_disabled'
    throw new Refusal(403, code, 'An administrator has blocked this application', { error_code: code })
  }
  if (needsReauth || isGrantRevoked)
    throw new Refusal(401, 'needs_reauth', 'Sign in to this mailbox again', { needs_reauth: true })
}
