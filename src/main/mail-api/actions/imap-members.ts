// Whether this is the id of an IMAP message on its server. It contains the folder, so each move changes it.

import { IMAP_THREAD_MEMBER_LIMIT } from '#shared/mail/limits.ts'
import { IMAP_MESSAGE_REF_PREFIX, normalizeMessageId } from '#shared/mail/message-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { ImapMessageMove } from '#shared/types/op-queue.ts'
import type { MovedMessage } from './batch-result.ts'

const isImapRef = (id: string | undefined): id is string => id?.startsWith(IMAP_MESSAGE_REF_PREFIX) ?? false

/**
 * Returns the messages to ask for when a conversation is read, the anchor first. Undefined when none is
 * known, so that every folder is searched.
 */
export const imapMemberRefs = (ids: readonly string[], anchorId?: string): readonly string[] | undefined => {
  if (!ids.some(isImapRef)) return undefined
  return [...new Set([anchorId, ...ids].filter(isImapRef))].slice(0, IMAP_THREAD_MEMBER_LIMIT)
}

/**
 * Finds the message with that Message-ID, and never another one. Without a Message-ID, returns the newest
 * that is no draft.
 */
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

/** Returns the moves that gave a message a new id. */
export const imapMessageMovesFrom = (
  moved: Readonly<Record<string, MovedMessage>> = {},
): readonly ImapMessageMove[] =>
  Object.entries(moved).flatMap(([oldId, { id: newId, didMove }]) =>
    didMove && isImapRef(oldId) && isImapRef(newId) && newId !== oldId ? [{ oldId, newId }] : [],
  )
