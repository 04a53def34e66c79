/*
 * Saves and deletes the drafts of a mailbox. Both routes look for an existing draft with
 * findDraft, by its draft id or a message id, and treat a missing one as a normal case: saving
 * then creates a draft, and deleting reports that there was nothing to delete.
 */
import { z } from 'zod'
import { ok } from '../../answers.ts'
import { inMailbox, OfMailbox } from '../../mail/asked-mailbox.ts'
import { draftIdOf, findDraft, saveDraft } from '../../mail/sending/drafts.ts'
import { compose, LARGE_BODY, Outgoing } from '../../mail/sending/outgoing.ts'
import { userRoute } from '../../router.ts'

const OfDraft = OfMailbox.extend({ draft_id: z.string().optional(), message_id: z.string().optional() })

export default [
  // A draft that was deleted elsewhere is created again, because the user is still writing it.
  userRoute(
    'POST /api/vu-zodar/emails/draft/upsert',
    (request, store) => {
      const asked = request.readBody(Outgoing)
      return inMailbox(store, asked, mailbox => {
        const earlier = findDraft(mailbox, asked.draft_id, asked.original_message_id)
        // The earlier draft goes to both calls: compose builds the new content with it at hand,
        // and saveDraft decides by it whether to replace or create.
        const saved = saveDraft(mailbox, compose(store, mailbox, asked, earlier), earlier)
        // The ids come from the saved draft and not from the request, which may have named none or
        // an outdated one.
        return ok({
          draft_id: draftIdOf(saved, mailbox),
          message_id: saved.id,
          draft_revision: saved.draft?.revision,
          attachments: saved.attachments.map(attachment => ({
            id: attachment.id,
            filename: attachment.filename,
            content_type: attachment.mimeType,
            size: attachment.size,
            content_id: attachment.contentId,
            is_inline: attachment.isInline,
            storage_url: attachment.storageUrl,
          })),
        })
      })
    },
    LARGE_BODY,
  ),

  userRoute('POST /api/vu-zodar/emails/draft/delete', (request, store) => {
    const asked = request.readBody(OfDraft)
    return inMailbox(store, asked, mailbox => {
      const draft = findDraft(mailbox, asked.draft_id, asked.message_id)
      if (draft) mailbox.remove(draft.id)
      // A repeated request succeeds too, with deleted set to false.
      return ok({ deleted: draft !== undefined })
    })
  }),
]
