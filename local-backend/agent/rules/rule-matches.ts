// Finds the mail that the condition of a rule matches: what a search for the same words would find.

import { judgeRelevance } from '../../ai/search-judge.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import type { SampleContact, SampleMessage } from '../../sample/records.ts'
import type { UserStore } from '../../store/user-store.ts'

export type Received = Readonly<{ mailbox: Mailbox; message: SampleMessage }>

const DAY_MS = 86_400_000

export const senderText = ({ name, address }: SampleContact): string => `${name} <${address}>`

/** Whether somebody else has written the message, and it is neither spam nor deleted. */
export const isReceived = (mailbox: Mailbox, { from, folderIds }: SampleMessage): boolean =>
  from.address !== mailbox.owner.address &&
  !(['spam', 'trash', 'drafts'] as const).some(key => folderIds.includes(mailbox.folderId(key)))

/** Lists the received mail of all mailboxes, the newest first. */
export const listReceived = (store: UserStore, sinceMs: number): readonly Received[] =>
  store
    .of(mailboxes)
    .all.flatMap(mailbox =>
      mailbox.messages
        .filter(message => message.date >= sinceMs && isReceived(mailbox, message))
        .map(message => ({ mailbox, message })),
    )
    .sort((one, other) => other.message.date - one.message.date)

export const matchesCondition = (condition: string, { subject, from, snippet }: SampleMessage): boolean =>
  judgeRelevance(condition, { subject, from: senderText(from), preview: snippet }).choice !== 'unrelated'

/** Shows which conversations a condition matches, each by its newest message. */
export const listMatchingThreads = (
  store: UserStore,
  condition: string,
  days: number,
): readonly SampleMessage[] => {
  const caught = listReceived(store, Date.now() - days * DAY_MS).filter(({ message }) =>
    matchesCondition(condition, message),
  )
  const threads = Map.groupBy(caught, ({ message }) => message.threadId)
  return [...threads.values()].flatMap(([newest]) => (newest ? [newest.message] : []))
}
