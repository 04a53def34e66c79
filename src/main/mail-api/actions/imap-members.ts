// The id of an IMAP message names its place, so each move gives it a new one.

import { IMAP_THREAD_MEMBER_LIMIT } from '#shared/mail/limits.ts'
import { IMAP_MESSAGE_REF_PREFIX, normalizeMessageId } from '#shared/mail/message-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { ImapMessageMove } from '#shared/types/op-queue.ts'
import type { MovedMessage } from './batch-result.ts'

const isImapRef = (id: string | undefined): id is string => id?.startsWith(IMAP_MESSAGE_REF_PREFIX) ?? false

/** The members that a read of their conversation asks for, the anchor first. Without any, every folder is searched. */
export const imapMemberRefs = (ids: readonly string[], anchorId?: string): readonly string[] | undefined => {
  if (!ids.some(isImapRef)) return undefined
  return [...new Set([anchorId, ...ids].filter(isImapRef))].slice(0, IMAP_THREAD_MEMBER_LIMIT)
}

/** The member with that Message-ID and never another one. Without a Message-ID, the newest that is no draft. */
export const currentImapThreadMember = <Member extends Pick<EmailRow, 'messageId' | 'isDraft' | 'date'>>(
  members: readonly Member[],
  messageId?: string | null,
): Member | null => {
  const wanted = normalizeMessageId(messageId)
  if (wanted) return members.find(member => normalizeMessageId(member.messageId) === wanted) ?? null
  return members
    .filter(member => !member.isDraft)
    .reduce<Member | null>((newest, member) => (newest && newest.date >= member.date ? newest : member), null)
}

/** Those of the moves that gave a message a new id. */
export const imapMessageMovesFrom = (
  moved: Readonly<Record<string, MovedMessage>> = {},
): readonly ImapMessageMove[] =>
  Object.entries(moved).flatMap(([oldId, { id: newId, didMove }]) =>
    didMove && isImapRef(oldId) && isImapRef(newId) && newId !== oldId ? [{ oldId, newId }] : [],
  )
