// Lists the choices for notifications of each address, and their labels.

import { accountDisplayEmail, canonicalPlatform } from '#shared/mail/account-ids.ts'
import type { MailNotificationMode } from '#shared/mail/notification-modes.ts'
import type { Account } from '#shared/types/account.ts'

type Providers = ReadonlySet<string>

/** An address for which the user sets notifications. It can be connected as several accounts. */
export type NotificationMailbox = Readonly<{
  /** The id of its first account. */
  id: string
  /** The key under which the settings keep the mode of the address. */
  email: string
  label: string
  providers: Providers
}>

const providerOf = ({ platform }: Account): string =>
  platform === 'azure' ? 'outlook' : (canonicalPlatform(platform) ?? platform)

export const groupMailboxes = (accounts: readonly Account[]): readonly NotificationMailbox[] => {
  const byEmail = Map.groupBy(accounts, ({ email }) => email.trim().toLowerCase())
  return [...byEmail].flatMap(([email, [first, ...others]]) =>
    first
      ? {
          id: first.id,
          email,
          label: accountDisplayEmail(first) || first.name,
          providers: new Set([first, ...others].map(providerOf)),
        }
      : [],
  )
}

const MODE_LABEL_KEYS: Readonly<Record<MailNotificationMode, string>> = {
  all: 'settings.notifications.all',
  primary: 'settings.notifications.modePrimaryOnly',
  primary_only: 'settings.notifications.modePrimaryOnly',
  high_priority_only: 'settings.notifications.modeHighPriorityOnly',
  focused_only: 'settings.notifications.modeFocusedOnly',
  vedovud_needs_you: 'settings.notifications.needsYou',
  vedovud_important: 'settings.notifications.needsYouUpcoming',
  none: 'settings.notifications.none',
}

export const modeLabelKey = (mode: MailNotificationMode): string => MODE_LABEL_KEYS[mode]

/** Lists the modes that work with all these providers. The current one is always among them, last if it does not. */
export const listModes = (
  providers: Providers,
  current?: MailNotificationMode,
): readonly MailNotificationMode[] => {
  const ofProvider = (provider: string, modes: readonly MailNotificationMode[]) =>
    providers.size === 1 && providers.has(provider) ? modes : []
  const modes: readonly MailNotificationMode[] = [
    'all',
    ...ofProvider('gmail', ['primary_only', 'high_priority_only']),
    ...ofProvider('outlook', ['focused_only']),
    'vedovud_needs_you',
    'vedovud_important',
    'none',
  ]
  return !current || modes.includes(current) ? modes : [...modes, current]
}
