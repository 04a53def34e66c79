import { isPlaceholderMessageIdToken, normalizeMessageId } from '#shared/mail/message-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'

type Member = Pick<
  EmailRow,
  'id' | 'accountId' | 'threadId' | 'conversationId' | 'messageId' | 'date' | 'isDraft'
>

/**
 * The messages before and after the open one, oldest first. A host's `thread` may still be that of the message that
 * was open before.
 */
export const splitConversation = <Row extends Member>(open: Row, thread: readonly Row[]) => {
  const key = conversationKeyOf(open)
  const isListed = thread.some(({ id }) => id === open.id)
  // An IMAP message gets another id when it is moved or its copy arrives in Sent. The open one still has the old id.
  const isOpen = (row: Row) => (isListed ? row.id === open.id : isSameMessage(row, open))
  const others = thread.filter(
    row =>
      key &&
      conversationKeyOf(row) === key &&
      row.accountId === open.accountId &&
      !isOpen(row) &&
      !row.isDraft,
  )
  const members = [...others, open].toSorted(
    (one, other) => timeOf(one) - timeOf(other) || one.id.localeCompare(other.id),
  )
  const place = members.indexOf(open)
  return { earlier: members.slice(0, place), later: members.slice(place + 1) }
}

const isSameMessage = (one: Member, other: Member): boolean =>
  !isPlaceholderMessageIdToken(one.messageId) &&
  normalizeMessageId(one.messageId) === normalizeMessageId(other.messageId)

const conversationKeyOf = (row: Member) => row.threadId || row.conversationId

const timeOf = (row: Member): number => Date.parse(row.date) || 0
