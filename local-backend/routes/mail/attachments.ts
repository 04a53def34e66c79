/*
 * Answers GET requests for a single mail attachment. The routes differ in how they find the
 * mailbox and where the ids come from: Gmail and Outlook take them from the path, the general
 * route from the query. Both then hand over to attachmentAnswer, which looks up the message, picks
 * the attachment and lets fileAnswer build the response.
 */
import { z } from 'zod'
import { assertProviderAdmits } from '../../mail/accounts.ts'
import { findMailbox, messageGone, OfMailbox, OfMessage } from '../../mail/asked-mailbox.ts'
import { fileAnswer } from '../../mail/files.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { notConnected } from '../../mail/missing-account.ts'
import { userRoute } from '../../router.ts'
import type { UserStore } from '../../store/user-store.ts'

const OfPost = OfMailbox.extend({ post_id: z.string().optional() })
const OfImapAttachment = OfMessage.extend({ attachment_id: z.string() })

const attachmentAnswer = (
  store: UserStore,
  mailbox: Mailbox | undefined,
  emailId: string,
  attachmentId: string,
) => {
  // The mailbox is checked first because its account id is needed for the provider check, which in
  // turn comes before any mail is looked up.
  if (!mailbox) return notConnected()
  assertProviderAdmits(store, mailbox.accountId)
  const message = mailbox.find(emailId)
  if (!message) return messageGone()
  return fileAnswer(
    store,
    message.attachments.find(({ id }) => id === attachmentId),
  )
}

const providerRoute = (provider: 'gmail' | 'outlook') =>
  userRoute(`GET /api/vu-zodar/${provider}/attachment/{message}/{attachment}`, (request, store) => {
    const asked = request.readQuery(OfPost)
    // Without an account id, the first mailbox of this provider is used.
    const mailbox = asked.account_id
      ? findMailbox(store, asked)
      : store.of(mailboxes).all.find(candidate => candidate.provider === provider)
    const { message, attachment } = request.parameters
    // A post_id in the query takes the place of the message id from the path.
    return attachmentAnswer(store, mailbox, asked.post_id ?? message, attachment)
  })

export default [
  providerRoute('gmail'),
  providerRoute('outlook'),

  userRoute('GET /api/vu-zodar/emails/attachment', (request, store) => {
    const asked = request.readQuery(OfImapAttachment)
    return attachmentAnswer(store, findMailbox(store, asked), asked.email_id, asked.attachment_id)
  }),
]
