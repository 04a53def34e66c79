import { type Answer, ok, refusal } from '../../answers.ts'
import { messageGone, OfMessage, withMessage } from '../../mail/asked-mailbox.ts'
import { type ImapAccount, imapAccounts } from '../../mail/imap/imap-accounts.ts'
import { readHeader } from '../../mail/imap/mail-server.ts'
import { userRoute } from '../../router.ts'
import { CATEGORIES } from '../../sample/mailbox.ts'
import { unsubscribeUrl } from '../../sample/message-body.ts'
import type { SampleMessage } from '../../sample/records.ts'
import type { UserStore } from '../../store/user-store.ts'

const isNewsletter = ({ language, from }: SampleMessage): boolean =>
  language.newsletters.some(({ sender: [, address] }) => address === from.address)

const noLink = (): Answer => refusal(400, 'no_unsubscribe_link', 'No unsubscribe link found')

/**
 * Reads the unsubscribe link of a message on a real server. The user has to open it: the backend requests no
 * address from a stranger's mail.
 */
const findLinkOnServer = async (store: UserStore, account: ImapAccount, emailId: string): Promise<Answer> => {
  const header = await readHeader(store, account, emailId, 'List-Unsubscribe')
  if (header === undefined) return messageGone()
  const links = header.replace(/\s/g, '')
  const [, url] = /<(https?:[^<>]+)>/i.exec(links) ?? /<(mailto:[^<>]+)>/i.exec(links) ?? []
  return url ? ok({ method_used: 'open_in_browser', url }) : noLink()
}

export default [
  /**
   * Unsubscribes from sample mail. Newsletters take one click and notices a message, while shops and services
   * want the user to open their page.
   */
  userRoute('POST /api/vu-zodar/emails/unsubscribe', (request, store) => {
    const asked = request.readBody(OfMessage)
    const account = store.of(imapAccounts).find(asked.account_id ?? '')
    if (account) return findLinkOnServer(store, account, asked.email_id)
    return withMessage(store, asked, (message, mailbox) => {
      if (!message.isBulk) return noLink()
      const isNotice = message.category === CATEGORIES[mailbox.provider].notice
      if (!isNewsletter(message) && !isNotice)
        return ok({ method_used: 'open_in_browser', url: unsubscribeUrl(message) })
      mailbox.unsubscribedSenders.add(message.from.address)
      return ok({ method_used: isNewsletter(message) ? 'one_click' : 'mailto' })
    })
  }),
]
