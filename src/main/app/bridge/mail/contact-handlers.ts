// Looking for people, in the address book of the cache and in the providers' directories.

import { textOf } from '#shared/outside-values.ts'
import type { HandlersOf } from '../registrar.ts'
import { answerMail, type MailServices, requireList, requireText } from './mail-calls.ts'

export const contactHandlers = ({ mailService, emailApi }: MailServices) => {
  // Only the context is kept. Its storage is read in each call, so these handlers can be created
  // before a mailbox is open.
  const mailbox = mailService.context
  return {
    // Without an open storage the answer is an empty list, not a failure.
    topContacts: (_window, request) =>
      answerMail(mailService, 'topContacts', () => mailbox.storage?.topContacts(request?.limit) ?? []),
    searchContacts: (_window, request) =>
      answerMail(mailService, 'searchContacts', () => {
        // Photos are left out unless the window asks with exactly true.
        const options = { withPhotos: request?.withPhotos === true }
        return mailbox.storage?.searchContacts(textOf(request?.prefix), request?.limit, options) ?? []
      }),
    // Asks the providers through emailApi and not the cache. A missing list of accounts is passed
    // on as an empty one.
    searchContactsRemote: (_window, request) =>
      answerMail(mailService, 'searchContactsRemote', () =>
        emailApi.searchContactsRemote({
          query: textOf(request?.query),
          limit: request?.limit,
          accountIds: requireList(request?.accountIds ?? []).map(requireText),
        }),
      ),
  } satisfies Partial<HandlersOf<'mail'>>
}
