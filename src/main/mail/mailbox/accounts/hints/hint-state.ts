import type { MailboxHint } from '#shared/types/mailbox-hint.ts'

/** Each opening has its own: no hint reaches the next user, and a round that still waits holds nobody up. */
export const createMailboxHintState = () => ({
  /** Counts the changes that could lead to another decision. */
  revision: 0,
  /** The one that the last round has started from. */
  observedRevision: 0,
  isDraining: false,
  /** Oldest first. */
  pending: [] as readonly MailboxHint[],
  hasSeenFirstRefresh: false,
  reportedDuplicatePairs: new Set<string>(),
})

export type MailboxHintState = ReturnType<typeof createMailboxHintState>
