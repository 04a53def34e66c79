// Finds the connected mailboxes that cannot provide their calendar, and one reason for each.

import { mailProviderForAccount } from '#renderer/mail/account-rules.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { Account } from '#shared/types/account.ts'
import type { CalendarEntry } from '#shared/types/calendar-accounts.ts'
import { calendarAccountHealthKind } from '../store/account-health.ts'
import type { AccountReadFailure } from '../store/state.ts'

/** In display order. */
const HEALTH_KINDS = ['reauth', 'needs_reconnect', 'unavailable', 'missing_scope'] as const
/**
 * Derived from the array, so a new kind is added there, at its place in the display order.
 */
export type HealthKind = (typeof HEALTH_KINDS)[number]

type Provider = 'google' | 'outlook'

export type HealthRow = Readonly<{
  /** Unique for each mailbox and kind. */
  key: string
  account: Account
  provider: Provider
  kind: HealthKind
}>

export type HealthSources = Readonly<{
  accounts: readonly Account[]
  platformsNeedingReconnect: readonly Provider[]
  calendarAccountReadFailures: ReadonlyMap<string, AccountReadFailure>
  providerCalendars: readonly CalendarEntry[]
}>

/** Lists only mailboxes that a new sign-in can repair. */
export const listHealthRows = (sources: HealthSources): readonly HealthRow[] =>
  sources.accounts.flatMap(account => {
    const provider = mailProviderForAccount(account)
    // Only an explicit false counts as disconnected; an account without the field is still
    // checked.
    if (!provider || account.isShared || account.isConnected === false || isImapAccountId(account.id))
      return []
    const kind = kindOf(account, provider, sources)
    // For example "gmail-second:missing_scope". The key changes when the mailbox gets a different
    // kind.
    return kind ? { key: `${account.id}:${kind}`, account, provider, kind } : []
  })

/**
 * The first match wins, so the order of the checks decides which reason is shown. A suspended
 * mailbox without the calendar scope is "unavailable", because the scope is checked last.
 */
const kindOf = (
  account: Account,
  provider: Provider,
  { platformsNeedingReconnect, calendarAccountReadFailures, providerCalendars }: HealthSources,
): HealthKind | null => {
  if (account.needsReauth) return 'reauth'
  // Applies to all mailboxes of the provider that do not already need a sign-in of their own.
  if (platformsNeedingReconnect.includes(provider)) return 'needs_reconnect'
  // Comes before the suspension check, so a suspended mailbox whose failure asks for a sign-in
  // gets "reauth".
  const failure = calendarAccountHealthKind(calendarAccountReadFailures.get(account.id), providerCalendars)
  if (failure) return failure
  if (account.suspended) return 'unavailable'
  return account.hasCalendarScope ? null : 'missing_scope'
}

export type HealthGroup = Readonly<{ kind: HealthKind; rows: readonly HealthRow[] }>

/**
 * Goes through the kinds rather than the rows, which puts the groups in display order. Rows keep
 * their given order within a group, and kinds without rows are dropped, so no rows give no groups.
 */
export const groupHealthRows = (rows: readonly HealthRow[]): readonly HealthGroup[] =>
  HEALTH_KINDS.map(kind => ({ kind, rows: rows.filter(row => row.kind === kind) })).filter(
    group => group.rows.length > 0,
  )
