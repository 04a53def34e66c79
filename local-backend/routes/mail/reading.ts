// Reads messages and conversations with their text.

import { z } from 'zod'
import { ok } from '../../answers.ts'
import { inMailbox, OfMailbox, OfMessage, withMessage } from '../../mail/asked-mailbox.ts'
import { emailRecord } from '../../mail/email-record.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { userRoute } from '../../router.ts'
import type { SampleMessage } from '../../sample/records.ts'

/**
 * The schema lets 100 ids pass and rejects 101.
 */
const LARGEST_BATCH = 100

const OfMessages = OfMailbox.extend({ email_ids: z.array(z.string()).max(LARGEST_BATCH) })
const OfThread = OfMailbox.extend({ thread_id: z.string() })
/**
 * Leaving out conversation_view asks for the whole conversation. A client has to send false to get
 * the message alone.
 */
const Opening = OfMessage.extend({ conversation_view: z.boolean().default(true) })

const wholeRecords = (messages: readonly SampleMessage[], mailbox: Mailbox) =>
  messages.map(message => emailRecord(message, mailbox, true))

export default [
  userRoute('POST /api/vu-zodar/emails/read', (request, store) =>
    withMessage(store, request.readBody(OfMessage), (message, mailbox) =>
      ok({ data: { email: emailRecord(message, mailbox, true) } }),
    ),
  ),

  userRoute('POST /api/vu-zodar/emails/read-batch', (request, store) => {
    const asked = request.readBody(OfMessages)
    return inMailbox(store, asked, mailbox => {
      // An id that the mailbox does not find becomes an empty array, which flatMap drops. The rest
      // keep the order of the request. If one of three ids is unknown, fetched is 2 and total is
      // 3, so the client can tell that something was missing.
      const found = asked.email_ids.flatMap(emailId => mailbox.find(emailId) ?? [])
      return ok({
        emails: wholeRecords(found, mailbox),
        fetched: found.length,
        total: asked.email_ids.length,
      })
    })
  }),

  userRoute('POST /api/vu-zodar/mailbox/thread/messages', (request, store) => {
    const asked = request.readBody(OfThread)
    return inMailbox(store, asked, mailbox =>
      ok({
        thread_id: asked.thread_id,
        messages: wholeRecords(mailbox.thread(asked.thread_id), mailbox),
        authoritative_raw_membership: true,
      }),
    )
  }),

  userRoute('POST /api/vu-zodar/emails/open', (request, store) => {
    const asked = request.readBody(Opening)
    return withMessage(store, asked, (message, mailbox) => {
      const email = emailRecord(message, mailbox, true)
      // This answer leaves before the conversation is looked up, so is_thread is false here even
      // for a message that has replies.
      if (!asked.conversation_view) return ok({ email, is_thread: false })
      const thread = mailbox.thread(message.threadId)
      // A conversation of one message still fills thread_messages and thread_metadata, but
      // is_thread is false. With three messages, two of them unread, is_thread is true,
      // messageCount is 3 and unreadCount is 2.
      return ok({
        email,
        is_thread: thread.length > 1,
        thread_messages: wholeRecords(thread, mailbox),
        thread_metadata: {
          messageCount: thread.length,
          unreadCount: thread.filter(member => member.unread).length,
          hasDraft: thread.some(member => member.folderIds.includes(mailbox.folderId('drafts'))),
        },
        authoritative_raw_membership: true,
      })
    })
  }),
]
