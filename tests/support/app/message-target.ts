import type { Mailbox } from '#local-backend/mail/mailbox.ts'

/** How a request of the mail API names a message of a sample mailbox. */
export const targetOf = ({ accountId, owner }: Mailbox, { id }: Readonly<{ id: string }>) => ({
  emailId: id,
  accountId,
  accountEmail: owner.address,
})
