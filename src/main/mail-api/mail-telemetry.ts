import { getLogger } from '#main/foundation/logger.ts'
import { trackingService } from '#main/foundation/tracking/service.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { TelemetryEvent } from '#shared/telemetry/build-event.ts'
import * as events from '#shared/telemetry/mail-events.ts'
import type { Log } from '#shared/types/log.ts'

type Track = (name: string, properties: Readonly<Record<string, unknown>>) => void

/** Everything that is reported about mail goes out here, and no failure of it reaches the caller. */
export const createMailTelemetry = (track: Track, log: Pick<Log, 'warn'>) => {
  const reporter =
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
    action: reporter('action', events.buildMailAction),
    actionResult: reporter('actionResult', events.buildMailActionResult),
    groupOpRefused: reporter('groupOpRefused', events.buildMailGroupOpRefused),
    oneClickTidy: reporter('oneClickTidy', events.buildMailOneClickTidy),
    markAllReadStarted: reporter('markAllReadStarted', events.buildMailMarkAllReadStarted),
    markAllReadSucceeded: reporter('markAllReadSucceeded', events.buildMailMarkAllReadSucceeded),
    markAllReadFailed: reporter('markAllReadFailed', events.buildMailMarkAllReadFailed),
    markAllReadResidual: reporter('markAllReadResidual', events.buildMailMarkAllReadResidual),
    markAllReadConfirmed: reporter('markAllReadConfirmed', events.buildMailMarkAllReadConfirmed),
    markAllReadFuseRepair: reporter('markAllReadFuseRepair', events.buildMailMarkAllReadFuseRepair),
    uploadStarted: reporter('uploadStarted', events.buildMailUploadStarted),
    uploadSucceeded: reporter('uploadSucceeded', events.buildMailUploadSucceeded),
    uploadFailed: reporter('uploadFailed', events.buildMailUploadFailed),
    noTokenLoopDetected: reporter('noTokenLoopDetected', events.buildMailNoTokenLoopDetected),
    deltaLinksRetry: reporter('deltaLinksRetry', events.buildMailDeltaLinksRetry),
    accountBlocked: reporter('accountBlocked', events.buildMailAccountBlocked),
    accountAuthPaused: reporter('accountAuthPaused', events.buildMailAccountAuthPaused),
    syncFolderIdRejected: reporter('syncFolderIdRejected', events.buildMailSyncFolderIdRejected),
    messageGoneBlacklisted: reporter('messageGoneBlacklisted', events.buildMailMessageGoneBlacklisted),
    messageGoneSuppressed: reporter('messageGoneSuppressed', events.buildMailMessageGoneSuppressed),
    imapSyncOutcome: reporter('imapSyncOutcome', events.buildMailImapSyncOutcome),
    imapWatchState: reporter('imapWatchState', events.buildMailImapWatchState),
    smtpSendResult: reporter('smtpSendResult', events.buildMailSmtpSendResult),
  }
}

export const MailTelemetry = createMailTelemetry(
  (name, properties) => trackingService.track(name, properties),
  getLogger('main'),
)
