// Handles the lists of mail, and the requests for new mail while a window shows one.

import {
  kickoffAggregateSync,
  listFromCacheAggregate,
  loadMoreAggregate,
} from '#main/mail/mailbox/lists/all-accounts.ts'
import { listFromCache } from '#main/mail/mailbox/lists/cached-page.ts'
import { listFromRemote } from '#main/mail/mailbox/lists/remote-page.ts'
import { listWindowRead } from '#main/mail/mailbox/lists/window-read.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'
import type { HandlersOf } from '../../registrar.ts'
import { answerMailCalls, type MailServices, requireAccount, requireText } from '../mail-calls.ts'
import {
  parseFilters,
  parseLimit,
  parseWindowRequest,
  requireFolderKey,
  requireIsoTime,
} from './list-arguments.ts'

/**
 * Parsing takes place inside the calls given to answerMailCalls, which turns a refused argument
 * into a failed result. No handler here lets it reject.
 */
export const listHandlers = ({ mailService }: MailServices) => {
  const mailbox = mailService.context

  /**
   * Checks the account. Without an open mailbox the list is empty, which a window shows without an error during a
   * sign-out.
   */
  const requireAccountId = (accountId: unknown): string =>
    mailService.isOpen() ? requireAccount(mailService, accountId).accountId : requireText(accountId)

  // Both ids are required. While no mailbox is open, any account id that requireText accepts will
  // pass, so the calls built on this do not fail during a sign-out.
  const requireFolder = (request: unknown): AccountFolder => {
    const { accountId, folderId } = recordOf(request)
    return { accountId: requireAccountId(accountId), folderId: requireText(folderId) }
  }

  return {
    ...answerMailCalls(mailService, {
      // Optional values are spread in only if they are usable, so the reader sees a missing key
      // and not an undefined one.
      listFromCache(_window, request) {
        const { accountId, folderId, offset, limit } = recordOf(request)
        return listFromCache(mailbox, {
          accountId: requireAccountId(accountId),
          ...(textOf(folderId) && { folderId: textOf(folderId) }),
          ...(typeof offset === 'number' && { offset }),
          ...parseLimit(limit),
          ...parseFilters(request),
        })
      },

      // Uses requireAccount directly, not requireAccountId: without an open mailbox this call
      // fails, while the cached lists are answered.
      listFromNetwork(_window, request) {
        // A beforeDate of null or '' counts as missing, but other values must be a readable time
        // or the call is refused.
        const { accountId, folderId, limit, includeBody, pageToken, beforeDate } = recordOf(request)
        return listFromRemote(mailbox, {
          accountId: requireAccount(mailService, accountId).accountId,
          ...(textOf(folderId) && { folderId: textOf(folderId) }),
          includeBody: includeBody === true,
          ...(textOf(pageToken) && { pageToken: textOf(pageToken) }),
          ...(Boolean(beforeDate) && { beforeDate: requireIsoTime(beforeDate) }),
          ...parseLimit(limit),
          ...parseFilters(request),
        })
      },

      // The folder is named by a key such as 'inbox' and not by an id, because the list spans
      // several accounts.
      async listFromCacheAggregate(_window, request) {
        const { folderKey, limit, beforeDate, applyFloor } = recordOf(request)
        const page = await listFromCacheAggregate(mailbox, {
          folderKey: requireFolderKey(folderKey),
          ...(Boolean(beforeDate) && { beforeDate: requireIsoTime(beforeDate) }),
          applyFloor: applyFloor === true,
          ...parseLimit(limit),
          ...parseFilters(request),
        })
        // The total is the number of rows on this page, not of all matches. Both tokens are null,
        // so a window cannot use them to continue; loadMoreAggregate takes only the key and the
        // filters.
        return { ...page, total: page.emails.length, syncToken: null, pageToken: null }
      },

      kickoffAggregateSync(_window, request) {
        // Only an exact true forces the sync; another value counts as false.
        const { folderKey, force } = recordOf(request)
        return kickoffAggregateSync(mailbox, {
          folderKey: requireFolderKey(folderKey),
          force: force === true,
          ...parseFilters(request),
        })
      },

      // recordOf lets a missing request get as far as requireFolderKey, which refuses it with
      // invalid_args.
      loadMoreAggregate: (_window, request) =>
        loadMoreAggregate(mailbox, {
          folderKey: requireFolderKey(recordOf(request).folderKey),
          ...parseFilters(request),
        }),

      // Returns nothing, so success only means that the arguments were accepted and the service
      // did not throw.
      setActiveFolder(_window, request) {
        const { accountId, folderId } = requireFolder(request)
        mailService.setActiveFolder(accountId, folderId)
      },

      updateFolder(_window, request) {
        const { accountId, folderId } = requireFolder(request)
        return mailService.updateFolderManual(accountId, folderId)
      },

      reconcileViewport(_window, request) {
        const { accountId, folderId } = requireFolder(request)
        // requireFolder has already refused a missing request, so its fields can be read directly.
        // Both ends of the range are required.
        const [fromDate, toDate] = [requireIsoTime(request.fromDate), requireIsoTime(request.toDate)]
        return mailService.reconcileViewport(accountId, folderId, fromDate, toDate)
      },
    }),

    ...answerMailCalls(
      mailService,
      {
        // Stands in a call of its own because of the extra function below, which makes a text such
        // as 'op:jump' from the request. That function gets the unparsed request, hence recordOf
        // and textOf.
        listWindowRead(_window, request) {
          const parsed = parseWindowRequest(request)
          // Only the check matters here, and its result is dropped. A request with a folderKey has
          // no account to check.
          if (parsed.accountId) requireAccountId(parsed.accountId)
          return listWindowRead(mailbox, parsed)
        },
      },
      request => `op:${textOf(recordOf(request).op)}`,
    ),
  } satisfies Partial<HandlersOf<'mail'>>
}
