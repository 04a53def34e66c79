import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { OpsContext } from '../ops-context.ts'

/** An IMAP message has a new id after each move. Whoever takes files from it may still name the old one. */
export const followMovedOrigins = (
  { movedIds }: Pick<OpsContext, 'movedIds'>,
  data: ComposeEmailData,
): ComposeEmailData => ({
  ...data,
  ...(data.attachments && {
    attachments: data.attachments.map(file =>
      file.originMessageId ? { ...file, originMessageId: movedIds.resolve(file.originMessageId) } : file,
    ),
  }),
})
