// Searches people in the cached address book and in the providers' directories.

import { textOf } from '#shared/outside-values.ts'
import { answerMailCalls, type MailServices, requireList, requireText } from '../mail-calls.ts'

export const contactHandlers = ({ mailService, emailApi }: MailServices) => {
  const mailbox = mailService.context
  return answerMailCalls(mailService, {
    // Without storage the cached lists are simply empty, here and in searchContacts.
    topContacts: (_window, request) => mailbox.storage?.topContacts(request?.limit) ?? [],
    searchContacts(_window, request) {
      // Photos are included only when the page sends exactly true.
      const options = { withPhotos: request?.withPhotos === true }
      return mailbox.storage?.searchContacts(textOf(request?.prefix), request?.limit, options) ?? []
    },
    // Asks the API instead of the cache. Omitted account ids become an empty list; a given value
    // must pass requireList, and each entry requireText.
    searchContactsRemote: (_window, request) =>
      emailApi.searchContactsRemote({
        query: textOf(request?.query),
        limit: request?.limit,
        accountIds: requireList(request?.accountIds ?? []).map(requireText),
      }),
  })
}
