/*
 * Lets a window read and set the forced offline state while the app is not packaged. When
 * packaged, both calls return null and change nothing.
 */
import { forceOffline, isOfflineForced } from '#main/foundation/offline-switch.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import type { HandlersOf } from '../registrar.ts'

const readOfflineSwitch = () => (appFacts.isPackaged ? null : isOfflineForced())

export const developerHandlers = {
  isOfflineForced: readOfflineSwitch,
  forceOffline: (_window, isOn) => {
    if (!appFacts.isPackaged) forceOffline(isOn === true)
    return readOfflineSwitch()
  },
} satisfies HandlersOf<'developer'>
