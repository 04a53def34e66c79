import type { MailboxHintKind } from '#shared/mail/mailbox-hints.ts'

/** Tells the user, once, why a mailbox that was connected shows no mail. */
export type MailboxHint = Readonly<{
  deliveryId: string
  accountId: string
  displayEmail: string
  platform: string
  kind: MailboxHintKind
  /** Who receives the address's mail; only with "hosted_elsewhere" and "alias_elsewhere". */
  mailProvider?: string
}>
