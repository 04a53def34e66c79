// Ids of messages: the cache's own ids, and the Message-ID headers that mail servers see.

import { digestOf } from '#shared/digest.ts'
import { textOf } from '#shared/outside-values.ts'
import { accountEmailFromAccountId, type ProviderKind } from './account-ids.ts'

/** Starts every id of a message that the device itself reads over IMAP. */
export const IMAP_MESSAGE_REF_PREFIX = 'imap:'

const CLIENT_TEMP_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

/** Whether the id is that of a draft that no server has stored yet. Such an id is never sent to one. */
export const isClientTempEmailId = (emailId: string | null | undefined): boolean =>
  CLIENT_TEMP_ID.test(textOf(emailId))

/** Guesses the provider from the shape of a message's id. */
export const platformOfMessageId = (emailId: string | null | undefined): ProviderKind | null => {
  const id = textOf(emailId).trim()
  if (id.startsWith(IMAP_MESSAGE_REF_PREFIX)) return 'imap'
  if (/^[0-9a-f]{16}$/i.test(id)) return 'gmail'
  return id.length >= 60 ? 'outlook' : null
}

/** Returns the form in which Message-IDs are compared: without angle brackets, letter case kept. */
export const normalizeMessageId = (messageId: string | null | undefined): string => {
  const id = textOf(messageId).trim()
  return id.slice(id.startsWith('<') ? 1 : 0, id.endsWith('>') ? -1 : undefined).trim()
}

const FIRST_REFERENCES = 10
const LAST_REFERENCES = 20

/**
 * Shortens a References header. Each answer names all messages before it, so a long conversation would carry
 * hundreds of ids with each of its messages. The first ids identify the conversation, the last ones the
 * place in it.
 */
export const shortenReferences = (ids: readonly string[]): readonly string[] =>
  ids.length > FIRST_REFERENCES + LAST_REFERENCES
    ? [...ids.slice(0, FIRST_REFERENCES), ...ids.slice(-LAST_REFERENCES)]
    : ids

const PLACEHOLDERS: ReadonlySet<string> = new Set(['', 'null', 'undefined', 'none', 'unknown'])

/**
 * Recognises the words that some mailers write where they have no Message-ID. Without this, unrelated
 * messages would join one conversation.
 */
export const isPlaceholderMessageId = (messageId: string | null | undefined): boolean =>
  PLACEHOLDERS.has(textOf(messageId).trim().toLowerCase())

/** Does the same for an id in angle brackets, as a header has it. */
export const isPlaceholderMessageIdToken = (token: string | null | undefined): boolean =>
  isPlaceholderMessageId(normalizeMessageId(token))

const FALLBACK_MESSAGE_ID_DOMAIN = 'mail.viriroro.example'
const MAX_MESSAGE_ID_DOMAIN_LENGTH = 253

/**
 * Characters that end a host name or change it when a URL is parsed, so that another domain would come out.
 */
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

/** Returns the domain for a sender's new Message-IDs. */
export const messageIdDomain = (address: string | null | undefined): string => {
  const text = textOf(address).trim()
  const domain = text.slice(text.lastIndexOf('@') + 1).trim()
  if (!text.includes('@') || IS_NO_DOMAIN.test(domain)) return FALLBACK_MESSAGE_ID_DOMAIN
  const ascii = withoutTrailingDots(asciiDomain(domain))
  return ascii && ascii.length <= MAX_MESSAGE_ID_DOMAIN_LENGTH ? ascii : FALLBACK_MESSAGE_ID_DOMAIN
}

/** Derives the Message-ID from the send, so that the servers and we recognise a repeated one. */
export const imapMessageIdForIntent = (accountId: string, intentId: string): string => {
  const digest = digestOf(`${accountId}\0${intentId}`).toHex().slice(0, 32)
  return `<vedovud.${digest}@${messageIdDomain(accountEmailFromAccountId(accountId))}>`
}

export const isVedovudIntentMessageId = (messageId: string | null | undefined): boolean =>
  /^vedovud\.[0-9a-f]{32}@/.test(normalizeMessageId(messageId))
