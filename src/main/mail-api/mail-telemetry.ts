import { getLogger } from '#main/foundation/logger.ts'
import { trackingService } from '#main/foundation/tracking/service.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { TelemetryEvent } from '#shared/telemetry/build-event.ts'
import * as events from '#shared/telemetry/mail-events.ts'
import type { Log } from '#shared/types/log.ts'

type Track = (name: string, properties: Readonly<Record<string, unknown>>) => void

/** Everything that is reported about mail goes out here, and no failure of it reaches the caller. */
export const createMailTelemetry = (track: Track, log: Pick<Log, 'warn'>) => {
  const createReporter =
    <Arguments extends readonly unknown[]>(
      operation: string,
      build: (...args: Arguments) => TelemetryEvent,
    ) =>
    (...args: Arguments): void => {
      let name = operation
      try {
        const event = build(...args)
        name = event.name
        track(event.name, event.properties)
      } catch (error) {
        log.warn(`[MailTelemetry] Emit failed event:${name} reason:${messageOf(error)}`)
      }
    }
  return {
    action: createReporter('action', events.buildMailAction),
    actionResult: createReporter('actionResult', events.buildMailActionResult),
    groupOpRefused: createReporter('groupOpRefused', events.buildMailGroupOpRefused),
    oneClickTidy: createReporter('oneClickTidy', events.buildMailOneClickTidy),
    markAllReadStarted: createReporter('markAllReadStarted', events.buildMailMarkAllReadStarted),
    markAllReadSucceeded: createReporter('markAllReadSucceeded', events.buildMailMarkAllReadSucceeded),
    markAllReadFailed: createReporter('markAllReadFailed', events.buildMailMarkAllReadFailed),
    markAllReadResidual: createReporter('markAllReadResidual', events.buildMailMarkAllReadResidual),
    markAllReadConfirmed: createReporter('markAllReadConfirmed', events.buildMailMarkAllReadConfirmed),
    markAllReadFuseRepair: createReporter('markAllReadFuseRepair', events.buildMailMarkAllReadFuseRepair),
    uploadStarted: createReporter('uploadStarted', events.buildMailUploadStarted),
    uploadSucceeded: createReporter('uploadSucceeded', events.buildMailUploadSucceeded),
    uploadFailed: createReporter('uploadFailed', events.buildMailUploadFailed),
    noTokenLoopDetected: createReporter('noTokenLoopDetected', events.buildMailNoTokenLoopDetected),
    deltaLinksRetry: createReporter('deltaLinksRetry', events.buildMailDeltaLinksRetry),
    accountBlocked: createReporter('accountBlocked', events.buildMailAccountBlocked),
    accountAuthPaused: createReporter('accountAuthPaused', events.buildMailAccountAuthPaused),
    syncFolderIdRejected: createReporter('syncFolderIdRejected', events.buildMailSyncFolderIdRejected),
    messageGoneBlacklisted: createReporter('messageGoneBlacklisted', events.buildMailMessageGoneBlacklisted),
    messageGoneSuppressed: createReporter('messageGoneSuppressed', events.buildMailMessageGoneSuppressed),
    imapSyncOutcome: createReporter('imapSyncOutcome', events.buildMailImapSyncOutcome),
    imapWatchState: createReporter('imapWatchState', events.buildMailImapWatchState),
    smtpSendResult: createReporter('smtpSendResult', events.buildMailSmtpSendResult),
  }
}

export const MailTelemetry = createMailTelemetry(
  (name, properties) => trackingService.track(name, properties),
  getLogger('main'),
)
