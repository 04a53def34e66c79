// Chooses who matches the search text of a listing: the server where it can be trusted, otherwise this
// device.

import type { SearchObject } from 'imapflow'
import type { DecodedEmail } from '../mime/decoded-email.ts'
import { imapProviderQuirks } from '../provider-quirks.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'

type LocalQuery = Readonly<{ matchedBy: 'local_headers' | 'local_bodies'; text: string }>

/**
 * The server variant keeps `text` beside its criteria, because the listing falls back to matching
 * it locally when the server refuses the search.
 */
export type ListQuery =
  | Readonly<{ matchedBy: 'nobody' }>
  | Readonly<{ matchedBy: 'server'; text: string; criteria: SearchObject }>
  | LocalQuery

export const planQuery = (
  credentials: MailCredentials,
  folder: string,
  query: string | undefined,
): ListQuery => {
  // An empty string counts as no query, so nothing is filtered.
  if (!query) return { matchedBy: 'nobody' }
  // A command cannot contain a pasted line break.
  const text = query.replace(/\p{Cc}+/gu, ' ')
  // The folder name is lowercased before the lookup, so entries in the quirks list must be
  // lowercase to match.
  if (imapProviderQuirks(credentials).unsearchableFolders.includes(folder.toLowerCase()))
    return { matchedBy: 'local_bodies', text }
  switch (credentials.search_scope) {
    case 'full':
      return { matchedBy: 'server', text, criteria: { text } }
    case 'headers':
      return {
        matchedBy: 'server',
        text,
        criteria: { or: [{ subject: text }, { from: text }, { to: text }] },
      }
    case 'none':
      return { matchedBy: 'local_headers', text }
  }
}

export const isMatchedLocally = (query: ListQuery): query is LocalQuery =>
  query.matchedBy === 'local_headers' || query.matchedBy === 'local_bodies'

/**
 * Leaves the emails alone unless this device does the matching, so callers can pass any query.
 */
export const filterLocally = (emails: readonly DecodedEmail[], query: ListQuery): readonly DecodedEmail[] => {
  if (!isMatchedLocally(query)) return emails
  const wanted = query.text.toLowerCase()
  // Ignores case and needs the text in one piece: "red car" does not match "car red". The body
  // counts for `local_bodies` alone.
  return emails.filter(({ subject, from, to, cc, bcc, textBody }) => {
    const body = query.matchedBy === 'local_bodies' ? [textBody] : []
    return [subject, from, ...to, ...cc, ...bcc, ...body].join(' ').toLowerCase().includes(wanted)
  })
}
