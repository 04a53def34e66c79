import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { MovedIds } from '../commit/moved-ids.ts'

/** An IMAP message has a new id after each move. Whoever takes files from it may still name the old one. */
export const followMovedOrigins = (
  { movedIds }: Readonly<{ movedIds: Pick<MovedIds, 'resolve'> }>,
  data: ComposeEmailData,
): ComposeEmailData => ({
  ...data,
  ...(data.attachments && {
    attachments: data.attachments.map(file =>
      file.originMessageId ? { ...file, originMessageId: movedIds.resolve(file.originMessageId) } : file,
    ),
  }),
})
