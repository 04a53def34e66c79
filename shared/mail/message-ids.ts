// What the ids of messages tell: the cache's own ids, and the Message-ID headers that mail servers see.

import { digestOf } from '#shared/digest.ts'
import { textOf } from '#shared/outside-values.ts'
import { accountEmailFromAccountId, type ProviderKind } from './account-ids.ts'

/** Every id of a message that the device itself reads over IMAP begins so. */
export const IMAP_MESSAGE_REF_PREFIX = 'imap:'

const CLIENT_TEMP_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

/** A draft that no server has stored yet. Its id is never sent to one. */
export const isClientTempEmailId = (emailId: string | null | undefined): boolean =>
  CLIENT_TEMP_ID.test(textOf(emailId))

/** The provider that gives out ids of this shape. */
export const platformOfMessageId = (emailId: string | null | undefined): ProviderKind | null => {
  const id = textOf(emailId).trim()
  if (id.startsWith(IMAP_MESSAGE_REF_PREFIX)) return 'imap'
  if (/^[0-9a-f]{16}$/i.test(id)) return 'gmail'
  return id.length >= 60 ? 'outlook' : null
}

/** The form in which Message-IDs are compared: without angle brackets, letter case kept. */
export const normalizeMessageId = (messageId: string | null | undefined): string => {
  const id = textOf(messageId).trim()
  return id.slice(id.startsWith('<') ? 1 : 0, id.endsWith('>') ? -1 : undefined).trim()
}

const FIRST_REFERENCES = 10
const LAST_REFERENCES = 20

/**
 * Each answer names all messages before it, so a long conversation would carry hundreds of ids with each of its messages.
 * The first ones tell the conversation, the last ones the place in it.
 */
export const shortenReferences = (ids: readonly string[]): readonly string[] =>
  ids.length > FIRST_REFERENCES + LAST_REFERENCES
    ? [...ids.slice(0, FIRST_REFERENCES), ...ids.slice(-LAST_REFERENCES)]
    : ids

const PLACEHOLDERS: ReadonlySet<string> = new Set(['', 'null', 'undefined', 'none', 'unknown'])

/** Some mailers write a word where they have no id. Conversations must not grow together at it. */
export const isPlaceholderMessageId = (messageId: string | null | undefined): boolean =>
  PLACEHOLDERS.has(textOf(messageId).trim().toLowerCase())

/** The same for an id as a header has it, in its angle brackets. */
export const isPlaceholderMessageIdToken = (token: string | null | undefined): boolean =>
  isPlaceholderMessageId(normalizeMessageId(token))

const FALLBACK_MESSAGE_ID_DOMAIN = 'mail.viriroro.example'
const MAX_MESSAGE_ID_DOMAIN_LENGTH = 253

/** Characters that end a host name or change it when an address is read, so that another domain would come out. */
const IS_NO_DOMAIN = /[\s<>@/\\?#:%]/

const asciiDomain = (domain: string): string => {
  const address = `http://${domain}`
  return URL.canParse(address) ? new URL(address).hostname : ''
}

const withoutTrailingDots = (domain: string): string => {
  let end = domain.length
  while (domain[end - 1] === '.') end--
  return domain.slice(0, end)
}

/** The domain in which a sender's new Message-IDs are made. */
export const messageIdDomain = (address: string | null | undefined): string => {
  const text = textOf(address).trim()
  const domain = text.slice(text.lastIndexOf('@') + 1).trim()
  if (!text.includes('@') || IS_NO_DOMAIN.test(domain)) return FALLBACK_MESSAGE_ID_DOMAIN
  const ascii = withoutTrailingDots(asciiDomain(domain))
  return ascii && ascii.length <= MAX_MESSAGE_ID_DOMAIN_LENGTH ? ascii : FALLBACK_MESSAGE_ID_DOMAIN
}

/** The same send always carries the same Message-ID, so a repeated one can be told by the servers and by us. */
export const imapMessageIdForIntent = (accountId: string, intentId: string): string => {
  const digest = digestOf(`${accountId}\0${intentId}`).toHex().slice(0, 32)
  return `<vedovud.${digest}@${messageIdDomain(accountEmailFromAccountId(accountId))}>`
}

export const isVedovudIntentMessageId = (messageId: string | null | undefined): boolean =>
  /^vedovud\.[0-9a-f]{32}@/.test(normalizeMessageId(messageId))
