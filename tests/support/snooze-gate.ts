import { getLogger } from '#main/foundation/logger.ts'
import { configureSnoozeGate } from '#shared/mail/snooze.ts'
import { afterUse } from './after-use.ts'

/** Switches snoozing on or off until the end of the test. */
export const switchSnooze = (isOn: boolean): void => {
  configureSnoozeGate(async () => isOn, getLogger('main'))
  afterUse(() => configureSnoozeGate(async () => false, getLogger('main')))
}
