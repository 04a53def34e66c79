// Translates failures of sharing requests into messages for the user.

import type { SharingPlatform } from '#shared/types/calendar-accounts.ts'
import { isGoogleSharingPlatform } from '../../sharing-roles.ts'

/** The server says "Outlook" even where a Google account is missing. */
const isGmailMissing = (code: string, platform: SharingPlatform): boolean =>
  code === 'no_gmail_account' || (code === 'no_outlook_account' && isGoogleSharingPlatform(platform))

const RECONNECT_CODES: readonly string[] = ['no_calendar_account', 'reconnect_required', 'missing_scope']

/** Returns the key of the failure's message. */
export const sharingFailureKey = (code: string, platform: SharingPlatform): string => {
  if (isGmailMissing(code, platform)) return 'calendar.sharing.errNoGmailAccount'
  if (code === 'no_outlook_account') return 'calendar.others.noOutlookAccount'
  if (code === 'invalid_email') return 'calendar.sharing.errInvalidEmail'
  return RECONNECT_CODES.includes(code)
    ? 'calendar.sharing.errReconnectRequired'
    : 'calendar.sharing.errGeneric'
}

export const isSolvedByReconnect = (code: string, platform: SharingPlatform): boolean =>
  isGmailMissing(code, platform) || RECONNECT_CODES.includes(code)
