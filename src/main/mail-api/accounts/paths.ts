/**
 * Builds the backend's account paths; an encoded account id stays one segment.
 */
export const ACCOUNTS_PATH = '/api/vu-zodar/mailbox/accounts'
export const IMAP_SMTP_PATH = '/api/vu-zodar/mailbox/imap-smtp'

export const imapAccountPath = (accountId: string, below = ''): string =>
  `${IMAP_SMTP_PATH}/accounts/${encodeURIComponent(accountId)}${below}`
