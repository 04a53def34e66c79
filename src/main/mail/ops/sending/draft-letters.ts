// Compares the texts of drafts and messages by their letters alone.

import { createHash } from 'node:crypto'
import { bareAddressOf } from '#shared/mail/addresses.ts'
import { decodeCharacters } from '#shared/text/html-characters.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'

/** Style sheets are left out, because a quoted message brings its own. */
export const STYLE_SHEET = /<style\b.*?(?:<\/style\s*>|$)/gis

/** Returns the letters of a text. A server may write the same text with other elements, styles and white space. */
const lettersOf = (text: string | null | undefined, isHtml: boolean): string => {
  const written = text ?? ''
  const plain = isHtml ? decodeCharacters(written.replace(STYLE_SHEET, '').replace(/<[^>]*>/g, '')) : written
  return plain.replace(/\s+/g, '')
}

/** Returns the same digest for texts with the same letters. */
export const digestOfLetters = (text: string | null | undefined, isHtml: boolean): string =>
  createHash('sha256').update(lettersOf(text, isHtml)).digest('base64url').slice(0, 16)

export const digestOfDraft = ({ htmlBody, textBody }: Pick<EmailRow, 'htmlBody' | 'textBody'>): string =>
  digestOfLetters(htmlBody || textBody, Boolean(htmlBody))

export const addressesOf = (recipients: readonly string[] | null | undefined): string =>
  (recipients ?? []).map(bareAddressOf).toSorted().join()

export const isSameText = (
  { htmlBody, textBody }: Pick<EmailRow, 'htmlBody' | 'textBody'>,
  { body, contentType, includeOriginal }: ComposeEmailData,
): boolean => {
  const found = lettersOf(htmlBody || textBody, Boolean(htmlBody))
  const own = lettersOf(body, contentType === 'html')
  // The server has added the quoted message after the user's text.
  return includeOriginal ? found.startsWith(own) : found === own
}
