// Conversations of IMAP mail. No server names them: each is known by the Message-ID from which it grew.

import { digestOf } from '#shared/digest.ts'
import { listOf, textOf } from '#shared/outside-values.ts'
import { decodeBase64Url, encodeBase64Url } from './attachment-url.ts'
import { isPlaceholderMessageIdToken, normalizeMessageId } from './message-ids.ts'

export const IMAP_RFC_THREAD_PREFIX = 'imap-thread:'

/** Older ids, followed by the root alone. Two mailboxes with one conversation shared them. */
export const IMAP_RFC_THREAD_V1_PREFIX = 'imap-thread:v1:'

/** Followed by the mailbox's scope, a colon and the root. */
export const IMAP_RFC_THREAD_V2_PREFIX = 'imap-thread:v2:'

export type ImapRfcThread = Readonly<{
  version: 1 | 2
  scope: string | null
  /** A Message-ID without angle brackets. */
  root: string
}>

const scopes = new Map<string, string>()

/** Stands for the mailbox in its thread ids, without telling the address. Each of its messages asks for it anew. */
export const imapThreadScope = (accountId: string): string => {
  const account = textOf(accountId).toLowerCase()
  const scope = scopes.get(account) ?? digestOf(account).toBase64({ alphabet: 'base64url' }).slice(0, 22)
  scopes.set(account, scope)
  return scope
}

/** A header may hold several ids. Words around them are remarks of the mailer. */
const messageIdsIn = (header: string | null | undefined): readonly string[] => {
  const text = textOf(header).trim()
  if (!text) return []
  const ids = text.match(/<[^<>]+>/g) ?? (/\s/.test(text) ? [] : [text])
  return ids.filter(id => !isPlaceholderMessageIdToken(id)).map(normalizeMessageId)
}

/** A message's own Message-ID in the form in which its answers name it. */
export const threadingMessageId = (messageId: string | null | undefined): string | undefined =>
  messageIdsIn(messageId)[0]

/** The messages that led to this one: the oldest first, the one it answers last. */
export const messageAncestry = (
  references: readonly string[] | null | undefined,
  inReplyTo: string | null | undefined,
): readonly string[] => [...new Set([...listOf(references), inReplyTo].flatMap(messageIdsIn))]

/** Null for a message without any usable Message-ID: it is a conversation of its own. */
export const imapRfcThreadId = (
  accountId: string,
  references: readonly string[] | null | undefined,
  inReplyTo: string | null | undefined,
  messageId: string | null | undefined,
): string | null => {
  const root = messageAncestry(references, inReplyTo)[0] ?? threadingMessageId(messageId)
  return root === undefined
    ? null
    : `${IMAP_RFC_THREAD_V2_PREFIX}${imapThreadScope(accountId)}:${encodeBase64Url(root)}`
}

const threadOf = (version: 1 | 2, scope: string | null, encodedRoot: string): ImapRfcThread | null => {
  const root = decodeBase64Url(encodedRoot)
  return root === null ? null : { version, scope, root }
}

export const parseImapRfcThreadId = (threadId: string | null | undefined): ImapRfcThread | null => {
  const id = textOf(threadId)
  if (id.startsWith(IMAP_RFC_THREAD_V1_PREFIX))
    return threadOf(1, null, id.slice(IMAP_RFC_THREAD_V1_PREFIX.length))
  const scopeStart = IMAP_RFC_THREAD_V2_PREFIX.length
  const scopeEnd = id.indexOf(':', scopeStart)
  const hasScope = id.startsWith(IMAP_RFC_THREAD_V2_PREFIX) && scopeEnd > scopeStart
  return hasScope ? threadOf(2, id.slice(scopeStart, scopeEnd), id.slice(scopeEnd + 1)) : null
}

/** The id under which rows and snooze records of this mailbox are stored: older ids get the mailbox's scope. */
export const canonicalImapRfcThreadId = (threadId: string, accountId: string): string =>
  textOf(threadId).startsWith(IMAP_RFC_THREAD_V1_PREFIX)
    ? `${IMAP_RFC_THREAD_V2_PREFIX}${imapThreadScope(accountId)}:${threadId.slice(IMAP_RFC_THREAD_V1_PREFIX.length)}`
    : threadId
