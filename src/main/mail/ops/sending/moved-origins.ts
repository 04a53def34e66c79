import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { MovedIds } from '../commit/moved-ids.ts'

/** An IMAP message has a new id after each move. Whoever answers it or takes it along may still name the old one. */
export const followMovedOrigins = (
  { movedIds }: Readonly<{ movedIds: Pick<MovedIds, 'resolve'> }>,
  data: ComposeEmailData,
): ComposeEmailData => ({
  ...data,
  ...(data.replyToMessageId && { replyToMessageId: movedIds.resolve(data.replyToMessageId) }),
  ...(data.forwardFromMessageId && { forwardFromMessageId: movedIds.resolve(data.forwardFromMessageId) }),
  ...(data.attachments && {
    attachments: data.attachments.map(file =>
      file.originMessageId ? { ...file, originMessageId: movedIds.resolve(file.originMessageId) } : file,
    ),
  }),
})
