import { createFacade } from '#shared/telemetry/create-facade.ts'
import * as imapConnectEvents from '#shared/telemetry/imap-connect-events.ts'
import * as mailScreenEvents from '#shared/telemetry/mail-screen-events.ts'
import { createTracker } from './use-tracking.ts'

/** What the mail screens report: `emailOpened` sends what `buildMailEmailOpened` builds. */
export const mailTelemetry = createFacade(
  'Mail',
  { ...mailScreenEvents, ...imapConnectEvents },
  createTracker,
)
