import { appLocation } from '#main/foundation/app-location.ts'
import { flushDeferredJsonWritesSync } from '#main/foundation/deferred-json.ts'
import type { Core } from './core.ts'

/** What belongs to this copy of the application, whoever is signed in. */
export const createInstallation = ({ device }: Core) => ({
  start: [
    { name: 'install location', run: () => appLocation.probeAppLocation() },
    { name: 'device', run: () => device.initialize() },
  ],
  quit: [{ name: 'preferences', run: flushDeferredJsonWritesSync }],
})
