// The mailboxes whose events count as busy time for a schedule: null for all of them, or a list of their ids.

export type MailboxChoice = readonly string[] | null

export const isSameMailbox = (one: string, other: string): boolean => normalize(one) === normalize(other)

const normalize = (id: string): string => id.trim().toLowerCase()

export const isChecked = (choice: MailboxChoice, id: string): boolean =>
  choice?.some(listed => isSameMailbox(listed, id)) ?? true

/**
 * Adds or removes a mailbox. Connected ones come first in their own order, then those that have been disconnected
 * since.
 */
export const updateMailboxChoice = (
  choice: MailboxChoice,
  connected: readonly string[],
  id: string,
  isOn: boolean,
): readonly string[] => {
  const others = (choice ?? connected).filter(listed => !isSameMailbox(listed, id))
  if (!isOn) return others
  const isWanted = (account: string): boolean => isSameMailbox(account, id) || isChecked(others, account)
  return [...connected.filter(isWanted), ...disconnectedMailboxes(others, connected)]
}

export const disconnectedMailboxes = (
  choice: MailboxChoice,
  connected: readonly string[],
): readonly string[] => (choice ?? []).filter(listed => !isChecked(connected, listed))
