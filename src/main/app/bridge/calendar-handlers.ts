/*
 * Opens the browser page on which a user grants more rights to a Google or Outlook mailbox. The
 * request is reduced to a platform and optional scopes, checked, and then passed to openGrantPage
 * with the fitting provider.
 */
import { isRecord, textOf } from '#shared/outside-values.ts'
import { type GrantServices, openGrantPage } from '../account/grant-page.ts'
import { answer } from './envelope.ts'
import type { HandlersOf } from './registrar.ts'

const GRANTS = {
  google: { provider: 'google', scopes: 'gmail,calendar' },
  outlook: { provider: 'microsoft', scopes: 'email,calendar' },
} as const

export const calendarHandlers = (services: GrantServices) =>
  ({
    startConnect: (_window, request) =>
      answer(async () => {
        // A bare value such as 'google' is taken as the platform itself.
        const { platform, scopes, missingScopes } = isRecord(request)
          ? request
          : { platform: request, scopes: undefined, missingScopes: undefined }
        if (platform !== 'google' && platform !== 'outlook')
          throw new Error(`unknown platform:${String(platform)}`)
        const { provider, scopes: usualScopes } = GRANTS[platform]
        // Empty scopes fall back to the usual ones. In the log, missing scopes of calendar and
        // contacts read calendar|contacts, an empty list reads none and anything but a list reads
        // legacy.
        await openGrantPage(services, {
          provider,
          scopes: textOf(scopes) || usualScopes,
          logTag: '[Calendar]',
          action: 'startConnect',
          logContext: { platform, missing_scopes: describeMissing(missingScopes) },
        })
      }),
  }) satisfies HandlersOf<'calendar'>

/** Older callers name none. */
const describeMissing = (scopes: unknown): string =>
  Array.isArray(scopes) ? scopes.map(textOf).join('|') || 'none' : 'legacy'
