import { sendEvent } from './send-event.ts'

/** For events of a single screen, which need no builder: a name in snake case and flat properties. */
export const useTracking = (): Readonly<{ track: typeof sendEvent }> => ({ track: sendEvent })
