/*
 * Searches the user's Gmail and Outlook mailboxes for people whose name or address contains a
 * text. contactsOf turns each mailbox into a list of contacts, and the route joins these lists,
 * filters them, removes duplicates and shortens the result. Nothing is stored: the list is built
 * from the messages anew for each request.
 */
import { z } from 'zod'
import { ok } from '../../answers.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { isDraft } from '../../mail/sending/drafts.ts'
import { userRoute } from '../../router.ts'
import { SAMPLE_DIRECTORY } from '../../sample/directory.ts'
import { portraitOf } from '../../sample/portraits.ts'

const ContactSearch = z.object({
  query: z.string().trim().min(1),
  limit: z.int().positive().default(10),
  account_ids: z.array(z.string()).optional(),
})

/**
 * Lists the people with whom the owner has exchanged mail, the latest first, and a few others. Drafts are
 * left out, because they can contain incomplete addresses.
 */
const contactsOf = (mailbox: Mailbox) =>
  mailbox.messages
    .filter(message => !message.isBulk && !isDraft(message, mailbox))
    .flatMap(({ from, to, cc }) => [from, ...to, ...cc])
    .filter(({ address }) => address !== mailbox.owner.address)
    .concat(SAMPLE_DIRECTORY[mailbox.provider])
    .map(contact => ({ ...contact, provider: mailbox.provider }))

export default [
  userRoute('POST /api/vu-zodar/contacts/search', (request, store) => {
    const { query, limit, account_ids: accountIds } = request.readBody(ContactSearch)
    // Without account_ids, every mailbox that is not IMAP is searched. An empty list matches none.
    const found = store
      .of(mailboxes)
      .all.filter(
        ({ provider, accountId }) => provider !== 'imap' && (accountIds?.includes(accountId) ?? true),
      )
      .flatMap(contactsOf)
      .filter(({ name, address }) => `${name} ${address}`.toLowerCase().includes(query.toLowerCase()))
    // A Map keeps the place where an address first appeared, but the contact that came last. From
    // X, Y, X it makes X, Y, with the name from the second X. The limit is applied afterwards, so
    // duplicates do not use it up.
    const contacts = [...new Map(found.map(contact => [contact.address, contact])).values()]
    return ok({
      contacts: contacts.slice(0, limit).map(({ name, address, provider }) => ({
        display_name: name,
        photo_url: portraitOf(address),
        platform: provider,
        emails: [{ value: address, is_primary: true }],
      })),
    })
  }),
]
