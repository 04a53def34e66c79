import type { MailboxHint } from '#shared/types/mailbox-hint.ts'

/** Creates the state of one opening: no hint reaches the next user, and a round that still waits holds nobody up. */
export const createMailboxHintState = () => ({
  /** Counts the changes that could lead to another decision. */
  revision: 0,
  /** The revision from which the last round has started. */
  observedRevision: 0,
  isDraining: false,
  /** Hints that wait to be shown, oldest first. */
  pending: [] as readonly MailboxHint[],
  hasSeenFirstRefresh: false,
  reportedDuplicatePairs: new Set<string>(),
})

export type MailboxHintState = ReturnType<typeof createMailboxHintState>
