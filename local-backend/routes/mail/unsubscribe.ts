import { ok, refusal } from '../../answers.ts'
import { OfMessage, withMessage } from '../../mail/asked-mailbox.ts'
import { userRoute } from '../../router.ts'
import { unsubscribeUrl } from '../../sample/message-body.ts'
import type { SampleMessage } from '../../sample/records.ts'

const isNewsletter = ({ language, from }: SampleMessage): boolean =>
  language.newsletters.some(({ sender: [, address] }) => address === from.address)

export default [
  /** The newsletters of the sample take one click. Shops and services want the user on their page. */
  userRoute('POST /api/vu-zodar/emails/unsubscribe', (request, store) =>
    withMessage(store, request.readBody(OfMessage), (message, mailbox) => {
      if (!message.isBulk) return refusal(400, 'no_unsubscribe_link', 'No unsubscribe link found')
      if (!isNewsletter(message)) return ok({ method_used: 'open_in_browser', url: unsubscribeUrl(message) })
      mailbox.unsubscribedSenders.add(message.from.address)
      return ok({ method_used: 'one_click' })
    }),
  ),
]
