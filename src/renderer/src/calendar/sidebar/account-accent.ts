import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import type { Account } from '#shared/types/account.ts'
import type { CalendarEntry } from '#shared/types/calendar-accounts.ts'

const ACCENTS = { gmail: '#3b82f6', outlook: '#7c5bea', other: '#10b981' } as const

/** Without a calendar that has a colour, an account has that of its provider. */
export const accountAccent = ({ platform }: Account, primary: CalendarEntry | undefined): string => {
  if (primary?.color) return primary.color
  const kind = canonicalPlatform(platform)
  return kind === 'gmail' || kind === 'outlook' ? ACCENTS[kind] : ACCENTS.other
}
