// The usage events of the mail screens, one builder each. None carries a text that the user has written.

import { eventsOf, type TelemetryEvent } from './build-event.ts'
import { bucketCount, folderTypeOf, givenCode, rounded, roundedFromZero, shortHash } from './values.ts'

/**
 * Sets the domain once, so that each event built here carries `domain:mail` besides its own name.
 * An undefined property is left out of the event while null stays in it, which is why several
 * builders write `?? undefined`. The last test in screen-events.test.ts calls every export of this
 * module with an input that lacks the counts and flags. A new export therefore has to be a builder
 * that bears missing values, and its event name may have only small letters and underscores.
 */
const mailEvent = eventsOf('mail')

type Provider = { provider?: string | null }

// Reading

export const buildMailEmailOpened = (
  input: Provider & {
    source: string
    isDraft: boolean
    wasUnread: boolean
    hasAttachment: boolean
    /**
     * Sent as a range: 3 becomes "2-5", and anything above 500 becomes "501+".
     */
    threadSize: number
    /**
     * Only the kind of folder is sent, since the id can be a name that the user has chosen.
     * "aggregate:inbox" becomes "aggregate", a name that isn't well known becomes "custom", and an
     * empty or missing id leaves the property out.
     */
    folder?: string | null
    bodyCached: boolean
    emailId: string
    /**
     * Null, undefined or an empty id leaves the hash out, so mails without a thread don't seem to
     * share one.
     */
    threadId?: string | null
    accountId: string
  },
): TelemetryEvent =>
  mailEvent('mail_email_opened', {
    source: input.source,
    is_draft: input.isDraft,
    was_unread: input.wasUnread,
    has_attachment: input.hasAttachment,
    thread_size_bucket: bucketCount(input.threadSize),
    folder_type: folderTypeOf(input.folder),
    provider: input.provider ?? undefined,
    body_cached: input.bodyCached,
    email_id_hash: shortHash(input.emailId),
    thread_id_hash: shortHash(input.threadId),
    account_id_hash: shortHash(input.accountId),
  })

export const buildMailComposeOpened = (input: {
  mode: 'new' | 'reply' | 'reply_all' | 'forward'
  source: string
  hasOrigin: boolean
}): TelemetryEvent =>
  mailEvent('mail_compose_opened', { mode: input.mode, source: input.source, has_origin: input.hasOrigin })

/**
 * The type comes from the folder id alone and the scope from the caller. Nothing here checks that
 * the two agree.
 */
export const buildMailFolderSwitched = (
  input: Provider & { folder?: string | null; accountScope: 'single' | 'aggregate' },
): TelemetryEvent =>
  mailEvent('mail_folder_switched', {
    folder_type: folderTypeOf(input.folder),
    account_scope: input.accountScope,
    provider: input.provider ?? undefined,
  })

/** Sent for an action in a window that shows one e-mail. */
export const buildMailDetailWindowAction = ({ action }: { action: string }): TelemetryEvent =>
  mailEvent('mail_detail_window_action', { action })

/**
 * `givenCode` keeps the reason as it is unless it contains "@"; then the whole reason becomes
 * "unknown". An empty reason is left out. The failure events below treat their reasons and error
 * types in the same way.
 */
export const buildMailSendEditRecipientsOpened = ({ reason }: { reason: string }): TelemetryEvent =>
  mailEvent('mail_send_edit_recipients_opened', { reason: givenCode(reason) })

// The hint for an account whose mail arrives somewhere else

type MailboxHint = { platform?: string | null; kind?: string | null }

/**
 * Turns null into undefined, so that an unknown platform or kind is missing from the event instead
 * of being sent as null. Both hint events use it, which keeps their properties alike.
 */
const mailboxHint = ({ platform, kind }: MailboxHint) => ({
  platform: platform ?? undefined,
  kind: kind ?? undefined,
})

/**
 * The name begins with `onboarding_`, yet the domain is still mail, because `mailEvent` sets it
 * whatever the name is.
 */
export const buildEmptyMailboxHintShown = (input: MailboxHint): TelemetryEvent =>
  mailEvent('onboarding_empty_mailbox_hint_shown', mailboxHint(input))

export const buildEmptyMailboxManageClicked = (input: MailboxHint): TelemetryEvent =>
  mailEvent('onboarding_empty_mailbox_manage_clicked', mailboxHint(input))

// Files of a conversation, fetched when one is clicked

type ThreadFile = Provider & { tier: 'image' | 'file' }

/**
 * Carries the same provider and tier as the two outcomes below, so starts can be set against
 * outcomes by either. Only this event has the trigger.
 */
export const buildThreadFilesHydrationStarted = (input: ThreadFile & { trigger: string }): TelemetryEvent =>
  mailEvent('mail_thread_files_hydration_started', {
    trigger: input.trigger,
    provider: input.provider ?? undefined,
    tier: input.tier,
  })

/**
 * A run that filled nothing reports "0", which keeps it apart from one that filled a single id,
 * "1". The duration is rounded to whole milliseconds but not put into a range.
 */
export const buildThreadFilesHydrationSucceeded = (
  input: ThreadFile & { durationMs: number; idsFilled: number },
): TelemetryEvent =>
  mailEvent('mail_thread_files_hydration_succeeded', {
    duration_ms: rounded(input.durationMs),
    ids_filled_bucket: bucketCount(input.idsFilled),
    provider: input.provider ?? undefined,
    tier: input.tier,
  })

export const buildThreadFilesHydrationFailed = (
  input: ThreadFile & { reason: string; durationMs: number },
): TelemetryEvent =>
  mailEvent('mail_thread_files_hydration_failed', {
    reason: givenCode(input.reason),
    duration_ms: rounded(input.durationMs),
    provider: input.provider ?? undefined,
    tier: input.tier,
  })

// New folders

/** Depth 1 is a folder at the top. */
type NewFolder = Provider & { depth: number }

/**
 * The three events of a new folder spread this object, so a property added here reaches all of
 * them. The depth is sent as the exact number, not as a range.
 */
const newFolder = ({ depth, provider }: NewFolder) => ({ depth, provider: provider ?? undefined })

export const buildMailFolderCreateStarted = (input: NewFolder): TelemetryEvent =>
  mailEvent('mail_folder_create_started', newFolder(input))

export const buildMailFolderCreateSucceeded = (input: NewFolder & { durationMs: number }): TelemetryEvent =>
  mailEvent('mail_folder_create_succeeded', { ...newFolder(input), duration_ms: rounded(input.durationMs) })

export const buildMailFolderCreateFailed = (
  input: NewFolder & { durationMs: number; reason: string },
): TelemetryEvent =>
  mailEvent('mail_folder_create_failed', {
    ...newFolder(input),
    duration_ms: rounded(input.durationMs),
    reason: givenCode(input.reason),
  })

// Forwarding to Dezarud

type Forward = Provider & { targetKind: string; retry: boolean; recipientCount?: number | null }

/** Reports five for all higher numbers. */
const recipientCount = ({ recipientCount: count }: Forward) =>
  typeof count === 'number' ? Math.min(Math.max(Math.round(count), 1), 5) : undefined

/**
 * Passes the provider on as it is, so null stays null in this and the other forwarding events,
 * while undefined is left out. The mail screen test expects the null.
 */
export const buildForwardToDezarudView = ({ provider }: Provider): TelemetryEvent =>
  mailEvent('mail_forward_to_dezarud_view', { provider })

export const buildForwardToDezarudOpenDialog = ({ provider }: Provider): TelemetryEvent =>
  mailEvent('mail_forward_to_dezarud_open_dialog', { provider })

/**
 * `recipientCount` rounds the number and holds it between 1 and 5: 0 becomes 1, 2.6 becomes 3 and
 * 17 becomes 5. Without a number it returns undefined, so an unknown count is left out and can't
 * be mistaken for 1.
 */
export const buildForwardToDezarudConfirm = (input: Forward): TelemetryEvent =>
  mailEvent('mail_forward_to_dezarud_confirm', {
    provider: input.provider,
    target_kind: input.targetKind,
    retry: input.retry,
    recipient_count: recipientCount(input),
  })

/**
 * Repeats the target, the retry flag and the recipient count of the confirmation, so the result
 * can be read without the event before it.
 */
export const buildForwardToDezarudSuccess = (input: Forward & { durationMs: number }): TelemetryEvent =>
  mailEvent('mail_forward_to_dezarud_success', {
    provider: input.provider,
    target_kind: input.targetKind,
    retry: input.retry,
    duration_ms: rounded(input.durationMs),
    recipient_count: recipientCount(input),
  })

export const buildForwardToDezarudFailure = (
  input: Forward & { durationMs: number; errorType: string },
): TelemetryEvent =>
  mailEvent('mail_forward_to_dezarud_failure', {
    provider: input.provider,
    target_kind: input.targetKind,
    retry: input.retry,
    duration_ms: rounded(input.durationMs),
    error_type: givenCode(input.errorType),
    recipient_count: recipientCount(input),
  })

// Translating what is being written

type Translation = { targetLanguage: string }

export const buildComposeTranslatePreviewOpened = ({ mode }: { mode: string }): TelemetryEvent =>
  mailEvent('compose_translate_preview_opened', { mode })

/**
 * The number of segments is sent as a range, so 7 becomes "6-10". The success event uses the same
 * ranges, which keeps the two comparable.
 */
export const buildComposeTranslateStarted = (
  input: Translation & { segmentCount: number; includeQuoted: boolean },
): TelemetryEvent =>
  mailEvent('compose_translate_started', {
    target_language: input.targetLanguage,
    segment_count_bucket: bucketCount(input.segmentCount),
    include_quoted: input.includeQuoted,
  })

export const buildComposeTranslateSucceeded = (
  input: Translation & { segmentCount: number; durationMs: number },
): TelemetryEvent =>
  mailEvent('compose_translate_succeeded', {
    target_language: input.targetLanguage,
    segment_count_bucket: bucketCount(input.segmentCount),
    duration_ms: input.durationMs,
  })

export const buildComposeTranslateFailed = (input: Translation & { errorType: string }): TelemetryEvent =>
  mailEvent('compose_translate_failed', {
    target_language: input.targetLanguage,
    error_type: givenCode(input.errorType),
  })

export const buildComposeTranslateLanguagePicked = ({ targetLanguage }: Translation): TelemetryEvent =>
  mailEvent('compose_translate_language_picked', { target_language: targetLanguage })

export const buildComposeTranslateQuotedToggled = (input: { includeQuoted: boolean }): TelemetryEvent =>
  mailEvent('compose_translate_quoted_toggled', { include_quoted: input.includeQuoted })

/**
 * Passes no properties, so the event holds only what `mailEvent` adds to each one.
 */
export const buildComposeTranslateClosed = (): TelemetryEvent => mailEvent('compose_translate_closed')

// Snooze

/** Which of the offered times was chosen, and where. */
type Snooze = { preset: string; surface: string }

/**
 * The hours are rounded before the range is chosen, because the ranges compare with whole upper
 * limits. Unrounded, 0.4 would land in "1" and 1.4 in "2-5"; rounded, they give "0" and "1". A
 * time in the past, such as -3, also gives "0".
 */
export const buildMailSnoozeSet = (input: Snooze & { hoursAhead: number }): TelemetryEvent =>
  mailEvent('mail_snooze_set', {
    preset: input.preset,
    surface: input.surface,
    hours_ahead_bucket: bucketCount(Math.round(input.hoursAhead)),
  })

export const buildMailSnoozeUndone = ({ preset, surface }: Snooze): TelemetryEvent =>
  mailEvent('mail_snooze_undone', { preset, surface })

export const buildMailSnoozeFailed = (input: Snooze & { reason: string }): TelemetryEvent =>
  mailEvent('mail_snooze_failed', {
    preset: input.preset,
    surface: input.surface,
    reason: givenCode(input.reason),
  })

export const buildMailSnoozeChipShown = ({ count }: { count: number }): TelemetryEvent =>
  mailEvent('mail_snooze_chip_shown', { count_bucket: bucketCount(count) })

export const buildMailSnoozeHistoryTooltipShown = (): TelemetryEvent =>
  mailEvent('mail_snooze_history_tooltip_shown')

/** Reports that the user has seen an e-mail that came back. */
type SnoozeAck = { earlyWake: boolean; locallyResurfaced: boolean }

/**
 * Both flags are plain booleans, so false is sent as false and not left out like an unknown value.
 */
const snoozeAck = (input: SnoozeAck) => ({
  early_wake: input.earlyWake,
  locally_resurfaced: input.locallyResurfaced,
})

export const buildMailSnoozeAckStarted = (input: SnoozeAck): TelemetryEvent =>
  mailEvent('mail_snooze_ack_started', snoozeAck(input))

/**
 * `roundedFromZero` turns a negative duration into 0, so -12 is reported as 0 where `rounded`
 * would keep -12. A success can still have `server_acknowledged` false, so don't read the event's
 * name as the server's answer.
 */
export const buildMailSnoozeAckSucceeded = (
  input: SnoozeAck & { durationMs: number; serverAcknowledged: boolean; localMark: string },
): TelemetryEvent =>
  mailEvent('mail_snooze_ack_succeeded', {
    ...snoozeAck(input),
    duration_ms: roundedFromZero(input.durationMs),
    server_acknowledged: input.serverAcknowledged,
    local_mark: input.localMark,
  })

export const buildMailSnoozeAckFailed = (input: SnoozeAck & { reason: string }): TelemetryEvent =>
  mailEvent('mail_snooze_ack_failed', {
    ...snoozeAck(input),
    reason: givenCode(input.reason),
  })
