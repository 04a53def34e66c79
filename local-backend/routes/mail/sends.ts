import { z } from 'zod'
import { GROUP_FOLDER_PREFIX } from '#shared/mail/folder-ids.ts'
import { ok, refusal } from '../../answers.ts'
import { inMailbox, OfMailbox } from '../../mail/asked-mailbox.ts'
import { imapAccounts } from '../../mail/imap/imap-accounts.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { deliverSent } from '../../mail/sending/delivery.ts'
import { findDraft, isDraft } from '../../mail/sending/drafts.ts'
import {
  assertDeliverable,
  type Composed,
  compose,
  contentOf,
  LARGE_BODY,
  Outgoing,
  storeAsSent,
  WrittenBody,
} from '../../mail/sending/outgoing.ts'
import { outlookSends, submitOutlookDraft } from '../../mail/sending/outlook-sends.ts'
import { sendBySmtp } from '../../mail/sending/smtp-send-now.ts'
import { userRoute } from '../../router.ts'
import { bodyOf } from '../../sample/message-body.ts'
import type { SampleMessage } from '../../sample/records.ts'
import { keptRecords } from '../../store/kept.ts'
import type { UserStore } from '../../store/user-store.ts'

const GroupReply = OfMailbox.extend({ ...WrittenBody.shape, group_id: z.string(), thread_id: z.string() })

/** Ids of sent messages, by account and client send id. A repeated request finds its message here. */
const deliveredSends = keptRecords<string>('delivered-send')

/** Sends a message. Returns the id that the application is told. */
const submit = (store: UserStore, mailbox: Mailbox, message: Composed, draft?: SampleMessage): string => {
  if (draft && mailbox.provider === 'outlook')
    return submitOutlookDraft(mailbox, message, draft, store.of(outlookSends).outcome)
  const { id } = storeAsSent(mailbox, message)
  if (draft) mailbox.remove(draft.id)
  return id
}

/**
 * Turns a saved draft into a message. A draft that is sent by its id is sent as it was saved, whatever else
 * the request contains.
 */
const storedMessage = (draft: SampleMessage): Composed => {
  const { from, to, cc, bcc = [], subject, paragraphs, snippet, attachments, previous, threadId } = draft
  const written = bodyOf(draft)
  const content = { from, to, cc, bcc, subject, paragraphs, snippet, attachments, written, threadId }
  return { ...content, ...(previous && { previous }) }
}

/**
 * Sends a message once. This is synchronous, because two attempts that arrive together must not both pass the
 * check.
 */
const sendOnce = (store: UserStore, mailbox: Mailbox, asked: Outgoing) => {
  const ledger = store.of(deliveredSends)
  const key = asked.client_send_id && `${mailbox.accountId}\0${asked.client_send_id}`
  const deliveredId = key && ledger.get(key)
  if (deliveredId) return { message_id: deliveredId, deduplicated: true }

  assertDeliverable(asked)
  const draft = findDraft(mailbox, asked.draft_id, asked.original_message_id)
  const isSentById = asked.draft_revision !== undefined && asked.draft_revision === draft?.draft?.revision
  const message = draft && isSentById ? storedMessage(draft) : compose(store, mailbox, asked, draft)
  const id = submit(store, mailbox, message, draft)
  if (key) ledger.set(key, id)
  // Outlook may have accepted a draft without sending it.
  const sent = mailbox.find(id)
  if (sent && !isDraft(sent, mailbox)) deliverSent(store, sent)
  if (isSentById) return { message_id: id, send_mode: 'draft_id' }
  const reason = draft ? 'revision_mismatch' : 'draft_not_found'
  return { message_id: id, send_mode: 'full', fallback_reason: asked.draft_revision && reason }
}

export default [
  userRoute(
    'POST /api/vu-zodar/emails/send',
    (request, store) => {
      const asked = request.readBody(Outgoing)
      const imapAccount = store.of(imapAccounts).find(asked.account_id ?? '')
      // Only messages of the agent come with a key. The application sends all other mail of these mailboxes
      // itself.
      if (imapAccount && request.headers['idempotency-key']) return sendBySmtp(store, imapAccount, asked)
      if (imapAccount)
        return refusal(503, 'provider_unavailable', 'Only the application itself sends from this mailbox', {
          retry_with_same_key: true,
        })
      return inMailbox(store, asked, mailbox =>
        ok({ sent: true, platform: mailbox.provider, ...sendOnce(store, mailbox, asked) }),
      )
    },
    LARGE_BODY,
  ),

  userRoute(
    'POST /api/vu-zodar/emails/outlook-group-reply',
    (request, store) => {
      const asked = request.readBody(GroupReply)
      return inMailbox(store, asked, mailbox => {
        const folderId = GROUP_FOLDER_PREFIX + asked.group_id
        const previous = mailbox.thread(asked.thread_id).findLast(post => post.folderIds.includes(folderId))
        if (!previous) return refusal(404, 'thread_not_found', 'The group has no such conversation')
        mailbox.deliver({
          ...contentOf(asked),
          previous,
          from: mailbox.owner,
          to: previous.to,
          cc: [],
          subject: previous.subject,
          attachments: [],
          folderIds: [folderId],
          unread: false,
        })
        return ok({ sent: true, platform: 'outlook', via: 'group_conversation' })
      })
    },
    LARGE_BODY,
  ),
]
