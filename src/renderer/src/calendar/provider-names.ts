/** Names of the providers whose calendars the user can connect. */
export const PROVIDER_NAMES = { google: 'Google', outlook: 'Outlook' } as const
