// Ids of IMAP conversations. No IMAP server gives them, so they are made from the Message-ID with which the
// conversation began.

import { digestOf } from '#shared/digest.ts'
import { listOf, textOf } from '#shared/outside-values.ts'
import { decodeBase64Url, encodeBase64Url } from './attachment-url.ts'
import { isPlaceholderMessageIdToken, normalizeMessageId } from './message-ids.ts'

export const IMAP_RFC_THREAD_PREFIX = 'imap-thread:'

/**
 * Starts older ids, which are followed by the root alone. Two accounts with the same conversation shared
 * them.
 */
export const IMAP_RFC_THREAD_V1_PREFIX = 'imap-thread:v1:'

/** Starts present ids, which are followed by the account's scope, a colon and the root. */
export const IMAP_RFC_THREAD_V2_PREFIX = 'imap-thread:v2:'

export type ImapRfcThread = Readonly<{
  version: 1 | 2
  scope: string | null
  /** Message-ID without angle brackets. */
  root: string
}>

const scopes = new Map<string, string>()

/**
 * Returns what stands for the account in its thread ids, without showing the address. Cached, since it is
 * needed for every message.
 */
export const imapThreadScope = (accountId: string): string => {
  const account = textOf(accountId).toLowerCase()
  const scope = scopes.get(account) ?? digestOf(account).toBase64({ alphabet: 'base64url' }).slice(0, 22)
  scopes.set(account, scope)
  return scope
}

/** Reads the ids in a header, which may hold several. Words around them are remarks of the mailer. */
const messageIdsIn = (header: string | null | undefined): readonly string[] => {
  const text = textOf(header).trim()
  if (!text) return []
  const ids = text.match(/<[^<>]+>/g) ?? (/\s/.test(text) ? [] : [text])
  return ids.filter(id => !isPlaceholderMessageIdToken(id)).map(normalizeMessageId)
}

/** Returns a message's own Message-ID in the form in which its answers name it. */
export const threadingMessageId = (messageId: string | null | undefined): string | undefined =>
  messageIdsIn(messageId)[0]

/** Returns the Message-IDs that led to this message: the oldest first, the one it answers last. */
export const messageAncestry = (
  references: readonly string[] | null | undefined,
  inReplyTo: string | null | undefined,
): readonly string[] => [...new Set([...listOf(references), inReplyTo].flatMap(messageIdsIn))]

/** Returns null for a message without any usable Message-ID, which is a conversation of its own. */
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

/**
 * Returns the id under which the account's rows and snooze records are stored: older ids get the account's
 * scope.
 */
export const canonicalImapRfcThreadId = (threadId: string, accountId: string): string =>
  textOf(threadId).startsWith(IMAP_RFC_THREAD_V1_PREFIX)
    ? `${IMAP_RFC_THREAD_V2_PREFIX}${imapThreadScope(accountId)}:${threadId.slice(IMAP_RFC_THREAD_V1_PREFIX.length)}`
    : threadId
