import type { MailboxHintKind } from '#shared/mail/mailbox-hints.ts'

/** Tells the user, once, why a newly connected account shows no mail. */
export type MailboxHint = Readonly<{
  deliveryId: string
  accountId: string
  displayEmail: string
  platform: string
  kind: MailboxHintKind
  /** The provider that receives the address's mail. Only with "hosted_elsewhere" and "alias_elsewhere". */
  mailProvider?: string
}>
