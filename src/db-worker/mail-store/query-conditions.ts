// Conditions that several statements share. Each is written for the columns of `emails`.

/** Drafts, and copies of sent mail, that an IMAP account has only on this device. */
export const IS_LOCAL_IMAP_ROW = `(account_id GLOB 'imap-*' AND id NOT GLOB 'imap:*')`
