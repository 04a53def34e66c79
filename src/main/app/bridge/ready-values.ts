// Provides the values that pages read without waiting. Each page gets them when it loads, and again whenever they
// change.

import { readStorageHosts } from '#main/agent/files/file-source.ts'
import { readMapServers } from '#main/calendar/public-services.ts'
import { takesCrashReports } from '#main/foundation/crash-reporter.ts'
import { envProvider } from '#main/foundation/env-provider.ts'
import { allLoginEndpointOrigins } from '#main/foundation/login-endpoints.ts'
import { getMainLocale } from '#main/foundation/translations.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { ReadyValues } from '#shared/bridge/tables.ts'

/**
 * Names just the two getters that are read here, so a caller can pass any object that has them,
 * with whatever else it holds.
 */
type ReadySources = Readonly<{ config: Pick<UserConfigStore, 'getLocale' | 'getKeybindings'> }>

/** Returns the values for a new window. */
export const readReadyValues = ({ config }: ReadySources): ReadyValues => ({
  app: {
    getLocalFileOrigins: envProvider.isLocalhost ? allLoginEndpointOrigins('localhost') : [],
    getStorageHosts: readStorageHosts(process.env),
  },
  calendar: { getMapServers: readMapServers(process.env) },
  crash: { takesReports: takesCrashReports() },
  keymap: { getAll: config.getKeybindings() },
  locale: { get: config.getLocale() ?? getMainLocale(), getSystemRegion: appFacts.systemLocale.region },
})

/**
 * Call this after a change is stored, as it reads the config anew. `windows` is a function, so the
 * list is as it stands at the time of the call.
 */
export const renewReadyValues = (
  sources: ReadySources & Readonly<{ windows: () => readonly PlatformWindow[] }>,
): void => {
  // Read once before the loop, so all windows get the same values in one round.
  const values = readReadyValues(sources)
  // Sends the full set even if just the locale has changed. With no window open, nothing is sent.
  for (const window of sources.windows()) window.push('readyValues', values)
}
