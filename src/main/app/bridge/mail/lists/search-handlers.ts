// Searches the cached mail. What people search for is never logged.

import { type LocalSearch, searchLocal } from '#main/mail/mailbox/accounts/small-reads.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import type { MailSearchFilters } from '#shared/types/mail-search.ts'
import { answerMailCalls, type MailServices } from '../mail-calls.ts'
import { parseLimit } from './list-arguments.ts'

export const searchHandlers = ({ mailService }: MailServices) => {
  // The context is kept and its storage read later, so a mailbox opened after this call is
  // searched too.
  const mailbox = mailService.context
  return answerMailCalls(mailService, {
    search: (_window, search) => searchLocal(mailbox, parseSearch(search)),
    // Without an open storage the count is 0 and the call still succeeds.
    searchScope: async () => ({ indexedCount: (await mailbox.storage?.countStoredEmails()) ?? 0 }),
  })
}

/**
 * Refuses nothing: a value of the wrong type is left out, or becomes empty text in the case of the
 * query. A limit of 'all' is dropped, while 0 becomes 1 in parseLimit.
 */
export const parseSearch = (search: unknown): LocalSearch => {
  const given = recordOf(search)
  const beforeDate = textOf(given.beforeDate)
  return {
    query: textOf(given.query),
    ...parseLimit(given.limit),
    ...(beforeDate && { beforeDate }),
    filters: parseSearchFilters(given.filters),
  }
}

/**
 * The flags are false unless exactly true. An empty platform or participant is left out, but a
 * sinceMs of 0 is kept, because its type is tested and not its truth.
 */
export const parseSearchFilters = (value: unknown): MailSearchFilters => {
  const { hasAttachment, unread, fromMe, sinceMs, ...given } = recordOf(value)
  const [platform, participant] = [textOf(given.platform), textOf(given.participant)]
  return {
    hasAttachment: hasAttachment === true,
    unread: unread === true,
    fromMe: fromMe === true,
    ...(platform && { platform }),
    ...(participant && { participant }),
    ...(typeof sinceMs === 'number' && { sinceMs }),
  }
}
