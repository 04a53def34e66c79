/**
 * Messages that stay in a filtered list although they no longer match, and as many conversations. The latest count. As
 * many as the list loads: whoever marks all of them as read may want to archive them next.
 */
export const MAX_STICKY_IDS = 500

/** Conversations whose snooze the server tells in one answer. */
export const SNOOZE_RECONCILE_MAX_THREAD_IDS = 100

export const SNOOZE_MAX_DAYS = 365
/** A day less than the server takes, so that the last slot passes whatever the two clocks say. */
export const SCHEDULE_MAX_DAYS = 364
/** How soon a message can be scheduled, or woken from a snooze. */
export const SLOT_LEAD_MINUTES = 5

/** "Mark all read" also takes mail that is dated so much later than the click: the server's clock is not ours. */
export const FOLDER_READ_WATERMARK_SLACK_MS = 60_000

/** For so long after the user has woken a conversation, the change feed does not hide it again. */
export const UNSNOOZE_GUARD_MS = 120_000

/** So far ahead of this device's clock, new mail can be dated: its sender's clock is fast, or this one slow. */
export const NEW_MAIL_LEAD_MS = 10 * 60_000

/** Members of an IMAP conversation that one read names. */
export const IMAP_THREAD_MEMBER_LIMIT = 200

/** Templates that a user may keep, where the server names no number. */
export const MAIL_TEMPLATE_DEFAULT_LIMIT = 50
export const MAIL_TEMPLATE_NAME_MAX = 100
export const MAIL_TEMPLATE_BODY_MAX_BYTES = 256 * 1024

export const SENDER_NAME_MAX = 100

/** So long a send waits for the names of its recipients. */
export const RECIPIENT_NAMES_WAIT_MS = 1500

export const MAX_FOLDER_NAME_LENGTH = 255

/** The largest file that goes through the backend when the blob store cannot be reached. */
export const FALLBACK_UPLOAD_MAX_BYTES = 25 * 2 ** 20

/** For so long a server can put off the next attempt of a change. */
export const LONGEST_ADVISED_WAIT_MS = 24 * 60 * 60_000

/** For so long the toast of an archive or a delete offers Undo. */
export const REMOVAL_UNDO_TOAST_MS = 6000
export const SNOOZE_UNDO_TOAST_MS = 5000

/** The toast, and the way of an Undo that is pressed at its very end. */
export const IMAP_REMOVAL_UNDO_HOLD_MS = REMOVAL_UNDO_TOAST_MS + 2000

/** Of all files of one outgoing message. */
export const MAX_TOTAL_ATTACHMENT_BYTES = 20 * 1024 * 1024

/** Files of one message from an IMAP account. Pictures of its text do not count. */
export const MAX_IMAP_ATTACHMENTS = 20

/** Of one read of a list. */
export const LIST_WINDOW_MAX_ROWS = 1000

/** The failure of a message that is too large for its mail server. The UI knows it by these words. */
export const LARGER_THAN_SERVER_TAKES = 'The message is larger than the mail server takes'
