// Finding mail in the cache. What a person searches for never reaches a log line.

import { searchLocal } from '#main/mail/mailbox/accounts/small-reads.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import type { MailSearchFilters } from '#shared/types/mail-search.ts'
import type { HandlersOf } from '../registrar.ts'
import { parseLimit } from './list-arguments.ts'
import { answerMail, type MailServices } from './mail-calls.ts'

/**
 * Both handlers give answerMail their own operation name as a fixed string, so nothing the user
 * typed is part of that name.
 */
export const searchHandlers = ({ mailService }: MailServices) => {
  const mailbox = mailService.context
  return {
    search: (_window, search) =>
      answerMail(mailService, 'search', () => {
        // The date is read ahead of the call so that an empty text can be tested; the beforeDate
        // key is then left out of the options.
        const beforeDate = textOf(search?.beforeDate)
        return searchLocal(mailbox, {
          query: textOf(search?.query),
          ...parseLimit(search?.limit),
          ...(beforeDate && { beforeDate }),
          filters: parseSearchFilters(search?.filters),
        })
      }),
    // Without storage there is nothing to count, and the answer is 0 rather than an error.
    searchScope: () =>
      answerMail(mailService, 'searchScope', async () => ({
        indexedCount: (await mailbox.storage?.countStoredEmails()) ?? 0,
      })),
  } satisfies Partial<HandlersOf<'mail'>>
}

/**
 * The three flags are present in the result as strict booleans, and the other filters appear only
 * when given. For example, `{ unread: 'yes', sinceMs: 0 }` gives false for all three flags and
 * keeps `sinceMs: 0`, because that field is tested by type and not by truthiness.
 */
const parseSearchFilters = (value: unknown): MailSearchFilters => {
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
