/*
 * Reduces a provider's answer of unknown shape to known values, so that an unexpected word becomes
 * null instead of reaching the callers.
 */
import { isRecord } from '#shared/outside-values.ts'
import { filledText, wordOf } from '#shared/read-fields.ts'
import type { CalendarPlatformConnection } from '#shared/types/calendar-accounts.ts'

const SYNC_STATES = ['syncing', 'disabled', 'not_synced'] as const
const CONNECTION_STATES = ['connected', 'not_connected', 'needs_reconnect', 'blocked_by_org_policy'] as const

/** Reads the state of one provider's calendars. Older servers send only yes or no. */
export const _readPlatform = (value: unknown): CalendarPlatformConnection => {
  if (!isRecord(value)) return { connected: value === true, oauthUrl: null }
  // The policy flag outranks the status word: a record with the flag and "connected" as its
  // connection_status still gives "blocked_by_org_policy".
  const isBlocked = value.blocked_by_org_policy === true
  return {
    connected: value.connected === true,
    oauthUrl: filledText(value.oauth_url) ?? null,
    syncStatus: wordOf(SYNC_STATES, value.sync_status) ?? null,
    connectionState: isBlocked
      ? 'blocked_by_org_policy'
      : (wordOf(CONNECTION_STATES, value.connection_status) ?? null),
  }
}
