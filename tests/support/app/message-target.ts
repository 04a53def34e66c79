import type { Mailbox } from '#local-backend/mail/mailbox.ts'

/** Returns the fields with which a request of the mail API names a message. */
export const targetOf = ({ accountId, owner }: Mailbox, { id }: Readonly<{ id: string }>) => ({
  emailId: id,
  accountId,
  accountEmail: owner.address,
})
