// The usage events about mail that the main process sends, one builder each. They only copy and coarsen what
// they are given. Those of the UI's screens are in `mail-screen-events.ts`.

import { eventsOf, type GivenProperties, type TelemetryEvent } from './build-event.ts'
import {
  bucketCount,
  checkedCode,
  folderTypeOf,
  imapTelemetryProfile,
  rounded,
  roundedFromZero,
  shortHash,
  telemetryCode,
} from './values.ts'

/**
 * Binds the domain once; each builder then adds an event name and its properties.
 */
const mailEvent = eventsOf('mail')

/** The provider named for everything that this device does over IMAP and SMTP itself. */
const NATIVE_MAIL_PROVIDER = 'imap'

/**
 * Ids of folders and accounts do not go out as they are: folders are reduced to a type and
 * accounts to a short hash.
 */
type Id = string | null | undefined
/**
 * Codes pass through checkedCode or telemetryCode, depending on the event, before they are sent.
 */
type Code = string | null | undefined
type Scope = 'single' | 'batch' | 'thread'

/** The outcome of a sync or a send, by class of failure. */
type TransportStatus =
  'ok' | 'auth_failed' | 'timeout' | 'network' | 'paused' | 'server_error' | 'rejected' | 'unknown'

// Actions of the user

export const buildMailAction = (input: {
  action: string
  source: string
  scope: Scope
  /**
   * Sent as a range and not as the number itself: 30 becomes '21-50'.
   */
  count: number
  /**
   * Reduced to a kind of folder: 'INBOX' is reported as 'inbox', and a folder named 'Family' as
   * 'custom'.
   */
  folder?: Id
  toFolder?: Id
  /** The new state of a toggle: read or unread, starred or not. */
  value?: boolean
  /** How many waiting changes this one has replaced. */
  merged?: number
  /**
   * False is reported, while a missing value leaves the property out, so the two can be told
   * apart.
   */
  offline?: boolean
  undoPath?: string
  /**
   * An empty reason leaves the property out.
   */
  undoFailReason?: Code
  /**
   * Sent as a short hash, under the name account_id_hash.
   */
  accountId?: Id
}): TelemetryEvent =>
  mailEvent('mail_action', {
    action: input.action,
    source: input.source,
    scope: input.scope,
    count_bucket: bucketCount(input.count),
    folder_type: folderTypeOf(input.folder),
    to_folder_type: folderTypeOf(input.toFolder),
    value: input.value,
    merged: input.merged === undefined ? undefined : input.merged > 0,
    offline: input.offline,
    undo_path: input.undoPath,
    undo_fail_reason: checkedCode(input.undoFailReason),
    account_id_hash: shortHash(input.accountId),
  })

export const buildMailActionResult = (input: {
  action: string
  result: 'success' | 'failed' | 'discarded'
  /**
   * Rounded to whole milliseconds, so 12.6 becomes 13. A missing duration leaves the property out
   * instead of reporting 0.
   */
  durationMs?: number
  apiDurationMs?: number
  /**
   * Copied as given, like the two counts below; there is no range as in count_bucket.
   */
  attemptCount?: number
  errorType?: Code
  successCount?: number
  failCount?: number
  accountId?: Id
}): TelemetryEvent =>
  mailEvent('mail_action_result', {
    action: input.action,
    result: input.result,
    duration_ms: rounded(input.durationMs),
    api_duration_ms: rounded(input.apiDurationMs),
    attempt_count: input.attemptCount,
    error_type: checkedCode(input.errorType),
    success_count: input.successCount,
    fail_count: input.failCount,
    account_id_hash: shortHash(input.accountId),
  })

/** Sent when a group mailbox takes no such change. That is a correct outcome, not a failure. */
export const buildMailGroupOpRefused = (input: {
  /**
   * Copied into the event unchanged, as is the surface.
   */
  opType: string
  surface: string
  scope: Scope
  accountId?: Id
}): TelemetryEvent =>
  mailEvent('mail_group_op_refused', {
    op_type: input.opType,
    surface: input.surface,
    scope: input.scope,
    account_id_hash: shortHash(input.accountId),
  })

/** Sends any event of the tidy service, which names its events itself. */
export const buildMailOneClickTidy = (name: string, properties: GivenProperties): TelemetryEvent =>
  mailEvent(name, properties)

// Marking a whole folder read: the request, its answer, and the end of the mask over the folder

type FolderRead = { folder?: Id; provider?: string | null; accountId?: Id }

/**
 * The properties that the events of marking a folder read have in common. A null provider becomes
 * undefined because an event would keep null as a value.
 */
const folderRead = (input: FolderRead) => ({
  folder_type: folderTypeOf(input.folder),
  provider: input.provider ?? undefined,
  account_id_hash: shortHash(input.accountId),
})

/**
 * Only a null or undefined scope becomes 'folder'; any other string is kept.
 */
export const buildMailMarkAllReadStarted = (input: FolderRead & { scope?: string }): TelemetryEvent =>
  mailEvent('mail_mark_all_read_started', { ...folderRead(input), scope: input.scope ?? 'folder' })

/**
 * The duration is copied as given, without the rounding that wait_ms gets in the confirmed event:
 * 12.4 stays 12.4.
 */
export const buildMailMarkAllReadSucceeded = (
  input: FolderRead & { durationMs: number; scope?: string },
): TelemetryEvent =>
  mailEvent('mail_mark_all_read_succeeded', {
    ...folderRead(input),
    duration_ms: input.durationMs,
    scope: input.scope ?? 'folder',
  })

export const buildMailMarkAllReadFailed = (
  input: FolderRead & { durationMs: number; errorType?: Code; scope?: string },
): TelemetryEvent => {
  // Takes the hash out of the shared properties so that it can be put back further down. Spreading
  // folderRead whole would send the same values but move the hash ahead of the duration.
  const { account_id_hash, ...folder } = folderRead(input)
  return mailEvent('mail_mark_all_read_failed', {
    ...folder,
    duration_ms: input.durationMs,
    error_type: checkedCode(input.errorType),
    account_id_hash,
    scope: input.scope ?? 'folder',
  })
}

/**
 * The residual count is exact, unlike the counts of written and patched rows, which are sent as
 * ranges.
 */
export const buildMailMarkAllReadResidual = (
  input: FolderRead & { residualCount: number; fuseTriggered: boolean },
): TelemetryEvent => {
  // The hash is taken out here too, to follow the event's own two properties.
  const { account_id_hash, ...folder } = folderRead(input)
  return mailEvent('mail_mark_all_read_residual', {
    ...folder,
    residual_count: input.residualCount,
    fuse_triggered: input.fuseTriggered,
    account_id_hash,
  })
}

/**
 * Rows are reported as a range. The wait is rounded and has 0 as its lower limit, so a clock that
 * was set back cannot give a negative wait.
 */
export const buildMailMarkAllReadConfirmed = (
  input: FolderRead & { rowsWritten: number; waitMs: number },
): TelemetryEvent =>
  mailEvent('mail_mark_all_read_confirmed', {
    ...folderRead(input),
    rows_written_bucket: bucketCount(input.rowsWritten),
    wait_ms: roundedFromZero(input.waitMs),
  })

/**
 * The patched count is required for each result, so a caller whose fetch failed has to pass a
 * number as well.
 */
export const buildMailMarkAllReadFuseRepair = (
  input: FolderRead & { result: 'fetch_failed' | 'patched' | 'nothing_to_patch'; patchedCount: number },
): TelemetryEvent =>
  mailEvent('mail_mark_all_read_fuse_repair', {
    ...folderRead(input),
    result: input.result,
    patched_count_bucket: bucketCount(input.patchedCount),
  })

// Uploads of attachments

type Upload = { path: string; sizeBytes: number }
/**
 * Known once an upload has ended: the events for success and failure carry it, the one for the
 * start does not.
 */
type UploadMethod = 'direct' | 'direct_retry' | 'fallback'

/**
 * The size is sent in exact bytes, under the same name in all three upload events, so that they
 * can be compared.
 */
export const buildMailUploadStarted = (input: Upload): TelemetryEvent =>
  mailEvent('attachment_upload_started', { path: input.path, size_bytes: input.sizeBytes })

/**
 * The duration is rounded to whole milliseconds, and a negative one is raised to 0.
 */
export const buildMailUploadSucceeded = (
  input: Upload & { method: UploadMethod; durationMs: number },
): TelemetryEvent =>
  mailEvent('attachment_upload_succeeded', {
    path: input.path,
    size_bytes: input.sizeBytes,
    method: input.method,
    duration_ms: roundedFromZero(input.durationMs),
  })

/**
 * Has a status in place of the duration. The status key is required but may hold null or
 * undefined.
 */
export const buildMailUploadFailed = (
  input: Upload & { method: UploadMethod; status: Code },
): TelemetryEvent =>
  mailEvent('attachment_upload_failed', {
    path: input.path,
    size_bytes: input.sizeBytes,
    method: input.method,
    status: telemetryCode(input.status),
  })

// The health of accounts and of their synchronisation

type WithProvider = { platform: string }

/**
 * The property is called platform here and in the other events built on WithProvider, whereas the
 * events of marking a folder read call theirs provider.
 */
export const buildMailNoTokenLoopDetected = (input: WithProvider & { streak: number }): TelemetryEvent =>
  mailEvent('mail_no_token_loop_detected', { platform: input.platform, streak: input.streak })

/**
 * The three counts are copied separately; nothing here checks that recovered and failedAgain add
 * up to retried.
 */
export const buildMailDeltaLinksRetry = (input: {
  reason: 'startup' | 'interval'
  outcome: 'ok' | 'error'
  retried: number
  recovered: number
  failedAgain: number
}): TelemetryEvent =>
  mailEvent('mail_delta_links_retry', {
    reason: telemetryCode(input.reason),
    outcome: input.outcome,
    retried: input.retried,
    recovered: input.recovered,
    failed_again: input.failedAgain,
  })

export const buildMailAccountBlocked = (input: WithProvider & { reason: Code }): TelemetryEvent =>
  mailEvent('mail_account_blocked', { platform: input.platform, reason: telemetryCode(input.reason) })

/**
 * Adds the exact number of paused queues to what the event for a blocked account reports.
 */
export const buildMailAccountAuthPaused = (
  input: WithProvider & { reason: Code; pausedQueues: number },
): TelemetryEvent =>
  mailEvent('mail_account_auth_paused', {
    platform: input.platform,
    reason: telemetryCode(input.reason),
    paused_queues: input.pausedQueues,
  })

/**
 * The source tells which side turned the id down. The id itself is not an input, so it cannot end
 * up in the event.
 */
export const buildMailSyncFolderIdRejected = (
  input: WithProvider & { code: Code; source: 'client' | 'server' },
): TelemetryEvent =>
  mailEvent('mail_sync_folder_id_rejected', {
    platform: input.platform,
    code: telemetryCode(input.code),
    source: input.source,
  })

export const buildMailMessageGoneBlacklisted = (input: WithProvider & { source: string }): TelemetryEvent =>
  mailEvent('mail_message_gone_blacklisted', { platform: input.platform, source: input.source })

/**
 * Reports a number of suppressions in one event, with the count copied as given.
 */
export const buildMailMessageGoneSuppressed = (
  input: WithProvider & { source: string; suppressedCount: number },
): TelemetryEvent =>
  mailEvent('mail_message_gone_suppressed', {
    platform: input.platform,
    source: input.source,
    suppressed_count: input.suppressedCount,
  })

// Direct connections to IMAP and SMTP servers

export const buildMailImapSyncOutcome = (input: {
  /**
   * May be any value: 'someone', for example, is reported as 'unknown', while 'icloud' keeps its
   * name.
   */
  profile: unknown
  source: 'watcher' | 'delta'
  trigger?: string
  /**
   * A sync can end in two more ways than a send, so they are added here and not to the shared
   * type.
   */
  status: TransportStatus | 'standby' | 'lease_lost'
  errorCode?: Code
  classification?: string
  /**
   * Limited to 0 from below and rounded, so -4 is reported as 0.
   */
  durationMs: number
  folderCount?: number
  newMessageCount?: number
  attempt?: number
  /**
   * Treated as a code, not hashed as account ids are.
   */
  watcherInstanceId?: Code
  tickOrigin?: string
  tickSequence?: number
  /**
   * Handled like the duration: -1 is reported as 0.
   */
  intervalMs?: number
}): TelemetryEvent =>
  mailEvent('mail_imap_sync_outcome', {
    provider: NATIVE_MAIL_PROVIDER,
    profile: imapTelemetryProfile(input.profile),
    source: input.source,
    trigger: input.trigger,
    status: input.status,
    error_code: telemetryCode(input.errorCode),
    classification: input.classification,
    duration_ms: roundedFromZero(input.durationMs),
    folder_count: input.folderCount,
    new_message_count: input.newMessageCount,
    attempt: input.attempt,
    watcher_instance_id: telemetryCode(input.watcherInstanceId),
    tick_origin: input.tickOrigin,
    tick_sequence: input.tickSequence,
    interval_ms: roundedFromZero(input.intervalMs),
  })

export const buildMailImapWatchState = (input: {
  profile: unknown
  state: string
  reason?: Code
  attempt?: number
  /**
   * Null means that there is no delay to report and leaves the property out, which keeps it
   * distinct from a delay of 0.
   */
  backoffMs?: number | null
}): TelemetryEvent =>
  mailEvent('mail_imap_watch_state', {
    provider: NATIVE_MAIL_PROVIDER,
    profile: imapTelemetryProfile(input.profile),
    state: input.state,
    reason: telemetryCode(input.reason),
    attempt: input.attempt,
    backoff_ms: roundedFromZero(input.backoffMs),
  })

export const buildMailSmtpSendResult = (input: {
  profile: unknown
  /**
   * Takes the shared outcomes alone, so 'standby' and 'lease_lost' do not compile here.
   */
  status: TransportStatus
  errorCode?: Code
  classification?: string
  route: 'native' | 'server_fallback'
  attempt: number
  /**
   * Rounded to the nearest millisecond: 12.5 becomes 13.
   */
  durationMs: number
  hasAttachments: boolean
  /**
   * Cut to a whole number instead of rounded, and not below 0: 2.9 is reported as 2, and -1 as 0.
   */
  recipientCount: number
}): TelemetryEvent =>
  mailEvent('mail_smtp_send_result', {
    provider: NATIVE_MAIL_PROVIDER,
    profile: imapTelemetryProfile(input.profile),
    status: input.status,
    error_code: telemetryCode(input.errorCode),
    classification: input.classification,
    route: input.route,
    attempt: input.attempt,
    duration_ms: roundedFromZero(input.durationMs),
    has_attachments: input.hasAttachments,
    recipient_count: Math.max(0, Math.trunc(input.recipientCount)),
  })
