/**
 * The most messages, and the most conversations, that stay in a filtered list although they no longer match.
 * The latest are kept. As many as the list loads, since a user who marks all of them as read may want to
 * archive them next.
 */
export const MAX_STICKY_IDS = 500

/** Conversations about whose snooze one request can ask the server. */
export const SNOOZE_RECONCILE_MAX_THREAD_IDS = 100

export const SNOOZE_MAX_DAYS = 365
/** One day less than the server allows, so that the last slot passes even when the two clocks differ. */
export const SCHEDULE_MAX_DAYS = 364
/** The soonest that a message can be scheduled, or woken from a snooze. */
export const SLOT_LEAD_MINUTES = 5

/**
 * "Mark all read" also takes mail dated up to this long after the click, since the server's clock is not
 * ours.
 */
export const FOLDER_READ_WATERMARK_SLACK_MS = 60_000

/** After the user has woken a conversation, the change feed does not hide it again for this long. */
export const UNSNOOZE_GUARD_MS = 120_000

/**
 * New mail can be dated this far ahead of this device's clock: its sender's clock is fast, or this one slow.
 */
export const NEW_MAIL_LEAD_MS = 10 * 60_000

/** Most messages that one read of an IMAP conversation names. */
export const IMAP_THREAD_MEMBER_LIMIT = 200

/** Templates that a user may keep, unless the server names another number. */
export const MAIL_TEMPLATE_DEFAULT_LIMIT = 50
export const MAIL_TEMPLATE_NAME_MAX = 100
export const MAIL_TEMPLATE_BODY_MAX_BYTES = 256 * 1024

export const SENDER_NAME_MAX = 100

/** How long a send waits for the names of its recipients. */
export const RECIPIENT_NAMES_WAIT_MS = 1500

export const MAX_FOLDER_NAME_LENGTH = 255

/** The largest file that goes through the backend when the blob store cannot be reached. */
export const FALLBACK_UPLOAD_MAX_BYTES = 25 * 2 ** 20

/** The longest that a server can put off the next attempt of a change. */
export const LONGEST_ADVISED_WAIT_MS = 24 * 60 * 60_000

/** How long the toast of an archive or a delete offers Undo. */
export const REMOVAL_UNDO_TOAST_MS = 6000
export const SNOOZE_UNDO_TOAST_MS = 5000

/** Covers the toast, and the time that an Undo takes when it is pressed at the very end. */
export const IMAP_REMOVAL_UNDO_HOLD_MS = REMOVAL_UNDO_TOAST_MS + 2000

/** Size of all files of one outgoing message. */
export const MAX_TOTAL_ATTACHMENT_BYTES = 20 * 1024 * 1024

/** Files of one message from an IMAP account. Pictures in its text do not count. */
export const MAX_IMAP_ATTACHMENTS = 20

/** Rows that one read of a list returns. */
export const LIST_WINDOW_MAX_ROWS = 1000

/** Error of a message that is too large for its mail server. The UI recognises it by these words. */
export const LARGER_THAN_SERVER_TAKES = 'The message is larger than the mail server takes'
