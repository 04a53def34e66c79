// Builds the fields that the cached rows of a draft and of a sent message both take from the composer.

import { sameEmail } from '#shared/mail/addresses.ts'
import { identityDisplayName } from '#shared/mail/identities.ts'
import { cutText } from '#shared/text/cut.ts'
import { decodeCharacters } from '#shared/text/html-characters.ts'
import type { Account } from '#shared/types/account.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { STYLE_SHEET } from '../../ops/sending/draft-letters.ts'
import { getAccountPlatform } from '../accounts/lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'

const SNIPPET_LENGTH = 200

/**
 * Missing optional values become null, an empty string or an empty list, so a half-written draft
 * still gives a complete set of fields. Only references is left out altogether when there are
 * none.
 */
export const buildComposedFields = (mailbox: MailboxContext, data: ComposeEmailData) => {
  const { accountId, body = '', contentType } = data
  // One reading of the clock serves both date and cachedAt, so the two agree.
  const now = new Date().toISOString()
  return {
    accountId,
    accountEmail: data.accountEmail ?? null,
    threadId: data.threadId ?? null,
    conversationId: data.conversationId ?? null,
    subject: data.subject ?? '',
    snippet: snippetOfBody(body, contentType),
    from: _localRowFromValue(mailbox.accounts.get(accountId), data),
    to: data.to ?? [],
    cc: data.cc ?? [],
    bcc: data.bcc ?? [],
    date: now,
    unread: false,
    isStarred: false,
    hasAttachments: Boolean(data.attachments?.length),
    inReplyTo: data.inReplyTo ?? null,
    ...(data.references && { references: data.references }),
    platform: getAccountPlatform(mailbox, accountId),
    hasFullBody: true,
    htmlBody: contentType === 'html' ? body : null,
    textBody: contentType === 'plain' ? body : null,
    cachedAt: now,
  } satisfies Partial<EmailRow>
}

const snippetOfBody = (body: string, contentType: ComposeEmailData['contentType']): string => {
  const isHtml = contentType === 'html'
  // Style sheets go first, with their content: removing only the tags would leave the CSS rules as
  // text in the snippet.
  const text = (isHtml ? body.replace(STYLE_SHEET, ' ') : body).replace(/<[^>]+>/g, ' ')
  // Decoding comes after the tags are gone, so that escaped text survives: "<p>a &lt;b&gt;</p>"
  // ends as "a <b>", while the reverse order would drop the "<b>" as a tag.
  const shown = isHtml ? decodeCharacters(text) : text
  return cutText(shown.replace(/\s+/g, ' ').trim(), SNIPPET_LENGTH)
}

/** Returns the sender with the alias that the user has chosen: a reopened draft takes its sender from here. */
export const _localRowFromValue = (
  account: Account | null | undefined,
  { fromAddress, accountEmail }: ComposeEmailData,
): string | null => {
  // Without the account there are no identities to take a name from, so the bare address has to
  // do, or null when the composer gave none.
  if (!account) return fromAddress || accountEmail || null
  const address = fromAddress || account.email
  // A chosen alias is looked up by its address; without one the primary identity supplies the
  // name.
  const identity = account.sendAs?.find(entry =>
    fromAddress ? sameEmail(entry.address, fromAddress) : entry.source === 'primary',
  )
  const name = identityDisplayName(identity, !fromAddress || identity?.source === 'primary', account)
  // An empty name gives the address alone, without angle brackets.
  return name ? `${name} <${address}>` : address
}
