// Converts a cached message into the form that the agent's page expects.

import { htmlToText } from '#main/mail-api/direct/mime/decode-message.ts'
import { isPlainTextContent, plainToHtml } from '#shared/mail/plain-html.ts'
import { canBeNote, readTextBehindNote } from '#shared/mail/plain-note.ts'
import { displayNameOf, parseContact, splitAddressList } from '#shared/mail/recipients.ts'
import { listOf, textOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { HtmlScrubber } from './html-scrubber.ts'

/**
 * The limit counts UTF-16 units and holds for both ways of writing the content: it is passed to
 * the scrubber, and writeText cuts its own HTML at the same length.
 */
const MAX_BRIDGE_HTML_CHARS = 200_000

type Contact = Readonly<{ name: string; email: string }>

export type StrovaneEmailPreview = Readonly<{
  id: string
  threadId: string | null
  subject: string
  snippet: string
  from: Contact
  receivedAt: string | null
  bodyText: string
  hasAttachments: boolean
}>

export type StrovaneEmailFull = Readonly<{
  id: string
  threadId: string | null
  title: string
  /** The header, unchanged. */
  from: string
  sender: Contact
  recipients: readonly (Contact & Readonly<{ kind: 'to' | 'cc' }>)[]
  /** HTML without anything that could run. */
  content: string
  timestamp: string | null
  snippet: string
  hasAttachments: boolean
}>

/**
 * A missing or empty date becomes null, and hasAttachments is true only for a literal true, so an
 * unknown value reads as no attachments.
 */
export const toStrovaneEmailPreview = async (email: EmailRow): Promise<StrovaneEmailPreview> => ({
  id: email.id,
  threadId: email.threadId,
  subject: textOf(email.subject),
  snippet: textOf(email.snippet),
  from: readContact(email.from),
  receivedAt: email.date || null,
  bodyText: await readText(email),
  hasAttachments: email.hasAttachments === true,
})

export const toStrovaneEmailFull = async (
  email: EmailRow,
  scrubber: Pick<HtmlScrubber, 'scrub'>,
): Promise<StrovaneEmailFull> => ({
  id: email.id,
  threadId: email.threadId,
  title: textOf(email.subject),
  from: textOf(email.from),
  sender: readContact(email.from),
  recipients: [...readRecipients(email.to, 'to'), ...readRecipients(email.cc, 'cc')],
  content: await writeContent(email, scrubber),
  timestamp: email.date || null,
  snippet: textOf(email.snippet),
  hasAttachments: email.hasAttachments === true,
})

/**
 * The HTML is decoded only if there is some and the plain part could be a mere note. Otherwise the
 * plain part is returned as it stands, even when it is empty.
 */
const readText = async ({ htmlBody, textBody }: EmailRow): Promise<string> => {
  const plain = textBody ?? ''
  if (!htmlBody || !canBeNote(plain)) return plain
  const shown = await htmlToText(htmlBody)
  // If nothing can be read behind the note, the note itself is still better than an empty text.
  return readTextBehindNote(plain, () => shown) || plain
}

/**
 * The function is taken out of its object and called without it, so an implementation of scrub
 * must not depend on "this".
 */
const writeContent = async (
  { htmlBody, textBody, snippet }: EmailRow,
  { scrub }: Pick<HtmlScrubber, 'scrub'>,
): Promise<string> => {
  // An HTML body that holds just plain text takes the same path as a text body. Empty strings fall
  // through as well, down to the snippet.
  if (!htmlBody || isPlainTextContent(htmlBody)) return writeText(htmlBody || textBody || textOf(snippet))
  // Only a missing result leads to the text version, for example when the HTML is nested too
  // deeply. An empty string from the scrubber is kept as the content.
  return (
    (await scrub(htmlBody, MAX_BRIDGE_HTML_CHARS)) ??
    writeText(textBody || (await htmlToText(htmlBody)) || textOf(snippet))
  )
}

/** Converts a text to HTML, and never cuts it inside a line break. */
const writeText = (text: string): string =>
  plainToHtml(text)
    .slice(0, MAX_BRIDGE_HTML_CHARS)
    .replace(/<[^>]*$/, '')

/**
 * One header can yield several recipients, and each of them carries the kind of the list it came
 * from.
 */
const readRecipients = <Kind extends string>(headers: readonly string[] | null | undefined, kind: Kind) =>
  listOf(headers)
    .flatMap(splitAddressList)
    .map(recipient => ({ ...readContact(recipient), kind }))

/** Reads a name and an address. The name is empty if there is only an address. */
const readContact = (header: string | null | undefined): Contact => {
  const { address, name } = parseContact(header)
  // Without an address, the parsed name is kept, so that a sender who is only named does not
  // vanish.
  return { name: address ? displayNameOf(header) : name, email: address }
}
